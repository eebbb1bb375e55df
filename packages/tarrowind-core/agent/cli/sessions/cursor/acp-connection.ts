/** Our side of the agent client protocol, which Cursor's agent speaks: JSON-RPC 2.0 in lines. */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { AgentProcess, afterGrace } from '../agent-process.ts';
import type { AgentPrograms } from '../agent-programs.ts';
import type { SpawnProcess } from '../contract.ts';
import { jsonObjects, type Message, recordsOf, textOf } from '../lines.ts';
import { PendingReplies, REQUEST_TIMEOUT_MS } from '../pending-replies.ts';
import { CLIENT_INFO } from '../wording.ts';

export const METHOD_NOT_FOUND = -32601;
export const RESOURCE_NOT_FOUND = -32002;
const SIGN_IN_REQUIRED = -32000;
const SIGN_IN_WORDS = /not (logged|signed) in|log ?in|authenticat|unauthori[sz]ed/i;

/** Every failure that the connection reports. */
export class AcpError extends Error {
  readonly code: number | undefined;

  constructor(message: string, code?: number) {
    super(message);
    this.name = 'AcpError';
    this.code = code;
  }
}

export function isSignInRefusal(failure: unknown): boolean {
  return failure instanceof AcpError && (failure.code === SIGN_IN_REQUIRED || SIGN_IN_WORDS.test(failure.message));
}

export interface AcpHandlers {
  /** It answers with `respond` or `fail`. Without it, every request of the agent is refused. */
  request?(method: string, params: Message, id: unknown, connection: AcpConnection): void;
  notification?(method: string, params: Message): void;
  wasCutShort?(): boolean;
  closed?(): void;
}

export interface CursorAcpOptions {
  executable: string;
  model?: string | undefined;
  cwd: string;
  spawnProcess?: SpawnProcess | undefined;
  programs?: AgentPrograms | undefined;
  /** For each request of the handshake. */
  timeoutMs?: number;
  handlers?: AcpHandlers;
}

/** Starts Cursor's agent, and gives a connection that has completed the handshake. The signal closes it at any time. */
export async function connectCursorAcp(options: CursorAcpOptions, signal?: AbortSignal): Promise<AcpConnection> {
  const connection = new AcpConnection(options);
  const cancel = () => void connection.close(200).catch(() => {});
  signal?.addEventListener('abort', cancel);
  // The signal may live all day, and would keep every connection with all that it has read.
  void connection.ended.then(() => signal?.removeEventListener('abort', cancel));
  await connection.handshake(options.timeoutMs);
  return connection;
}

export class AcpConnection {
  mcpHttpSupported = false;
  readonly #handlers: AcpHandlers;
  readonly #process: AgentProcess;
  readonly #replies = new PendingReplies();
  #nextId = 1;
  #hasEnded = false;

  /** Starts the agent. Who makes a connection thus, and shakes hands apart, can close it in between. */
  constructor({ executable, model, cwd, spawnProcess, programs, handlers = {} }: CursorAcpOptions) {
    this.#handlers = handlers;
    this.#process = new AgentProcess({
      executable,
      args: [...(model ? ['--model', model] : []), 'acp'],
      cwd,
      spawnProcess,
      programs,
      onLine: jsonObjects((message) => this.#receive(message)),
      wasCutShort: handlers.wasCutShort,
      onEnd: () => this.#end(),
    });
  }

  get closed(): boolean {
    return this.#hasEnded;
  }

  /** Completes when the process has exited, for whatever reason. */
  get ended(): Promise<void> {
    return this.#process.ended;
  }

  get pid(): number | undefined {
    return this.#process.pid;
  }

  /** A failure closes the connection. */
  async handshake(timeoutMs = REQUEST_TIMEOUT_MS): Promise<void> {
    const clientCapabilities = { fs: { readTextFile: false, writeTextFile: false }, terminal: false };
    try {
      const greeting = { protocolVersion: 1, clientCapabilities, clientInfo: CLIENT_INFO };
      const { agentCapabilities, authMethods } = await this.request('initialize', greeting, timeoutMs);
      this.mcpHttpSupported = fieldsOf(fieldsOf(agentCapabilities).mcpCapabilities).http === true;
      if (recordsOf(authMethods).some(({ id }) => id === 'cursor_login')) {
        await this.request('authenticate', { methodId: 'cursor_login' }, timeoutMs);
      }
    } catch (failure) {
      await this.close(500).catch(() => {});
      throw failure;
    }
  }

  /** Without a time limit it waits as long as the connection lives. */
  request(method: string, params: object, timeoutMs?: number): Promise<Message> {
    return this.call(method, params, timeoutMs).result;
  }

  /** As `request`, for a caller who waits only until it is written. */
  call(method: string, params: object, timeoutMs?: number): { written: Promise<void>; result: Promise<Message> } {
    const id = this.#nextId++;
    const failure = () => new AcpError(`The agent did not answer ${method} in time.`);
    const result = this.#replies.expect(id, timeoutMs === undefined ? undefined : { ms: timeoutMs, failure });
    const written = this.#send({ id, method, params });
    written.catch((error) => this.#replies.fail(id, error));
    return { written, result };
  }

  notify(method: string, params: object): Promise<void> {
    return this.#send({ method, params });
  }

  respond(id: unknown, result: object): Promise<void> {
    return this.#send({ id, result });
  }

  fail(id: unknown, code: number, message: string): Promise<void> {
    return this.#send({ id, error: { code, message } }).catch(() => {});
  }

  /** Completes when the process has exited. */
  async close(graceMs = 3000): Promise<void> {
    if (await this.#process.stop(afterGrace(graceMs))) return;
    throw new AcpError('Agent process termination could not be confirmed.');
  }

  async #send(message: object): Promise<void> {
    if (!this.#process.inputIsOpen) throw new AcpError('The agent connection is closed.');
    await this.#process.write({ jsonrpc: '2.0', ...message }).catch(() => {
      throw new AcpError('The agent connection stopped.');
    });
  }

  /** Both sides count their requests' ids, the agent from 0: only the method tells its request from its reply. */
  #receive({ id, method, params, result, error }: Message): void {
    const handlers = this.#handlers;
    if (typeof method === 'string') {
      if (id === undefined || id === null) handlers.notification?.(method, fieldsOf(params));
      else if (handlers.request) handlers.request(method, fieldsOf(params), id, this);
      else void this.fail(id, METHOD_NOT_FOUND, 'Method not supported by this client.');
    } else if (error) {
      const { message, code } = fieldsOf(error);
      const text = firstUnits(textOf(message) ?? 'error', 500);
      this.#replies.fail(id, new AcpError(text, typeof code === 'number' ? code : undefined));
    } else this.#replies.answer(id, fieldsOf(result));
  }

  #end(): void {
    this.#hasEnded = true;
    this.#replies.failAll(new AcpError('The agent connection closed.'));
    this.#handlers.closed?.();
  }
}
