/** A Codex app server that is only asked: for its account, its models or its threads. It is given no work. */
import { homedir } from 'node:os';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { AgentProcess } from '../sessions/agent-process.ts';
import type { SpawnProcess } from '../sessions/contract.ts';
import { jsonObjects, type Message } from '../sessions/lines.ts';
import { PendingReplies } from '../sessions/pending-replies.ts';

const ARGUMENTS = [
  ...['app-server', '--listen', 'stdio://'],
  ...['-c', 'sandbox_workspace_write.writable_roots=[]'],
  ...['-c', 'sandbox_workspace_write.network_access=false'],
];
const MAX_LINE_BYTES = 16 * 1024 * 1024;
const STOP_AT_ONCE = { termAfterMs: 0, killAfterMs: 2000, giveUpAfterMs: 4000 };

const NOT_STARTED = 'Codex could not start on this computer.';
const STOPPED = 'Codex stopped while reading local tasks.';
const CANCELLED = 'Codex task reading was cancelled.';

export interface CodexReaderOptions {
  executable: string;
  /** What stands before Codex's own arguments, where another program runs it. */
  commandPrefix?: readonly string[] | undefined;
  spawnProcess?: SpawnProcess | undefined;
  cwd?: string | undefined;
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

export interface CodexThreadReader {
  request(method: string, params: object): Promise<Message>;
}

/** Codex said no to one request. The reader is still of use. */
export class CodexRequestError extends Error {
  override readonly name = 'CodexRequestError';
  readonly code: number | undefined;

  constructor(code: unknown) {
    super('Codex rejected the request.');
    this.code = typeof code === 'number' ? code : undefined;
  }
}

/** Runs one step on a fresh reader, which is closed whatever happens. */
export async function withCodexReader<Result>(
  options: CodexReaderOptions,
  step: (reader: CodexThreadReader) => Promise<Result>,
): Promise<Result> {
  const { signal, timeoutMs = 20_000 } = options;
  if (signal?.aborted) throw new Error(CANCELLED);
  const reader = new Reader(options);
  const cancel = () => reader.fail(CANCELLED);
  const timer = setTimeout(() => reader.fail('Codex took too long to read local tasks.'), timeoutMs);
  signal?.addEventListener('abort', cancel);
  try {
    await reader.initialize();
    return await step(reader);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', cancel);
    reader.close();
  }
}

class Reader implements CodexThreadReader {
  readonly #process: AgentProcess;
  readonly #replies = new PendingReplies();
  #failure: Error | undefined;
  #lastId = 0;

  constructor({ executable, commandPrefix = [], spawnProcess, cwd = homedir() }: CodexReaderOptions) {
    this.#process = new AgentProcess({
      executable,
      spawnProcess,
      cwd,
      args: [...commandPrefix, ...ARGUMENTS],
      maxLineBytes: MAX_LINE_BYTES,
      onLine: jsonObjects((message) => this.#receive(message)),
      onEnd: ({ started }) => this.fail(started ? STOPPED : NOT_STARTED),
    });
  }

  async initialize(): Promise<void> {
    const clientInfo = { name: 'vextal_tarrowind_tasks', version: '1.0.0' };
    await this.request('initialize', { clientInfo, capabilities: { experimentalApi: false } });
    this.#send({ method: 'initialized', params: {} });
  }

  async request(method: string, params: object): Promise<Message> {
    if (this.#failure) throw this.#failure;
    const id = ++this.#lastId;
    const reply = this.#replies.expect(id);
    this.#send({ id, method, params });
    const { result, error } = await reply;
    if (error) throw new CodexRequestError(fieldsOf(error).code);
    return fieldsOf(result);
  }

  /** The first failure is that of every waiting and later request. */
  fail(text: string): void {
    this.#failure ??= new Error(text);
    this.#replies.failAll(this.#failure);
  }

  /** Nobody waits for the process to go. */
  close(): void {
    this.fail('Codex task reading finished.');
    void this.#process.stop(STOP_AT_ONCE);
  }

  /** Codex counts its own requests too, so only the method tells one from a reply. */
  #receive(message: Message): void {
    const { id, method } = message;
    if (method === undefined) this.#replies.answer(id, message);
    else if (id !== undefined) {
      this.#send({ id, error: { code: -32601, message: 'This client only reads task metadata.' } });
    }
  }

  #send(message: object): void {
    // Without a process, its end tells whether it ever had one.
    this.#process.write(message).catch(() => this.#process.pid && this.fail(STOPPED));
  }
}
