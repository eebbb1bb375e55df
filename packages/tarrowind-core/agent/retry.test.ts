/*
 * Pins down which failures count as passing, when the next attempt is due and how the retry loop
 * ends. The classification and the timing are tested with plain values, the loop with real pauses
 * of one millisecond. The last two tests shift one clock by an hour each, to show that neither a
 * changed time of day nor sleep uses up the time allowed.
 */
import { expect, test, vi } from 'vitest';
import { networkFailureError } from '../engine/api/errors.ts';
import { isRetryableError, nextRetry, withRetry } from './retry.ts';

// A status, where there is one, decides before the name does: the 408 is not retried although it
// is called a TimeoutError.
test.each([
  [{ status: 503 }, true],
  [{ status: 404 }, false],
  [{ status: 503, code: 'NATIVE_CAPABILITY_DISABLED' }, false],
  [{ status: 503, code: 'NATIVE_INVENTORY_FAILURE', reason: 'inventory_unavailable' }, true],
  [{ status: 408, name: 'TimeoutError' }, false],
  [{ code: 'NATIVE_CLI_UNAVAILABLE' }, false],
  [{ code: 'NATIVE_CLI_UNAVAILABLE', reason: 'cli_check_unavailable' }, true],
  [networkFailureError('https://api.example', new Error('refused'), 1000), true],
  [new Error('The network folder is gone'), false],
  ['text', false],
])('%j is retried: %s', (failure, retried) => {
  expect(isRetryableError(failure)).toBe(retried);
});

test('retries end with the delays, or with two minutes', () => {
  expect(nextRetry(undefined, 0)).toEqual({ retries: 1, firstFailureAt: 0, retryAt: 1000 });
  // The default policy has 4 + 7 = 11 delays, so after 11 retries there is no twelfth to use.
  expect(nextRetry({ retries: 11, firstFailureAt: 0, retryAt: 0 }, 1)).toBeNull();
  // The sixth delay is 15,000 ms: 105,000 + 15,000 just reaches the 120,000 allowed, and one
  // millisecond later is too late.
  expect(nextRetry({ retries: 5, firstFailureAt: 0, retryAt: 0 }, 105_000)?.retryAt).toBe(120_000);
  expect(nextRetry({ retries: 5, firstFailureAt: 0, retryAt: 0 }, 105_001)).toBeNull();
});

test('a step is repeated until it succeeds, its delays are used up, or it is stopped', async () => {
  const policy = { delaysMs: [1, 1], totalMs: 60_000 };
  const step = vi.fn().mockRejectedValue({ status: 503 });
  await expect(withRetry(step, { policy })).rejects.toEqual({ status: 503 });
  expect(step).toHaveBeenCalledTimes(3);
  // The two queued results are used up here, after which the mock rejects with 503 again. The
  // abort case below depends on that.
  expect(await withRetry(step.mockRejectedValueOnce({ status: 500 }).mockResolvedValueOnce('done'), { policy })).toBe(
    'done',
  );

  const stop = new AbortController();
  // The abort comes after the failure but before the pause, so the pause ends at once and the
  // signal's reason is thrown, not the 503.
  await expect(withRetry(step, { signal: stop.signal, onRetry: () => stop.abort('stopped') })).rejects.toBe('stopped');
});

test('a clock that is set meanwhile ends no retries', async () => {
  const step = vi.fn().mockResolvedValue('done');
  for (let times = 0; times < 2; times++) {
    step.mockImplementationOnce(async () => {
      // Each failure moves the date an hour ahead. Measured by `Date`, the second would lie far
      // beyond the 60,000 ms allowed.
      vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
      throw { status: 503 };
    });
  }
  expect(await withRetry(step, { policy: { delaysMs: [1, 1], totalMs: 60_000 } })).toBe('done');
});

test('hours that the computer slept during a pause do not count', async () => {
  // Taken before the spy is set, or the mock would call itself without end.
  const now = performance.now.bind(performance);
  let sleptMs = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now() + sleptMs);
  const step = vi.fn().mockRejectedValueOnce({ status: 503 }).mockRejectedValueOnce({ status: 503 });
  const onRetry = () => {
    // Runs between the reading of the clock and the end of the pause, so the hour looks like an
    // overlong pause. `withRetry` moves the first failure forward by that excess.
    sleptMs += 3_600_000;
  };
  await withRetry(step, { policy: { delaysMs: [1, 1], totalMs: 60_000 }, onRetry });
  expect(step).toHaveBeenCalledTimes(3);
});
