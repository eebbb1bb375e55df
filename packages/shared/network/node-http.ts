/**
 * Node's HTTP client and server, for code that stays in memory. `import … from 'node:http'` reads every export, and so
 * loads a WebSocket client, TLS and HTTP/2 with them: megabytes that an idle app and a quick hook never use.
 */
export const { createServer, request } = process.getBuiltinModule('node:http');

/** The client for "http:" or "https:" addresses. TLS is loaded with the first one that needs it. */
export function transportOf(protocol: string) {
  return process.getBuiltinModule(protocol === 'http:' ? 'node:http' : 'node:https');
}
