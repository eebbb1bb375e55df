/**
 * The app's one pool of keep-alive connections. It stands on Node's own agents: with a WebAssembly HTTP parser,
 * as the built-in `fetch` has, the resident process is some 20 MB larger after its first request.
 */
import type { Agent, ClientRequest } from 'node:http';
import type { Socket } from 'node:net';
import { modelStandInRoute, standInRoute } from './address-map.ts';
import { transportOf } from './node-http.ts';
import { goThroughProxy } from './proxy.ts';
import { sinceStart } from './service-clock.ts';

/** Under the minute after which load balancers hang up. A server that names a shorter time is left a second before. */
const IDLE_LIMIT_MS = 55_000;

const agents = new Map<string, Agent>();
/** Since when each kept connection carries no request. */
const idleSince = new WeakMap<Socket, number>();

/** Starts a request on a pooled connection. */
export function openRequest(url: URL, method: string, headers: Record<string, string>): ClientRequest {
  const modelRoute = modelStandInRoute(url);
  const protocol = modelRoute ? 'http:' : url.protocol;
  // The timers that end them stand still while the computer sleeps, and a POST on a dead connection would be lost.
  const now = sinceStart();
  closeIdleConnections((socket) => now - (idleSince.get(socket) ?? 0) > (socket.timeout ?? 0));
  const route = modelRoute ?? standInRoute(url);
  return transportOf(protocol).request(url, {
    protocol,
    method,
    agent: agentFor(protocol),
    // Left unsaid, an inherited NODE_TLS_REJECT_UNAUTHORIZED=0 would let anybody pass for the service.
    rejectUnauthorized: true,
    headers: { ...headers, host: url.host },
    ...(route && { ...route, hostname: route.host }),
  });
}

/** Opens and keeps the connections of a protocol. */
export function agentFor(protocol: string): Agent {
  let agent = agents.get(protocol);
  if (!agent) {
    agent = new (transportOf(protocol).Agent)({ keepAlive: true, timeout: IDLE_LIMIT_MS });
    agent.on('free', (socket) => idleSince.set(socket, sinceStart()));
    if (protocol === 'https:') goThroughProxy(agent);
    agents.set(protocol, agent);
  }
  return agent;
}

/** Closes the connections that carry no request: all of them, or only some. */
export function closeIdleConnections(which = (_: Socket) => true): void {
  for (const agent of agents.values()) {
    for (const socket of Object.values(agent.freeSockets).flat()) if (socket && which(socket)) socket.destroy();
  }
}
