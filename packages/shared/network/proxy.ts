/** The way out of a network that is left only through a proxy, as Git, npm and the coding agents take it. */
import type { Agent, ClientRequestArgs } from 'node:http';
import { unescape as decode } from 'node:querystring';
import type { Duplex } from 'node:stream';
import { errorCode } from '../errors.ts';
import { transportOf } from './node-http.ts';
import { isPrivateNetworkHost } from './private-host.ts';

/**
 * Leads an agent's new connections through the proxy that the environment names. Node's own option, `proxyEnv`, lets a
 * proxy that hangs up end the app, and may send the password to one whose certificate nobody has checked.
 */
export function goThroughProxy(agent: Agent): void {
  const connect = agent.createConnection.bind(agent);
  agent.createConnection = (options, done) => {
    const proxy = proxyFor(options.host ?? '', options.port);
    if (proxy === undefined) return connect(options);
    const finish = done as (failure: unknown, socket?: Duplex | null) => void;
    openTunnel(proxy, options)
      .then((socket) => {
        // Node hangs up if anything can be read before the request has the connection, be it the host's handshake. So it
        // counts as connecting until then, as one that needs no proxy does.
        setImmediate(() => Object.assign(socket, { connecting: false }).emit('connect'));
        return connect({ ...options, socket: Object.assign(socket, { connecting: true }) } as ClientRequestArgs);
      })
      .then((secured) => finish(null, secured), finish);
    return undefined;
  };
}

/**
 * The proxy for a host, or null when its address can't be read. This computer and those in its own network need none,
 * nor does whoever `NO_PROXY` names. One that is no HTTP proxy is left aside, as Node does.
 */
export function proxyFor(host: string, port: ClientRequestArgs['port']): URL | null | undefined {
  const { https_proxy, HTTPS_PROXY, no_proxy, NO_PROXY } = process.env;
  const address = https_proxy || HTTPS_PROXY;
  const spared = (no_proxy || NO_PROXY || '').toLowerCase().split(/[\s,]+/);
  const isSpared = (entry: string) => {
    const name = entry.replace(/^\*?\./, '');
    return [host, `${host}:${port}`, '*'].includes(name) || (name && host.endsWith(`.${name}`));
  };
  if (!address || isPrivateNetworkHost(host) || spared.some(isSpared)) return undefined;
  const proxy = URL.parse(address.includes('://') ? address : `http://${address}`);
  return !proxy || /^https?:$/.test(proxy.protocol) ? proxy : undefined;
}

async function openTunnel(proxy: URL | null, { host, port, timeout }: ClientRequestArgs): Promise<Duplex> {
  if (!proxy) throw tunnelFailure('ERR_INVALID_URL');
  const target = `${host?.includes(':') ? `[${host}]` : host}:${port}`;
  const user = proxy.username && Buffer.from(decode(`${proxy.username}:${proxy.password}`)).toString('base64');
  // Left in the address, a "%" that stands for itself would be an error.
  proxy.username = proxy.password = '';
  return new Promise((resolve, reject) => {
    const asked = transportOf(proxy.protocol).request(proxy, {
      method: 'CONNECT',
      path: target,
      headers: { host: target, ...(user && { 'proxy-authorization': `Basic ${user}` }) },
      agent: false,
      timeout,
      rejectUnauthorized: true,
      // Else the proxy would have to show the certificate of the host in the headers.
      servername: /^\[|^[\d.]+$/.test(proxy.hostname) ? '' : proxy.hostname,
    });
    asked.on('connect', ({ statusCode = 0 }, socket) => {
      if (statusCode < 300) return resolve(socket);
      socket.destroy();
      // With 5xx, it is the host that the proxy can't reach.
      reject(tunnelFailure(`HTTP ${statusCode}`, statusCode < 500 ? undefined : 'EHOSTUNREACH'));
    });
    asked.on('timeout', () => asked.destroy(Object.assign(new Error(), { code: 'ETIMEDOUT' })));
    asked.on('error', (error) => reject(tunnelFailure(errorCode(error))));
    asked.end();
  });
}

/** It tells only codes: in an address that was misread, a piece of the password may stand where the host should. */
function tunnelFailure(reason: string | undefined, code = 'ERR_PROXY_TUNNEL'): Error {
  const failure = new Error('The proxy opened no connection', { cause: { code: reason } });
  return Object.assign(failure, { code, syscall: 'connect' });
}
