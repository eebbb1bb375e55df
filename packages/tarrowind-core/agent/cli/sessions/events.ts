import { randomUUID } from 'node:crypto';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { CliSessionOptions, CompletionOutcome, SessionEvent, SessionSnapshot, SessionStatus } from './contract.ts';

const USUAL_EVENT_CHARS = 8000;
const MOST_EVENT_CHARS = 512_000;

/** Where a session stands, and the events by which it tells its caller. */
export class SessionProgress {
  status: SessionStatus = 'idle';
  turn: string | null = null;
  /** An agent that goes on may never read a newer sign-in. */
  wasSignInRefused = false;
  readonly #onEvent: CliSessionOptions['onEvent'];
  readonly #programs: CliSessionOptions['programs'];
  readonly #limit: number;
  #outcome: CompletionOutcome = 'unknown';
  #turnHadError = false;
  #lastAssistant: { turn: string; text: string } | undefined;

  constructor({
    onEvent,
    programs,
    maxEventChars = USUAL_EVENT_CHARS,
  }: Pick<CliSessionOptions, 'onEvent' | 'programs' | 'maxEventChars'>) {
    const wanted = Number.isFinite(maxEventChars) ? Math.floor(maxEventChars) : USUAL_EVENT_CHARS;
    this.#onEvent = onEvent;
    this.#programs = programs;
    this.#limit = Math.min(Math.max(wanted, 1), MOST_EVENT_CHARS);
  }

  get outcome(): CompletionOutcome {
    return this.#outcome;
  }

  /** If the agent's process ended now. A turn that was stopped or has failed may have left its commands at work. */
  get wasCutShort(): boolean {
    return this.status !== 'idle';
  }

  snapshot(): SessionSnapshot {
    return { status: this.status, turn_id: this.turn };
  }

  /** Before the message that begins a turn goes out. Forgets how the last one went. */
  leaveLastTurn(): void {
    // Systems tell a start only roughly, so what the last turn started at its very end can seem younger than that end.
    if (this.status === 'idle') this.#programs?.turnFinished();
    this.#outcome = 'unknown';
    this.#turnHadError = false;
  }

  /** For the agents that give their turns no id. */
  beginTurn(): string {
    this.leaveLastTurn();
    this.status = 'running';
    this.turn = randomUUID();
    return this.turn;
  }

  /** A turn in which an error was reported has no known outcome, whatever the agent says of it. */
  endTurn(status: SessionStatus, outcome: CompletionOutcome = 'unknown'): void {
    if (status === 'idle') this.#programs?.turnFinished();
    this.turn = null;
    this.status = status;
    this.#outcome = this.#turnHadError ? 'unknown' : outcome;
  }

  /** The start, the process or the connection failed. */
  breakOff(): void {
    this.turn = null;
    this.status = 'error';
  }

  reportStatus(text: string): void {
    this.#report({ kind: 'status', text });
  }

  reportError(text: string, cause?: 'sign-in'): void {
    this.#turnHadError = true;
    this.#outcome = 'unknown';
    if (cause) this.wasSignInRefused = true;
    this.#report({ kind: 'error', text, ...(cause && { cause }) });
  }

  /** Agents repeat their last words; a text that was cut before it came here may only seem to be the same. */
  reportAssistant(text: string, { turn = this.turn ?? '', wasCut = false } = {}): void {
    if (!wasCut && this.#lastAssistant?.turn === turn && this.#lastAssistant.text === text) return;
    this.#lastAssistant = { turn, text };
    this.#report({ kind: 'assistant', text, ...(wasCut && { truncated: true }) });
  }

  #report(event: Omit<SessionEvent, 'id'>): void {
    const cut = event.text.length > this.#limit && {
      text: firstUnits(event.text, this.#limit),
      truncated: true as const,
    };
    this.#onEvent({ id: randomUUID(), ...event, ...cut }, this.snapshot());
  }
}
