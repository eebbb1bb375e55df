import { text } from 'node:stream/consumers';
import { ageOf } from '../age.ts';
import { parseJson } from '../json.ts';
import { request } from '../network/node-http.ts';
import { IS_TARROWIND_ENV, isSwitchedOn, NO_TARROWIND_ENV, TARROWIND_PROTOCOL } from './protocol.ts';
import { tarrowindSocketPath } from './socket-path.ts';

const CONNECT_TIMEOUT_MS = 150;
const BACK_OFF_MS = 5000;
const DEFAULT_TIMEOUT_MS = 1000;

const METHOD_TIMEOUTS_MS = new Map([
  ['workspace.resolve', 2000],
  ['workspace.remote-reporting', 300],
  ['nativeDevices.status', 30_000],
  ['nativeDevices.list', 30_000],
  ['nativeDevices.pairStart', 30_000],
  ['nativeDevices.pairConfirm', 30_000],
  ['nativeDevices.trust', 30_000],
  ['nativeDevices.revoke', 30_000],
  ['nativeDevices.renew', 60_000],
  ['nativeDevices.keyOffer', 60_000],
  ['nativeDevices.keyOffers', 60_000],
  ['nativeDevices.keyAccept', 60_000],
  ['resolve.start', 750],
  ['resolve.reuse', 4500],
  ['resolve.reserve', 750],
  ['resolve.reserve-late', 750],
  ['resolve.commit', 750],
  ['resolve.release', 500],
  ['resolve.report', 500],
  ['sync.now', 5000],
  ['login.start', 10_000],
  ['memory.search', 2000],
  ['memory.read', 2000],
]);

export interface RequestOptions {
  env?: NodeJS.ProcessEnv;
  /** How long the connection may stay silent; the method's own limit unless given. */
  timeoutMs?: number;
}

let unavailableSince = Number.NEGATIVE_INFINITY;

/**
 * Calls a method of the running app. Never fails: whenever the app is absent, slow or refuses, the answer is undefined
 * and the caller goes its own way. After a failure to connect, calls answer at once for five seconds.
 */
export async function tarrowindRequest<Reply = unknown>(
  method: string,
  body?: unknown,
  options: RequestOptions = {},
): Promise<Reply | undefined> {
  const { env = process.env, timeoutMs = METHOD_TIMEOUTS_MS.get(method) ?? DEFAULT_TIMEOUT_MS } = options;
  if (isSwitchedOn(env[NO_TARROWIND_ENV]) || env[IS_TARROWIND_ENV] === '1') return undefined;
  if (ageOf(unavailableSince) < BACK_OFF_MS) return undefined;
  try {
    return (await post(tarrowindSocketPath(env), method, JSON.stringify(body ?? {}), timeoutMs)) as Reply | undefined;
  } catch {
    return undefined;
  }
}

/** Lets the next request try the socket, whatever became of the last one. */
export function resetTarrowindClientCache(): void {
  unavailableSince = Number.NEGATIVE_INFINITY;
}

function post(socketPath: string, method: string, json: string, timeoutMs: number): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const call = request({
      socketPath,
      method: 'POST',
      path: `/v1/${method}`,
      // A connection of its own: a kept one may have been reset meanwhile, and the call would be lost.
      agent: false,
      timeout: timeoutMs,
      headers: {
        'content-type': 'application/json',
        'content-length': Buffer.byteLength(json),
        'vextal-client-protocol': TARROWIND_PROTOCOL,
      },
    });

    let connected = false;
    const giveUpUnlessConnected = () => connected || call.destroy();
    // One more turn of the event loop, so that a stall of our own is not taken for an absent app.
    const connectTimer = setTimeout(() => setImmediate(giveUpUnlessConnected), CONNECT_TIMEOUT_MS);
    call.once('socket', (socket) =>
      socket.once('connect', () => {
        connected = true;
        clearTimeout(connectTimer);
      }),
    );
    call.once('close', () => clearTimeout(connectTimer));
    call.once('timeout', () => call.destroy());
    call.on('error', (error) => {
      if (!connected) unavailableSince = Date.now();
      reject(error);
    });
    call.once('response', (reply) => {
      text(reply).then((body) => resolve(reply.statusCode === 200 ? parseJson(body) : undefined), reject);
    });
    call.end(json);
  });
}
