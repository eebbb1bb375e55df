/** What all sessions ask of a message and of a stop, in the same words. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { CliSessionOptions } from './contract.ts';
import type { SessionProgress } from './events.ts';

const MOST_INPUT_CHARS = 128_000;
const TURN_START_WAIT_MS = 3000;

const TURN_CHANGED = {
  send: 'The active turn changed. Refresh the task before sending again.',
  stop: 'The active turn changed. Refresh before stopping.',
  answer: 'The active turn changed. Refresh before answering.',
};

export function checkMessage(text: string, { maxInputChars = 10_000 }: CliSessionOptions): void {
  if (text.trim() === '' || text.length > Math.min(maxInputChars, MOST_INPUT_CHARS)) {
    throw new Error('Enter a message of at most 10,000 characters.');
  }
}

export function checkExpectedTurn(
  { turn }: SessionProgress,
  expected: string | undefined,
  purpose: keyof typeof TURN_CHANGED,
): void {
  if (expected !== undefined && expected !== turn) throw new Error(TURN_CHANGED[purpose]);
}

export function turnToStop({ turn }: SessionProgress, isReady: boolean): string {
  if (!isReady || turn === null) throw new Error('This task has no active turn to stop.');
  return turn;
}

/** An agent overlooks a stop that comes before it has begun the turn. One that is slow to begin is asked anyway. */
export async function waitForTurnStart(progress: SessionProgress, hasStarted: () => boolean): Promise<void> {
  const { turn } = progress;
  const deadline = performance.now() + TURN_START_WAIT_MS;
  while (progress.turn === turn && !hasStarted() && performance.now() < deadline) await sleep(10);
  if (progress.turn !== turn) throw new Error('That turn already finished before the stop request.');
}
