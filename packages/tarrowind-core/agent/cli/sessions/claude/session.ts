import { randomUUID } from 'node:crypto';
import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { writeMcpConfig } from '../../task-memory/claude-config.ts';
import type {
  ApprovalDecision,
  ApprovalView,
  CliSession,
  CliSessionOptions,
  CompletionOutcome,
  SessionSnapshot,
} from '../contract.ts';
import { SessionProgress } from '../events.ts';
import { claudeTrust } from '../folder-trust.ts';
import type { Message } from '../lines.ts';
import { checkExpectedTurn, checkMessage, turnToStop, waitForTurnStart } from '../turn-rules.ts';
import { ClaudeConnection, ClaudeControlRefused } from './connection.ts';
import { ClaudePermissions } from './permissions.ts';
import { refusedVariables } from './refused-variables.ts';
import { CLAUDE_TEXTS } from './texts.ts';
import { ClaudeTurns } from './turns.ts';

/** One Claude Code session, driven through its print mode with lines of JSON in both directions. */
export class ClaudeCodeSession implements CliSession {
  readonly #options: CliSessionOptions;
  readonly #progress: SessionProgress;
  readonly #permissions: ClaudePermissions;
  readonly #turns: ClaudeTurns;
  readonly #starting = new SingleFlight<void>();
  #connection: ClaudeConnection | undefined;
  #isReady = false;
  /** The provider refused the sign-in. */
  #isRetired = false;
  #failure: Error | undefined;
  #closing: Promise<void> | undefined;

  constructor(options: CliSessionOptions) {
    this.#options = options;
    this.#progress = new SessionProgress(options);
    this.#permissions = new ClaudePermissions(options, this.#progress, async (line) => this.#connection?.write(line));
    this.#turns = new ClaudeTurns(
      this.#progress,
      this.#permissions,
      () => this.#retire(),
      (id) => this.#connection?.stopTask(id),
    );
  }

  async initialize(): Promise<void> {
    if (this.#closing || this.#failure) throw this.#failure ?? new Error(CLAUDE_TEXTS.unavailable);
    if (!this.#isReady) await this.#starting.run(() => this.#start());
  }

  async send(text: string, _clientMessageId?: string, expectedTurnId?: string): Promise<SessionSnapshot> {
    checkMessage(text, this.#options);
    await this.initialize();
    const connection = this.#liveConnection();
    checkExpectedTurn(this.#progress, expectedTurnId, 'send');
    this.#turns.beginUnlessActive();
    await connection.sendMessage(text);
    return this.snapshot();
  }

  async interrupt(expectedTurnId?: string): Promise<SessionSnapshot> {
    const [progress, turns] = [this.#progress, this.#turns];
    const turn = turnToStop(progress, this.usable());
    await waitForTurnStart(progress, () => turns.hasStarted);
    checkExpectedTurn(progress, expectedTurnId, 'stop');
    turns.stopAskedFor = turn;
    this.#permissions.approvals.answerAllStopped();
    try {
      await this.#liveConnection().requestStop();
    } catch (failure) {
      if (failure instanceof ClaudeControlRefused) turns.stopAskedFor = null;
      throw failure;
    }
    if (progress.turn === turn) progress.reportStatus('Stop requested. Waiting for Claude to confirm.');
    return this.snapshot();
  }

  async approve(approvalId: string, decision: ApprovalDecision, expectedTurnId?: string): Promise<SessionSnapshot> {
    await this.#permissions.approvals.approve(approvalId, decision, expectedTurnId);
    return this.snapshot();
  }

  pendingApproval(): ApprovalView | null {
    return this.usable() ? this.#permissions.approvals.first() : null;
  }

  snapshot(): SessionSnapshot {
    return this.#progress.snapshot();
  }

  completionOutcome(): CompletionOutcome {
    return this.#progress.outcome;
  }

  usage(): UsageReceipt {
    return this.#turns.usage();
  }

  usable(): boolean {
    return !this.#closing && !this.#isRetired && (this.#connection?.isOpen ?? true);
  }

  pid(): number | undefined {
    return this.#connection?.pid;
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    const { turn } = this.#progress;
    this.#turns.stopAskedFor = turn;
    this.#permissions.approvals.clear();
    await this.#connection?.close({ stopTurn: turn !== null });
  }

  async #start(): Promise<void> {
    const { cwd, signedIn, ownedThreadId, onThread, memoryServer } = this.#options;
    try {
      if (signedIn && !(await signedIn())) throw new Error(CLAUDE_TEXTS.signIn);
      if (ownedThreadId !== undefined && !isUuid(ownedThreadId)) throw new Error(CLAUDE_TEXTS.unknownSession);
      const sessionId = ownedThreadId ?? randomUUID();
      await onThread(sessionId);
      const [trust, withoutVariables] = await Promise.all([claudeTrust(cwd), refusedVariables()]);
      const memoryConfig = memoryServer && !this.#closing ? await writeMcpConfig(memoryServer) : undefined;
      if (this.#closing) {
        await memoryConfig?.remove().catch(() => {});
        throw new Error(CLAUDE_TEXTS.closedDuringStart);
      }
      const start = { sessionId, trust, withoutVariables, memoryConfig };
      this.#connection = new ClaudeConnection(this.#options, start, {
        line: (line) => this.#receive(line),
        wasCutShort: () => this.#progress.wasCutShort,
        failed: (failure) => this.#fail(failure),
      });
      await this.#connection.waitForEarlyOutput();
      if (this.#failure) throw this.#failure;
      this.#isReady = true;
      if (!this.#isRetired) this.#progress.endTurn('idle');
    } catch (failure) {
      this.#progress.breakOff();
      await this.close().catch(() => {});
      throw failure;
    }
  }

  #liveConnection(): ClaudeConnection {
    if (!this.#connection || !this.usable()) throw this.#failure ?? new Error(CLAUDE_TEXTS.stopped);
    return this.#connection;
  }

  #receive(line: Message): void {
    if (this.#isRetired) return;
    if (line.type === 'control_request') {
      if (!this.#closing) this.#permissions.receive(line, this.#isReady);
    } else if (this.#isReady || line.type === 'result') this.#turns.receive(line);
  }

  #retire(): void {
    this.#isRetired = true;
    // After the line that told of it has counted as the message's acknowledgement.
    queueMicrotask(() => this.#connection?.close().catch(() => {}));
  }

  #fail(failure: Error): void {
    this.#failure = failure;
    this.#permissions.approvals.clear();
    this.#progress.breakOff();
    if (this.#isReady) this.#progress.reportError(failure.message);
  }
}
