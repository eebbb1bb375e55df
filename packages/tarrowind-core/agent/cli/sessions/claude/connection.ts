import { randomUUID } from 'node:crypto';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { fieldsOf, textsOf } from '@tarrowind/shared/json.ts';
import { AgentProcess, afterGrace, type ProcessEnd } from '../agent-process.ts';
import { type CliSessionOptions, CONVERSATION_GONE } from '../contract.ts';
import { jsonObjects, type Message } from '../lines.ts';
import { PendingReplies, REQUEST_TIMEOUT_MS } from '../pending-replies.ts';
import { type ClaudeStart, claudeArguments } from './arguments.ts';
import { CLAUDE_TEXTS } from './texts.ts';
import { hasFailed, isSignInRefusal } from './turns.ts';

/** What waits for the next line that carries the session's id. */
const SIGN_OF_LIFE = 'sign of life';

export class ClaudeControlRefused extends Error {
  constructor() {
    super(CLAUDE_TEXTS.stopRefused);
    this.name = 'ClaudeControlRefused';
  }
}

export interface ClaudeHandlers {
  line(line: Message): void;
  wasCutShort(): boolean;
  /** Told once, and never after `close`. */
  failed(failure: Error): void;
}

/** Claude Code's process, held to one session: it passes on that session's lines, and ends when another shows. */
export class ClaudeConnection {
  readonly #options: CliSessionOptions;
  readonly #sessionId: string;
  readonly #handlers: ClaudeHandlers;
  readonly #process: AgentProcess;
  readonly #replies = new PendingReplies();
  readonly #stopIsOver = Promise.withResolvers<void>();
  readonly #configRemoved: Promise<unknown>;
  #sessionVerified = false;
  #hasHadTurn = false;
  #wroteMessage = false;
  #isClosed = false;
  #failure: Error | undefined;

  /** It removes the configuration file when the process has ended. */
  constructor(options: CliSessionOptions, start: ClaudeStart, handlers: ClaudeHandlers) {
    this.#options = options;
    this.#sessionId = start.sessionId;
    this.#handlers = handlers;
    this.#process = new AgentProcess({
      executable: options.executable,
      args: claudeArguments(options, start),
      cwd: options.cwd,
      spawnProcess: options.spawnProcess,
      programs: options.programs,
      // With these it would take itself for the child of another Claude Code.
      withoutVariables: ['CLAUDECODE', 'CLAUDE_CODE_ENTRYPOINT', ...start.withoutVariables],
      onLine: jsonObjects((line) => this.#receive(line)),
      wasCutShort: handlers.wasCutShort,
      onEnd: (end) => this.#fail(new Error(this.#endText(end))),
    });
    this.#configRemoved = Promise.race([this.#process.ended, this.#stopIsOver.promise])
      .then(() => start.memoryConfig?.remove())
      .catch(() => {});
  }

  get pid(): number | undefined {
    return this.#process.pid;
  }

  get isOpen(): boolean {
    return !this.#isClosed && !this.#failure && !this.#process.hasExited;
  }

  /** Without hooks Claude Code is silent until the first message, so silence is no failure. */
  async waitForEarlyOutput(): Promise<void> {
    await waitAtMost(this.#options.sessionGraceMs ?? 1500, this.#replies.expect(SIGN_OF_LIFE));
  }

  /** The first message counts as sent only once Claude Code has answered under the session's id. */
  async sendMessage(content: string): Promise<void> {
    const acknowledged = this.#wroteMessage ? undefined : this.#expect(SIGN_OF_LIFE, CLAUDE_TEXTS.messageUnanswered);
    this.#wroteMessage = true;
    const written = this.write({ type: 'user', message: { role: 'user', content } }).catch(async (failure) => {
      await waitAtMost(1000, this.#process.ended);
      throw this.#failure ?? failure;
    });
    // Not one after the other: a long message is never written to a process that reads nothing.
    await Promise.all([written, acknowledged]);
  }

  async requestStop(): Promise<void> {
    const request = controlRequest({ subtype: 'interrupt' });
    await Promise.all([this.#expect(request.request_id, CLAUDE_TEXTS.stopUnanswered), this.write(request)]);
  }

  /** Of a command or an agent in the background. Were it ended otherwise, Claude Code would begin a turn over that. */
  stopTask(task_id: unknown): void {
    this.write(controlRequest({ subtype: 'stop_task', task_id })).catch(() => {});
  }

  async write(line: object): Promise<void> {
    if (!this.isOpen) throw this.#failure ?? new Error(CLAUDE_TEXTS.stopped);
    await this.#process.write(line).catch((cause) => {
      throw new Error(CLAUDE_TEXTS.writeFailed, { cause });
    });
  }

  /** Lines are read until the process has ended: the result of a stopped turn tells its usage. */
  async close({ stopTurn = false } = {}): Promise<void> {
    if (stopTurn) this.write(controlRequest({ subtype: 'interrupt' })).catch(() => {});
    this.#isClosed = true;
    this.#replies.failAll(new Error(CLAUDE_TEXTS.closed));
    const hasEnded = await this.#process.stop(afterGrace(this.#options.closeGraceMs ?? 3000));
    this.#stopIsOver.resolve();
    await this.#configRemoved;
    if (!hasEnded) throw new Error(CLAUDE_TEXTS.stillAlive);
  }

  #expect(id: string, unanswered: string): Promise<Message> {
    const ms = this.#options.requestTimeoutMs ?? REQUEST_TIMEOUT_MS;
    return this.#replies.expect(id, { ms, failure: () => new Error(unanswered) });
  }

  #receive(line: Message): void {
    const { type, subtype, session_id } = line;
    const hasId = typeof session_id === 'string';
    if (this.#failure) return;
    if (hasId && session_id.toLowerCase() !== this.#sessionId.toLowerCase()) {
      this.#abort(new Error(CLAUDE_TEXTS.anotherSession));
    } else if (type === 'result' && !this.#hasHadTurn && hasFailed(line) && !isSignInRefusal(line)) {
      // So Claude Code answers a session that it can't open, under that session's very id. Another reason may pass, such as
      // another account's sign-in.
      const isGone = textsOf(line.errors).some((text) => text.includes('No conversation found'));
      const text = this.#couldNotOpenText();
      this.#abort(isGone ? codedError(CONVERSATION_GONE, text) : new Error(text));
    } else {
      this.#sessionVerified ||= hasId;
      this.#hasHadTurn ||= subtype === 'init' || type === 'assistant';
      if (type === 'control_response') this.#settle(fieldsOf(line.response));
      else this.#handlers.line(line);
      if (hasId) this.#replies.answer(SIGN_OF_LIFE, line);
    }
  }

  #settle(response: Message): void {
    if (response.subtype === 'success') this.#replies.answer(response.request_id, response);
    else this.#replies.fail(response.request_id, new ClaudeControlRefused());
  }

  #abort(failure: Error): void {
    this.#fail(failure);
    void this.#process.stop(afterGrace(0));
  }

  #fail(failure: Error): void {
    if (this.#isClosed || this.#failure) return;
    this.#failure = failure;
    this.#replies.failAll(failure);
    this.#handlers.failed(failure);
  }

  #endText({ started }: ProcessEnd): string {
    if (!started) return CLAUDE_TEXTS.noProcess;
    return this.#sessionVerified ? CLAUDE_TEXTS.stopped : this.#couldNotOpenText();
  }

  #couldNotOpenText(): string {
    return this.#options.ownedThreadId ? CLAUDE_TEXTS.couldNotOpen : CLAUDE_TEXTS.couldNotStart;
  }
}

function controlRequest(request: object) {
  return { type: 'control_request', request_id: randomUUID(), request };
}
