/*
 * Runs the schedule on fake timers, which also move Date.now, and notes each run with its reason
 * and the minute it fell on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Schedule } from './schedule.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000);

function started(work: () => Promise<unknown> = async () => {}) {
  const began = Date.now();
  const runs: string[] = [];
  const schedule = new Schedule((reason) => {
    runs.push(`${reason} at ${(Date.now() - began) / 60_000}`);
    return work();
  });
  schedule.start();
  return { schedule, runs };
}

test('every change puts the quiet pass off, but a second failure does not put off the retry', async () => {
  const { schedule, runs } = started();
  for (let count = 0; count < 3; count++) {
    schedule.noteSourceEvent();
    schedule.scheduleRetry();
    await pass(1);
  }
  // The loop ends at minute 3. The last change came at minute 2, so the quiet pass runs at 4,
  // while the retry keeps its first date, 0 + 5.
  await pass(28);
  expect(runs).toEqual(['quiet at 4', 'retry at 5', 'poll at 15', 'poll at 30']);
});

test('a poll that ends after the stop arms nothing', async () => {
  const poll = Promise.withResolvers<void>();
  const { schedule } = started(() => poll.promise);
  await pass(15);
  schedule.scheduleRetry();
  schedule.stop();
  schedule.noteSourceEvent();
  poll.resolve();
  // No time passes, but the poll gets to go on past its await and finds the schedule stopped.
  await pass(0);
  expect(vi.getTimerCount()).toBe(0);
});
