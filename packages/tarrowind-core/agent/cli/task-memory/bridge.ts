/** The loopback server through which one run's coding CLI reaches the run's memory and workflow tools. */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { createServer } from '@tarrowind/shared/network/node-http.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import { type TaskMemoryConnection, TOOL_READS_ONLY } from './connection.ts';
import { ToolCalls } from './tool-calls.ts';
import { answerMessage, type ToolServer } from './tool-protocol.ts';

/**
 * Counted in bytes as they arrive, so a body without a declared length is held to it too.
 */
const MAX_BODY_BYTES = 64_000;
/**
 * In milliseconds. Node looks for overdue connections only at each interval, so one may last up to
 * two seconds beyond its limit.
 */
const TIME_LIMITS = { requestTimeout: 30_000, headersTimeout: 10_000, connectionsCheckingInterval: 2000 };

export interface TaskMemoryBridgeOptions {
  runId: string;
  /** The run's. Its abort shuts the bridge down. */
  signal: AbortSignal;
  /** Fails when the run may no longer use the tools. */
  authorize(): Promise<void>;
  /**
   * Those without an entry in `TOOL_READS_ONLY` are left out, and the connection does not name
   * them.
   */
  tools: readonly ModelTool[];
  log: Pick<Logger, 'debug'>;
}

export interface TaskMemoryBridge {
  connection: TaskMemoryConnection;
  /** Resolves when every tool call has settled. */
  close(): Promise<void>;
}

export async function startTaskMemoryBridge(options: TaskMemoryBridgeOptions): Promise<TaskMemoryBridge> {
  // Separate from the run's signal, so that `close` also stops the calls of a run that goes on.
  const shutdown = new AbortController();
  const toolServer = createToolServer(options, shutdown.signal);
  const token = randomBytes(32).toString('hex');
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  const listener = createServer(TIME_LIMITS).listen(0, '127.0.0.1');
  await once(listener, 'listening');
  const address = listener.address();
  if (!isRecord(address)) {
    listener.close();
    throw new Error('Task memory listener unavailable');
  }
  const host = `127.0.0.1:${address.port}`;

  listener.on('error', (error) => toolServer.onFailure('listener', error));
  listener.on('request', (request: IncomingMessage, response: ServerResponse) => {
    if (shutdown.signal.aborted || !isFromTheCli(request, host, token)) reply(response, 403);
    else serve(toolServer, request, response).catch(() => response.destroy());
  });

  // The abort comes first, so that running calls see it and later requests are refused. Open
  // connections are then dropped, since closing the listener alone would leave active ones open.
  // Calls that ignore the signal are still waited for.
  const close = () => {
    options.signal.removeEventListener('abort', close);
    shutdown.abort();
    listener.close();
    listener.closeAllConnections();
    return toolServer.calls.settled();
  };
  options.signal.addEventListener('abort', close);
  // A signal that was aborted before the listener was added does not fire again, so that case is
  // handled here.
  if (options.signal.aborted) await close();
  return { connection: { url: `http://${host}/mcp`, token, tools: toolServer.tools.map(({ name }) => name) }, close };
}

function createToolServer({ runId, authorize, log, ...options }: TaskMemoryBridgeOptions, signal: AbortSignal) {
  const tools = options.tools.filter(({ name }) => TOOL_READS_ONLY.has(name));
  // Looks at the signal on both sides of the wait, because the bridge may shut down while
  // permission is being asked for.
  const checkPermission = async () => {
    signal.throwIfAborted();
    await authorize();
    signal.throwIfAborted();
  };
  const onFailure = (what: string, error: unknown) => log.debug(`task memory: ${what} failed: ${errorMessage(error)}`);
  const calls = new ToolCalls({ runId, tools, signal, checkPermission, onFailure });
  return { tools, calls, checkPermission, onFailure };
}

/** A web page names its origin, and one that has made its own name lead here names that as the host. */
function isFromTheCli({ headers, url }: IncomingMessage, host: string, token: string): boolean {
  // The host must match with its port and the path as a whole, so `localhost` or an added query is
  // refused.
  if (headers.origin !== undefined || headers.host !== host || url !== '/mcp') return false;
  const [given, expected] = [Buffer.from(headers.authorization ?? ''), Buffer.from(`Bearer ${token}`)];
  // `timingSafeEqual` throws on buffers of unequal length, so the lengths are compared first.
  return given.length === expected.length && timingSafeEqual(given, expected);
}

async function serve(server: ToolServer, request: IncomingMessage, response: ServerResponse): Promise<void> {
  if (request.method !== 'POST') return reply(response, 405);
  // Only the start is compared, so a charset may follow.
  if (!request.headers['content-type']?.startsWith('application/json')) return reply(response, 415);
  const pieces: Buffer[] = [];
  let size = 0;
  // Leaving the loop early would by default destroy the request and its socket, and the 413 could
  // not be sent.
  for await (const piece of request.iterator({ destroyOnReturn: false })) {
    size += piece.length;
    if (size > MAX_BODY_BYTES) break;
    pieces.push(piece);
  }
  if (size > MAX_BODY_BYTES) return reply(response, 413);
  const answer = await answerMessage(server, parseJson(Buffer.concat(pieces).toString()));
  // A message that calls for no answer, such as a notification, gets 202 and an empty body.
  reply(response, answer ? 200 : 202, answer);
}

function reply(response: ServerResponse, status: number, body?: object): void {
  // Reads away what is left of a refused body, so that it does not hold up the connection.
  response.req.resume();
  response.writeHead(status, { 'content-type': 'application/json', 'cache-control': 'no-store' });
  response.end(body && JSON.stringify(body));
}
