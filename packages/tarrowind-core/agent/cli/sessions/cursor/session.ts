/*
 * Runs one Cursor chat over a connection to its agent. The first message opens the connection and
 * the chat; later ones become prompts, or wait in a queue while a turn is active. Notifications go
 * to CursorUpdates and permission requests to CursorPermissions, and both share the one
 * SessionProgress whose `turn` decides what counts as active. The result of a `session/prompt`
 * call ends the turn, after which the waiting messages go out as one new prompt unless the turn
 * was stopped. A close, a lost connection or a refused sign-in makes the session unusable from
 * then on.
 */
import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type {
  ApprovalDecision,
  ApprovalView,
  CliSession,
  CliSessionOptions,
  CompletionOutcome,
  SessionSnapshot,
} from '../contract.ts';
import { SessionProgress } from '../events.ts';
import type { Message } from '../lines.ts';
import { checkExpectedTurn, checkMessage, turnToStop } from '../turn-rules.ts';
import { emptyUsageReceipt } from '../usage.ts';
import { UNSUPPORTED_REQUEST } from '../wording.ts';
import { AcpConnection, type AcpHandlers, isSignInRefusal, METHOD_NOT_FOUND } from './acp-connection.ts';
import { couldNotOpenText, isChatId, openChat, startFailure } from './open-chat.ts';
import { CursorPermissions } from './permissions.ts';
import { CURSOR_TEXTS } from './texts.ts';
import { CursorUpdates } from './updates.ts';

const MOST_QUEUED = 5;

/** One Cursor chat. Its agent takes one prompt at a time, so a message that comes during a turn waits for the next. */
export class CursorSession implements CliSession {
  readonly #options: CliSessionOptions;
  readonly #progress: SessionProgress;
  readonly #updates: CursorUpdates;
  readonly #permissions: CursorPermissions;
  readonly #starting = new SingleFlight<void>();
  #connection: AcpConnection | undefined;
  #chatId: string | undefined;
  #queued: string[] = [];
  /**
   * Set once, at the end of #start. It lets the `closed` handler tell a lost connection from a
   * start that failed.
   */
  #isReady = false;
  /**
   * True from a cancel until #clearTurn, so that the turn's end counts as a stop whatever reason
   * the agent gives.
   */
  #isStopping = false;
  /** The provider refused the sign-in. */
  #isRetired = false;
  #failure: string | undefined;
  #closing: Promise<void> | undefined;

  constructor(options: CliSessionOptions) {
    this.#options = options;
    this.#progress = new SessionProgress(options);
    this.#updates = new CursorUpdates(this.#progress, options.cwd);
    this.#permissions = new CursorPermissions(options, this.#progress, this.#updates);
  }

  async initialize(): Promise<void> {
    // A failed start closes the session, so a second call ends here instead of starting again.
    if (this.#closing || this.#failure) throw new Error(this.#failure ?? CURSOR_TEXTS.unavailable);
    if (!this.#isReady) await this.#starting.run(() => this.#start());
  }

  async send(text: string, _clientMessageId?: string, expectedTurnId?: string): Promise<SessionSnapshot> {
    checkMessage(text, this.#options);
    await this.initialize();
    const connection = this.#liveConnection();
    // Checked after the wait for the start, during which the turn may have changed. Nothing awaits
    // between here and beginTurn, so two sends at once cannot both find that there is no turn.
    checkExpectedTurn(this.#progress, expectedTurnId, 'send');
    if (this.#progress.turn === null) await this.#prompt(connection, text);
    else {
      if (this.#queued.length >= MOST_QUEUED) throw new Error(CURSOR_TEXTS.queueFull);
      this.#queued.push(text);
      this.#progress.reportStatus('Cursor will read this when it finishes the current turn.');
    }
    return this.snapshot();
  }

  async interrupt(expectedTurnId?: string): Promise<SessionSnapshot> {
    const turn = turnToStop(this.#progress, this.usable());
    checkExpectedTurn(this.#progress, expectedTurnId, 'stop');
    await this.#cancel(this.#liveConnection());
    // The turn may have ended while the cancel was being written, and this text would then follow
    // the final one.
    if (this.#progress.turn === turn) this.#progress.reportStatus('Stop requested. Waiting for Cursor to confirm.');
    return this.snapshot();
  }

  async approve(approvalId: string, decision: ApprovalDecision, expectedTurnId?: string): Promise<SessionSnapshot> {
    await this.#permissions.approvals.approve(approvalId, decision, expectedTurnId);
    return this.snapshot();
  }

  pendingApproval(): ApprovalView | null {
    return this.#permissions.approvals.first();
  }

  snapshot(): SessionSnapshot {
    return this.#progress.snapshot();
  }

  completionOutcome(): CompletionOutcome {
    return this.#progress.outcome;
  }

  /** Cursor tells none. */
  usage(): UsageReceipt {
    return emptyUsageReceipt();
  }

  usable(): boolean {
    return !this.#closing && !this.#isRetired && !this.#failure;
  }

  pid(): number | undefined {
    return this.#connection?.pid;
  }

  /**
   * Repeated calls share one promise. Once it is set, usable() is false and the `closed` handler
   * takes the end as expected.
   */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    // Without a connection there is nothing to end, but #closing stays set and stops a start that
    // is still waiting.
    if (!this.#connection) return;
    if (this.#progress.turn !== null) this.#cancel(this.#connection).catch(() => {});
    await this.#connection.close(this.#options.closeGraceMs);
  }

  async #start(): Promise<void> {
    const { selection, signedIn, ownedThreadId, onThread } = this.#options;
    // A close can come during the awaits below. If it comes during signedIn(), it finds no
    // connection to close, and only this check keeps one from being made afterwards.
    const checkOpen = () => {
      if (this.#closing) throw new Error(CURSOR_TEXTS.closedDuringStart);
    };
    try {
      if (signedIn && !(await signedIn())) throw new Error(CURSOR_TEXTS.signIn);
      if (ownedThreadId !== undefined && !isChatId(ownedThreadId)) throw new Error(CURSOR_TEXTS.unknownChat);
      checkOpen();
      this.#connection = new AcpConnection({ ...this.#options, model: selection?.model, handlers: this.#handlers });
      // The `finally` lets a close during the opening win over the error that it may cause in
      // openChat, and #chatId then stays unset.
      this.#chatId = await openChat(this.#connection, this.#options).finally(checkOpen);
      await onThread(this.#chatId);
      checkOpen();
      // The connection may have closed while onThread ran; the handler then left the throwing to
      // this line.
      if (this.#failure) throw new Error(this.#failure);
      this.#isReady = true;
    } catch (failure) {
      this.#progress.breakOff();
      await this.close().catch(() => {});
      throw startFailure(failure, this.#options);
    }
  }

  /** What a chat replays while it loads is ignored, since no turn is active then. */
  readonly #handlers: AcpHandlers = {
    notification: (method, { sessionId, update }) => {
      const isOfTurn = method === 'session/update' && sessionId === this.#chatId && this.#progress.turn !== null;
      if (isOfTurn) this.#updates.receive(fieldsOf(update));
    },
    request: (method, params, id, connection) => {
      if (method === 'session/request_permission' && params.sessionId === this.#chatId) {
        this.#permissions.receive(connection, id, params, this.#isStopping);
      } else void connection.fail(id, METHOD_NOT_FOUND, UNSUPPORTED_REQUEST);
    },
    wasCutShort: () => this.#progress.wasCutShort,
    closed: () => {
      if (!this.usable()) return;
      this.#failure = this.#isReady ? CURSOR_TEXTS.stopped : couldNotOpenText(this.#options);
      // Goes before breakOff, which drops the turn id that the rest of the reply is reported
      // under. With no turn left, a later rejection of the prompt is ignored.
      this.#clearTurn();
      this.#progress.breakOff();
      if (this.#isReady) this.#progress.reportError(this.#failure);
    },
  };

  #liveConnection(): AcpConnection {
    if (!this.#connection || !this.usable()) throw new Error(this.#failure ?? CURSOR_TEXTS.stopped);
    return this.#connection;
  }

  /** Completes when the prompt is written; its result is the turn's end. */
  async #prompt(connection: AcpConnection, text: string): Promise<void> {
    const progress = this.#progress;
    // Begun before the call, since updates are dropped while there is no turn. The id also lets a
    // result be ignored that comes after this turn was broken off.
    const turn = progress.beginTurn();
    progress.reportStatus('Cursor is working.');
    const prompt = [{ type: 'text', text }];
    const { written, result } = connection.call('session/prompt', { sessionId: this.#chatId, prompt });
    result.then(
      (reply) => progress.turn === turn && this.#endTurn(connection, reply),
      (failure) => progress.turn === turn && this.#failTurn(connection, failure),
    );
    await written.catch((cause) => {
      throw new Error(this.#failure ?? CURSOR_TEXTS.stopped, { cause });
    });
  }

  /** The protocol wants every open permission request answered after a cancel. */
  #cancel(connection: AcpConnection): Promise<void> {
    this.#isStopping = true;
    this.#queued = [];
    // Started first but not awaited, so the answers below come after the cancel without waiting
    // for its write.
    const written = connection.notify('session/cancel', { sessionId: this.#chatId });
    this.#permissions.approvals.answerAllStopped();
    return written;
  }

  #endTurn(connection: AcpConnection, { stopReason }: Message): void {
    const progress = this.#progress;
    const wasStopped = stopReason === 'cancelled' || this.#isStopping;
    // Taken before #clearTurn empties the queue: `a` and `b` become one prompt with a blank line
    // between them.
    const queued = this.#queued.join('\n\n');
    this.#clearTurn();
    if (wasStopped) {
      progress.endTurn('interrupted');
      progress.reportStatus('Cursor stopped.');
    } else if (stopReason === 'refusal') {
      progress.endTurn('error');
      progress.reportError('Cursor declined to continue this turn.');
    } else if (stopReason === 'max_tokens' || stopReason === 'max_turn_requests') {
      progress.endTurn('idle', 'limited');
      progress.reportStatus('Cursor stopped at its limit for this turn. Send a message to continue.');
    } else {
      progress.endTurn('idle', stopReason === 'end_turn' ? 'completed' : 'unknown');
      progress.reportStatus('Cursor finished this turn.');
    }
    // A prompt that cannot be written fails its turn, which is reported.
    if (queued && !wasStopped && this.usable()) this.#prompt(connection, queued).catch(() => {});
  }

  #failTurn(connection: AcpConnection, failure: unknown): void {
    const progress = this.#progress;
    this.#clearTurn();
    if (connection.closed) progress.endTurn('interrupted');
    else if (isSignInRefusal(failure)) {
      // Set before the close, so the `closed` handler finds the session unusable and does not
      // report a second error.
      this.#isRetired = true;
      progress.endTurn('needs_attention');
      progress.reportError(CURSOR_TEXTS.signIn, 'sign-in');
      connection.close(500).catch(() => {});
    } else {
      progress.endTurn('error');
      progress.reportError('Cursor could not finish this turn.');
    }
  }

  /**
   * Call it while the turn id is still set, since the reply that it flushes is reported under that
   * id.
   */
  #clearTurn(): void {
    this.#updates.endTurn();
    this.#permissions.approvals.clear();
    this.#queued = [];
    this.#isStopping = false;
  }
}
