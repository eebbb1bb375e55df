/**
 * The app's one pool of keep-alive connections. It stands on Node's own agents: with a WebAssembly HTTP parser,
 * as the built-in `fetch` has, the resident process is some 20 MB larger after its first request.
 */
import type { Agent, ClientRequest } from 'node:http';
import { modelStandInRoute, standInRoute } from './address-map.ts';

/** Under the minute after which load balancers hang up. A server that names a shorter time is left a second before. */
const IDLE_LIMIT_MS = 55_000;

const agents = new Map<string, Agent>();

/** Starts a request on a pooled connection. TLS is loaded with the first one, not with the app. */
export function openRequest(url: URL, method: string, headers: Record<string, string>): ClientRequest {
  const modelRoute = modelStandInRoute(url);
  const protocol = modelRoute ? 'http:' : url.protocol;
  const transport = process.getBuiltinModule(protocol === 'http:' ? 'node:http' : 'node:https');
  const agent = agents.get(protocol) ?? new transport.Agent({ keepAlive: true, timeout: IDLE_LIMIT_MS });
  agents.set(protocol, agent);
  const route = modelRoute ?? standInRoute(url);
  return transport.request(url, {
    protocol,
    method,
    agent,
    // Left unsaid, an inherited NODE_TLS_REJECT_UNAUTHORIZED=0 would let anybody pass for the service.
    rejectUnauthorized: true,
    headers: { ...headers, host: url.host },
    ...(route && { ...route, hostname: route.host }),
  });
}

/** Closes every connection that carries no request. */
export function closeIdleConnections(): void {
  for (const agent of agents.values()) {
    for (const socket of Object.values(agent.freeSockets).flat()) socket?.destroy();
  }
}
