/*
 * Drives `waitForSignIn` on fake timers with an account that never becomes ready, so the wait ends
 * by its deadline or not at all.
 */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { expect, test, vi } from 'vitest';
import type { SignInStatus } from '../bridge/records/account.ts';
import { waitForSignIn } from './wait-for-sign-in.ts';

/** Signed in, but the account is not usable yet. */
const pending: SignInStatus = { auth: { state: 'ok', account_ready: false } };
const always = () => true;

// 0.5 s is raised to one poll interval, 90 s is kept, 3600 s is cut to 30 minutes, and a missing
// value gives 5 minutes.
test.each([
  [0.5, 1500],
  [90, 90_000],
  [3600, 1_800_000],
  [undefined, 300_000],
])('a code that lasts %s seconds is awaited for %i ms, also when the clock is set', async (expiresIn, timeout) => {
  vi.useFakeTimers();
  const failed = vi.fn();
  waitForSignIn(async () => pending, expiresIn, always).catch(failed);
  // The deadline is measured with `performance.now()`, which a jump of the wall clock leaves
  // alone.
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(timeout - 1);
  expect(failed).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(failed).toHaveBeenCalledWith(
    new Failure(signInFailures.unconfirmed, 'Sign-in timed out. Finish the browser step, then retry.'),
  );
});

test('pauses after each answer, however long that took', async () => {
  vi.useFakeTimers({ now: 0 });
  const askedAt: number[] = [];
  const slowly = () => {
    askedAt.push(Date.now());
    return new Promise<SignInStatus>((resolve) => setTimeout(resolve, 4000, pending));
  };
  void waitForSignIn(slowly, 600, always);
  await vi.advanceTimersByTimeAsync(12_000);
  // Each round takes 4000 ms to answer plus a 1500 ms pause; the fourth would start at 16,500.
  expect(askedAt).toEqual([0, 5500, 11_000]);
});
