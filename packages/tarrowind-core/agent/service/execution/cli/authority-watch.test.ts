/*
 * Runs the watch against a service that is away for a chosen time, on a fake clock. Pauses advance
 * that clock instead of waiting, so outages of many minutes pass at once and the delay after the
 * service's return can be measured.
 */
import { codedError, nativeStatusError } from '@tarrowind/shared/agent/errors.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { AuthorityWatch } from './authority-watch.ts';

// Each pause is over at once, and has taken its time on the clock.
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  setTimeout: async (ms: number) => void vi.advanceTimersByTime(ms),
}));

const MINUTE_MS = 60_000;
const offline = codedError('NATIVE_NETWORK_UNAVAILABLE', 'offline');
const { signal } = new AbortController();

// Fakes the clock alone; other timers stay real.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));

/** The service is away for that long. */
function watching(awayForMs: number) {
  const backAt = performance.now() + awayForMs;
  const live = vi.fn(async () => {
    if (performance.now() < backAt) throw offline;
  });
  const local = vi.fn(async () => {});
  return { live, local, watch: new AuthorityWatch({ live, local }) };
}

test('an outage is borne for a quarter of an hour, and the service left alone meanwhile', async () => {
  const { watch, live } = watching(14 * MINUTE_MS);
  await watch.check();
  await watch.check();
  // The first check asks the service and learns of the outage; the second asks only this computer.
  expect(live).toHaveBeenCalledTimes(1);
  await watch.confirmed(signal);
  // Asking once a second for 14 minutes would take 840 calls, so the pauses have to grow.
  expect(live.mock.calls.length).toBeLessThan(70);
  await expect(watching(16 * MINUTE_MS).watch.keepChecking(signal)).rejects.toBe(offline);
});

test('a finished task has waited no more than some seconds too long when the service is back within a minute', async () => {
  // Tries outages of 1 to 59 seconds, since the delay depends on where in a pause the service
  // returns.
  for (let awayForMs = 1000; awayForMs < MINUTE_MS; awayForMs += 1000) {
    const began = performance.now();
    await watching(awayForMs).watch.confirmed(signal);
    expect(performance.now() - began - awayForMs).toBeLessThanOrEqual(5000);
  }
});

test('a refusal is not borne, nor a sign-out during an outage', async () => {
  const { watch, live, local } = watching(MINUTE_MS);
  // Holds for one call only; the next one meets the outage again.
  live.mockRejectedValueOnce(nativeStatusError(403));
  await expect(watch.check()).rejects.toMatchObject({ status: 403 });
  await watch.check();
  local.mockRejectedValue(new Error('signed out'));
  await expect(watch.check()).rejects.toThrow('signed out');
  await expect(watch.keepChecking(signal)).rejects.toThrow('signed out');
});
