import { once } from 'node:events';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { setMode } from '@tarrowind/shared/files/disk.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { createServer } from '@tarrowind/shared/network/node-http.ts';

const PATH_PREFIX = '/v1/';
const MAX_BODY_BYTES = 64 * 1024;
const CLOSE_GRACE_MS = 1000;

/** Takes the request's body, which is any JSON value and unchecked, and gives the reply's. */
export type SocketHandler = (body: unknown) => unknown;
export type SocketHandlers = Readonly<Record<string, SocketHandler>>;

/** Methods whose failures may hold private details, and that therefore say themselves what is told of them. */
export interface MethodFamily {
  /** How the names of its methods begin, such as "agent.". */
  prefix: string;
  describeFailure(error: unknown): { reply: { error: string; code?: string }; logDetail?: string };
}

export interface ControlSocketOptions {
  log: Logger;
  handlers: SocketHandlers;
  families?: readonly MethodFamily[];
}

/** Answers POST /v1/<method> on the local socket. It asks for no credentials: only the user can open the socket. */
export class ControlSocketServer {
  readonly socketPath = tarrowindSocketPath();
  readonly #log: Logger;
  readonly #handlers: Map<string, SocketHandler>;
  readonly #families: readonly MethodFamily[];
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch((error) => this.#answerCrash(response, error));
  });

  /** Fails when the path is taken: clearing away a stale socket is for whoever owns the instance. */
  static async open(options: ControlSocketOptions): Promise<ControlSocketServer> {
    const socket = new ControlSocketServer(options);
    await listenPrivately(socket.#server, socket.socketPath);
    socket.#server.on('error', (error) => options.log.error(`ipc could not accept a caller: ${error.message}`));
    options.log.info(`ipc listening on ${socket.socketPath}`);
    return socket;
  }

  private constructor({ log, handlers, families = [] }: ControlSocketOptions) {
    this.#log = log;
    this.#handlers = new Map(Object.entries(handlers));
    this.#families = families;
  }

  /** Cuts idle connections at once and the others after a second. Never fails. */
  async close(): Promise<void> {
    const cutOff = setTimeout(() => this.#server.closeAllConnections(), CLOSE_GRACE_MS).unref();
    await new Promise((resolve) => this.#server.close(resolve));
    clearTimeout(cutOff);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const target = request.url ?? '';
    const method = target.slice(PATH_PREFIX.length);
    const handler = request.method === 'POST' && target.startsWith(PATH_PREFIX) && this.#handlers.get(method);
    if (!handler) return send(response, 404, { error: `unknown method ${request.method} ${target}` });

    const refuse = (status: number, error: string) => {
      this.#log.debug(`ipc ${method} refused: ${error}`);
      send(response, status, { error });
    };
    const text = await readBody(request);
    if (text === undefined) return refuse(413, 'body too large');
    const body = text === '' ? {} : parseJson(text);
    if (body === undefined) return refuse(400, 'invalid JSON body');

    let result: unknown;
    try {
      result = await handler(body);
    } catch (error) {
      return send(response, 503, this.#reportFailure(method, error));
    }
    send(response, 200, result);
  }

  /** Logs a method's failure and gives the reply for it. */
  #reportFailure(method: string, error: unknown): object {
    const family = this.#families.find(({ prefix }) => method.startsWith(prefix));
    if (!family) {
      this.#log.debug(`ipc ${method} → error: ${errorMessage(error)}`);
      return { error: errorMessage(error) };
    }
    const { reply, logDetail } = family.describeFailure(error);
    this.#log.debug(logDetail ? `ipc ${method} failed: ${logDetail}` : `ipc ${method} failed`);
    return reply;
  }

  #answerCrash(response: ServerResponse, error: unknown): void {
    this.#log.error(`ipc handler crashed: ${(error instanceof Error && error.stack) || error}`);
    send(response, 500, { error: 'internal error' });
  }
}

/**
 * The socket is born closed to others, since a mode set afterwards would leave them a moment to ask for the token.
 * The mask is process-wide: it spares the owner's bits, or a folder that is being made just now could not be entered.
 */
async function listenPrivately(server: Server, path: string): Promise<void> {
  const usualMask = process.umask(0o077);
  try {
    server.listen(path);
  } finally {
    process.umask(usualMask);
  }
  await once(server, 'listening');
  if (process.platform !== 'win32') await setMode(path, 0o600).catch(() => {});
}

/**
 * The body's text, or undefined as soon as it is too large. What comes after that is dropped unseen: cutting the
 * connection would fail the caller's write before it could read the refusal.
 */
function readBody(request: IncomingMessage): Promise<string | undefined> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size > MAX_BODY_BYTES) resolve(undefined);
      else chunks.push(chunk);
    });
    request.on('end', () => resolve(Buffer.concat(chunks).toString('utf8')));
    request.on('error', reject);
  });
}

function send(response: ServerResponse, status: number, body: unknown): void {
  const json = JSON.stringify(body) ?? '';
  if (!response.headersSent) {
    response.writeHead(status, { 'content-type': 'application/json', 'content-length': Buffer.byteLength(json) });
  }
  response.end(json);
}
