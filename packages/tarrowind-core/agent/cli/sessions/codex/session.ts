/*
 * Runs one conversation with Codex from start to close. `initialize` checks sign-in and trust,
 * spawns the app server and opens or resumes a thread; `send` does this by itself when needed,
 * then starts a turn or steers the running one. Replies to requests come back to the caller, while
 * notifications and approval requests change the shared progress, thread and approvals in between,
 * so state is checked again after awaits. Once closing has begun or the connection has failed, the
 * session cannot be started again, and its owner needs a new one.
 */
import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { checkTaskMemoryConnection } from '../../task-memory/connection.ts';
import type {
  ApprovalDecision,
  ApprovalView,
  CliSession,
  CliSessionOptions,
  CompletionOutcome,
  SessionSnapshot,
} from '../contract.ts';
import { SessionProgress } from '../events.ts';
import { codexTrust } from '../folder-trust.ts';
import { type Message, textOf } from '../lines.ts';
import { checkExpectedTurn, checkMessage, turnToStop, waitForTurnStart } from '../turn-rules.ts';
import { reportedModelName } from '../usage.ts';
import { CLIENT_INFO } from '../wording.ts';
import { CodexApprovals } from './approvals.ts';
import { CodexConnection, type CodexRequest } from './connection.ts';
import { CodexNotifications } from './notifications.ts';
import { CODEX_TEXTS } from './texts.ts';
import { CodexThread } from './thread.ts';
import { threadSettings } from './thread-settings.ts';

/** One Codex thread, driven through Codex's app server. */
export class CodexSession implements CliSession {
  readonly #options: CliSessionOptions;
  readonly #progress: SessionProgress;
  readonly #thread = new CodexThread();
  readonly #approvals: CodexApprovals;
  readonly #starting = new SingleFlight<void>();
  #connection: CodexConnection | undefined;
  #isReady = false;
  /**
   * Set when the connection fails and not reset: from then on `usable` is false and closing makes
   * no last requests.
   */
  #isBroken = false;
  /**
   * Holds the one closing that all callers share, and also marks the session as closed.
   */
  #closing: Promise<void> | undefined;

  constructor(options: CliSessionOptions) {
    this.#options = options;
    this.#progress = new SessionProgress(options);
    // The connection does not exist yet, so the callback looks it up at the time of each answer.
    this.#approvals = new CodexApprovals(options, this.#progress, this.#thread, (answer) =>
      this.#connection?.send(answer),
    );
  }

  async initialize(): Promise<void> {
    if (this.#isReady) return;
    // Reached after a failed start too, since that closes the session.
    if (this.#connection || this.#closing) throw new Error(CODEX_TEXTS.unavailable);
    await this.#starting.run(() => this.#start());
  }

  async send(text: string, clientMessageId?: string, expectedTurnId?: string): Promise<SessionSnapshot> {
    checkMessage(text, this.#options);
    await this.initialize();
    const progress = this.#progress;
    checkExpectedTurn(progress, expectedTurnId, 'send');
    const message = {
      threadId: this.#thread.id,
      input: [{ type: 'text', text }],
      clientUserMessageId: clientMessageId,
    };
    // With no turn running the text starts one; otherwise it is added to the running turn.
    const turn = textOf(await (progress.turn === null ? this.#startTurn(message) : this.#steer(message)));
    if (!turn) throw new Error(CODEX_TEXTS.noTurn);
    // The turn may have ended before its acknowledgement is read here.
    const isBeforeTurn = progress.status === 'idle' || progress.status === 'error';
    // Say the reply names `t1`. If `turn/started` came first, `t1` is already the current turn. If
    // its end came first too, the status is idle but `t1` is among the completed turns, and the
    // progress stays as it is; otherwise a finished turn would show as running for good.
    if (turn === progress.turn || (isBeforeTurn && !this.#thread.completedTurns.has(turn))) {
      progress.turn = turn;
      progress.status = this.#approvals.first() ? 'needs_attention' : 'running';
    }
    return this.snapshot();
  }

  async interrupt(expectedTurnId?: string): Promise<SessionSnapshot> {
    const progress = this.#progress;
    const turnId = turnToStop(progress, this.#isReady);
    // Codex has to have told of the turn's start before it is asked to stop it. The turn may
    // change during this wait, so the expected one is checked after it.
    await waitForTurnStart(progress, () => this.#thread.startedTurn === turnId);
    checkExpectedTurn(progress, expectedTurnId, 'stop');
    await this.#request('turn/interrupt', { threadId: this.#thread.id, turnId });
    // The turn can end while the request is under way, and then there is nothing left to wait for.
    if (progress.turn === turnId) progress.reportStatus('Stop requested. Waiting for Codex to confirm.');
    return this.snapshot();
  }

  /**
   * Being async, it turns an error thrown by the approvals into a rejected promise.
   */
  async approve(approvalId: string, decision: ApprovalDecision, expectedTurnId?: string): Promise<SessionSnapshot> {
    this.#approvals.approve(approvalId, decision, expectedTurnId);
    return this.snapshot();
  }

  pendingApproval(): ApprovalView | null {
    return this.#approvals.first();
  }

  snapshot(): SessionSnapshot {
    return this.#progress.snapshot();
  }

  completionOutcome(): CompletionOutcome {
    return this.#progress.outcome;
  }

  usage(): UsageReceipt {
    const { usageTracker, models, reportedEffort } = this.#thread;
    return { ...usageTracker.receipt(), reportedModels: [...models], reportedEffort };
  }

  usable(): boolean {
    return !this.#closing && !this.#isBroken && !this.#progress.wasSignInRefused;
  }

  close(): Promise<void> {
    // The last requests are put together first, from the turn as it is now. Later calls get the
    // same promise, and a session without a connection has nothing to stop.
    this.#closing ??= this.#connection?.close(this.#lastRequests()) ?? Promise.resolve();
    this.#isReady = false;
    this.#approvals.clear();
    return this.#closing;
  }

  /** Codex ends a turn without its commands, but ends those when asked to, on every system. */
  #lastRequests(): CodexRequest[] {
    const { id: threadId, subAgents } = this.#thread;
    const { turn: turnId, wasCutShort } = this.#progress;
    if (!threadId || !wasCutShort || this.#isBroken) return [];
    const threads = [threadId, ...subAgents.all()];
    // With thread `a`, a running turn and one sub-agent `b`, this gives three requests: interrupt
    // the turn, clean `a`, clean `b`. The connection makes them in this order within a short
    // limit, so the turn comes first.
    return [
      ...(turnId === null ? [] : [['turn/interrupt', { threadId, turnId }] satisfies CodexRequest]),
      ...threads.map((id): CodexRequest => ['thread/backgroundTerminals/clean', { threadId: id }]),
    ];
  }

  async #start(): Promise<void> {
    const { cwd, signedIn, memoryServer } = this.#options;
    const trust = await this.#closeOnFailure(async () => {
      if (signedIn && !(await signedIn())) throw new Error(CODEX_TEXTS.signIn);
      return codexTrust(cwd);
    });
    // `close` may have been called during the checks above, when there was no connection to stop.
    // Without this line a process would be spawned that nobody closes.
    if (this.#closing) throw new Error(CODEX_TEXTS.unavailable);
    // An error here leaves the session unclosed, and no process has been spawned yet, so
    // `initialize` can be called again.
    if (memoryServer) checkTaskMemoryConnection(memoryServer);
    await this.#closeOnFailure(async () => {
      await this.#connect(trust.args);
      // The owner is given the thread's id, and is waited for, before the session becomes ready
      // and a turn can start.
      await this.#options.onThread(await this.#openThread(trust.instructions));
      // The process may have failed, or `close` been called, while the thread was opened.
      if (!this.usable()) throw new Error(CODEX_TEXTS.unavailable);
      this.#isReady = true;
      this.#progress.endTurn('idle');
    });
  }

  async #closeOnFailure<Result>(step: () => Promise<Result>): Promise<Result> {
    try {
      return await step();
    } catch (failure) {
      // Marked as broken off before the closing. An error of the closing itself is dropped, so
      // that the caller learns the first cause.
      this.#progress.breakOff();
      await this.close().catch(() => {});
      throw failure;
    }
  }

  async #connect(trust: string[]): Promise<void> {
    const notifications = new CodexNotifications(this.#progress, this.#thread, this.#approvals);
    // Assigned before the first request, since `#request` goes through this field.
    this.#connection = new CodexConnection(this.#options, trust, {
      request: (id, method, params) => this.#approvals.receive(id, method, params),
      notification: (method, params) => notifications.receive(method, params),
      wasCutShort: () => this.#progress.wasCutShort,
      failed: (text) => this.#fail(text),
    });
    // The order is part of the protocol: the `initialize` request, its reply, the `initialized`
    // notification, and then everything else.
    await this.#request('initialize', { clientInfo: CLIENT_INFO, capabilities: { experimentalApi: true } });
    this.#connection.send({ method: 'initialized', params: {} });
    const { account, requiresOpenaiAuth } = await this.#request('account/read', { refreshToken: false });
    // With a provider of its own, Codex works without an account.
    if (!account && requiresOpenaiAuth !== false) throw new Error(CODEX_TEXTS.signIn);
  }

  async #openThread(instructions: string[]): Promise<string> {
    const { ownedThreadId: threadId, selection } = this.#options;
    const settings = threadSettings(this.#options, instructions);
    // The history would come in one line, and that of a long thread is longer than we read.
    const opened = await (threadId
      ? this.#request('thread/resume', { ...settings, threadId, excludeTurns: true })
      : this.#request('thread/start', settings));
    const thread = this.#thread;
    thread.configuredModel = reportedModelName(opened.model);
    // An effort that the owner chose is not reported back; Codex's own value is kept only where
    // none was chosen.
    thread.reportedEffort = selection?.effort ? null : reportedModelName(opened.reasoningEffort);
    thread.countAnew();
    thread.id = textOf(fieldsOf(opened.thread).id);
    if (!thread.id) throw new Error(CODEX_TEXTS.noThread);
    return thread.id;
  }

  async #startTurn(message: object): Promise<unknown> {
    const { model, effort } = this.#options.selection ?? {};
    // The last turn's counts and state are cleared before the request, because notifications of
    // the new turn can come before its reply.
    this.#thread.countAnew();
    this.#progress.leaveLastTurn();
    return fieldsOf((await this.#request('turn/start', { ...message, model, effort })).turn).id;
  }

  async #steer(message: object): Promise<unknown> {
    // Codex is told which turn is meant. Its reply has the id at the top level, while that of
    // `turn/start` has it inside `turn`.
    return (await this.#request('turn/steer', { ...message, expectedTurnId: this.#progress.turn })).turnId;
  }

  async #request(method: string, params: object): Promise<Message> {
    if (!this.#connection) throw new Error(CODEX_TEXTS.closed);
    return this.#connection.request(method, params);
  }

  /**
   * Called by the connection at most once, and not after a close. It leaves stopping the process
   * to `close`; clearing the approvals keeps the owner from deciding on requests that nobody waits
   * for any more.
   */
  #fail(text: string): void {
    this.#isBroken = true;
    this.#isReady = false;
    this.#approvals.clear();
    this.#progress.breakOff();
    this.#progress.reportError(text);
  }
}
