/** Puts the stand-in together: its data, the service's hosts on one port, and the control interface on another. */
import { createServer as createPlainServer, type Server } from 'node:http';
import { createServer as createTlsServer } from 'node:https';
import type { Socket } from 'node:net';
import { serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { apiRoutes } from './api/routes.ts';
import { ChangeFeed } from './change-feed.ts';
import { controlInterface } from './control/control-interface.ts';
import { switchesSchema } from './control/switches.ts';
import { Traffic } from './control/traffic.ts';
import { openDataFolder } from './data-folder.ts';
import { answerWith } from './http/exchange.ts';
import { LoopbackPort } from './http/loopback-port.ts';
import { type Call, dispatch, noSuchEndpoint, type Reply } from './http/route.ts';
import { ReleaseKey } from './publisher/release-key.ts';
import type { Service } from './service.ts';
import { fileOrPage } from './site/downloads.ts';
import { confirmPageRoutes } from './tenant/confirm-page.ts';
import { oauthRoutes } from './tenant/oauth.ts';
import { Tokens } from './tenant/tokens.ts';

/** The line that the stand-in prints, and the contents of the file that `VEXTAL_STAND_IN` names. */
export interface StandInAddress {
  port: number;
  /** The path of the certificate to trust. */
  ca: string;
  control: string;
  /** The public key that signs its releases, by its id. */
  keys: Record<string, string>;
}

export interface RunningStandIn {
  address: StandInAddress;
  close(): Promise<void>;
}

type Answer = (call: Call) => Reply | Promise<Reply>;

const TLS_HANDSHAKE = 0x16;
const KEEP_ALIVE_MS = 75_000;

/** Serves until it is closed. Port 0 takes a free one. A failure says in one sentence what to change. */
export async function serveStandIn(folder: string, portNumber = 0): Promise<RunningStandIn> {
  const { store, certificatePath, certificate, tlsKey, signingKey, ...kept } = await openDataFolder(folder);
  const releaseKey = new ReleaseKey(kept.releaseKey);
  const service: Service = {
    store,
    tokens: new Tokens(store, signingKey),
    releaseKey,
    switches: switchesSchema.parse({}),
  };
  const traffic = new Traffic();
  const feed = new ChangeFeed(service);
  const watched = (answer: Answer) =>
    answerWith(async (call) => {
      const reply = await traffic.pass(call, answer);
      // Node's own date would not follow a clock that a test has set.
      const date = new Date(Date.now() + service.switches.deviceClockAheadMs).toUTCString();
      return reply && { ...reply, headers: { date, ...reply.headers } };
    });

  const tls = { cert: certificate, key: tlsKey, keepAliveTimeout: KEEP_ALIVE_MS };
  const secure = createTlsServer(tls, watched(hosts(service)));
  secure.on('upgrade', (request, socket, head) => feed.upgrade(request, socket, head));
  const plain = createPlainServer(watched(pages(service)));
  const port = new LoopbackPort(portNumber, (socket) => sortByFirstByte(socket, secure, plain));

  const control = createPlainServer(answerWith(controlInterface({ ...service, traffic, feed, port })));
  const controlPort = new LoopbackPort(0, (socket) => control.emit('connection', socket));

  const close = async () => {
    await Promise.all([port.close(), controlPort.close()]);
    store.close();
  };
  try {
    await port.open();
    await controlPort.open();
  } catch (error) {
    await close();
    throw error;
  }
  return {
    address: {
      port: port.number,
      ca: certificatePath,
      control: `http://127.0.0.1:${controlPort.number}`,
      keys: { [releaseKey.id]: releaseKey.publicPem },
    },
    close,
  };
}

/** Each host answers only what is its own; under a loopback name, as `curl` uses it, everything is there. */
function hosts(service: Service): Answer {
  const api = apiRoutes(service);
  const tenant = oauthRoutes(service);
  const answerPage = pages(service);
  return (call) => {
    const { host = '' } = call.headers;
    const isFor = (name: string) => host === name || /^(localhost|127\.0\.0\.1):/.test(host);
    if (isFor(serviceHosts.api) && call.path.startsWith('/api/')) return dispatch(api, call) ?? noSuchEndpoint(call);
    if (host === serviceHosts.api) return noSuchEndpoint(call);
    return (isFor(serviceHosts.tenant) ? dispatch(tenant, call) : undefined) ?? answerPage(call);
  };
}

function pages(service: Service): Answer {
  const confirmPage = confirmPageRoutes(service.store);
  return (call) => dispatch(confirmPage, call) ?? fileOrPage(service, call);
}

/** The user's browser does not know our certificate, so the pages also come over plain HTTP on the same port. */
function sortByFirstByte(socket: Socket, secure: Server, plain: Server): void {
  socket.once('data', (first: Buffer) => {
    socket.pause().unshift(first);
    if (first[0] === TLS_HANDSHAKE) {
      secure.emit('connection', socket);
    } else {
      plain.emit('connection', socket);
      socket.resume();
    }
  });
}
