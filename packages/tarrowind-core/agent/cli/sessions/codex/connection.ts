import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { AgentProcess } from '../agent-process.ts';
import { type CliSessionOptions, CONVERSATION_GONE } from '../contract.ts';
import { jsonObjects, type Message, textOf } from '../lines.ts';
import { PendingReplies, REQUEST_TIMEOUT_MS } from '../pending-replies.ts';
import { CODEX_TEXTS } from './texts.ts';

const SANDBOX = ['sandbox_workspace_write.writable_roots=[]', 'sandbox_workspace_write.network_access=false'];
const ARGUMENTS = ['app-server', '--listen', 'stdio://', ...SANDBOX.flatMap((setting) => ['-c', setting])];

/** Codex usually answers within a tenth of that. */
const LAST_REQUESTS_MS = 1000;

export type CodexRequest = [method: string, params: object];

export interface CodexHandlers {
  request(id: unknown, method: string, params: Message): void;
  notification(method: string, params: Message): void;
  wasCutShort(): boolean;
  /** Told once, and never after `close`. */
  failed(text: string): void;
}

/** Codex's app server in a process of its own: requests and notifications in both directions. */
export class CodexConnection {
  readonly #options: CliSessionOptions;
  readonly #handlers: CodexHandlers;
  readonly #process: AgentProcess;
  readonly #replies = new PendingReplies();
  #nextId = 1;
  #isOpen = true;

  /** @param trust the arguments for the trust that the folder has */
  constructor(options: CliSessionOptions, trust: string[], handlers: CodexHandlers) {
    this.#options = options;
    this.#handlers = handlers;
    this.#process = new AgentProcess({
      executable: options.executable,
      args: [...ARGUMENTS, ...trust],
      cwd: options.cwd,
      spawnProcess: options.spawnProcess,
      programs: options.programs,
      onLine: jsonObjects((message) => this.#receive(message)),
      wasCutShort: handlers.wasCutShort,
      onEnd: ({ started }) => this.#fail(started ? CODEX_TEXTS.exited : CODEX_TEXTS.couldNotStart),
    });
  }

  async request(method: string, params: object): Promise<Message> {
    if (!this.#isOpen) throw new Error(CODEX_TEXTS.closed);
    return this.#ask(method, params);
  }

  #ask(method: string, params: object): Promise<Message> {
    const id = this.#nextId++;
    const ms = this.#options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS;
    const reply = this.#replies.expect(id, { ms, failure: () => new Error(CODEX_TEXTS.noAnswer) });
    this.#write({ id, method, params });
    return reply;
  }

  send(message: object): void {
    if (this.#isOpen) this.#write(message);
  }

  #write(message: object): void {
    this.#process.write(message).catch(() => {
      // Of a process that is gone, or never came, its end tells more.
      if (this.#process.pid !== undefined) this.#fail(CODEX_TEXTS.writeFailed);
    });
  }

  /** Makes these last requests, whatever is answered, and hears nothing else any more. */
  async close(lastRequests: CodexRequest[]): Promise<void> {
    this.#shut();
    const askAll = async () => {
      for (const request of lastRequests) {
        // It may end over the first, and would leave the next waiting for its time-out.
        if (!this.#process.hasExited) await this.#ask(...request).catch(() => {});
      }
    };
    await waitAtMost(LAST_REQUESTS_MS, askAll());
    const graceMs = Math.max(1, this.#options.closeGraceMs ?? 2000);
    const hasEnded = await this.#process.stop({ termAfterMs: 0, killAfterMs: graceMs, giveUpAfterMs: 2 * graceMs });
    if (!hasEnded) throw new Error(CODEX_TEXTS.stillAlive);
  }

  /** Both sides count their requests' ids, Codex from 0: only the method tells its request from its reply. */
  #receive({ id, method, params, result, error }: Message): void {
    if (typeof method === 'string') {
      if (!this.#isOpen) return;
      if (id === undefined) this.#handlers.notification(method, fieldsOf(params));
      else this.#handlers.request(id, method, fieldsOf(params));
    } else if (error) {
      this.#replies.fail(id, refusalOf(textOf(fieldsOf(error).message) ?? ''));
    } else this.#replies.answer(id, fieldsOf(result));
  }

  #fail(text: string): void {
    const wasOpen = this.#isOpen;
    this.#shut();
    if (wasOpen) this.#handlers.failed(text);
  }

  #shut(): void {
    this.#isOpen = false;
    this.#replies.failAll(new Error(CODEX_TEXTS.outcomeUnknown));
  }
}

function refusalOf(message: string): Error {
  if (message.includes('no rollout found')) return codedError(CONVERSATION_GONE, CODEX_TEXTS.rejected);
  return new Error(message.includes('already has an active writer') ? CODEX_TEXTS.openElsewhere : CODEX_TEXTS.rejected);
}
