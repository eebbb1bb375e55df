import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { isRetryableError, type RetryOptions, type RetryPolicy, withRetry } from '../agent/retry.ts';

/** It says nothing of the role or its stage, and may pass by itself. */
export function isOutage(failure: unknown): boolean {
  const { status } = failureFacts(failure);
  return isRetryableError(failure) || status === 408 || status === 429;
}

/** Fifteen minutes, and half a minute for the two clocks. */
export const LONGEST_LEASE_MS = 930_000;

/** Work may hang on it for as long as its lease can last. Whoever waits longer than that has lost it anyway. */
export const whileLeased: RetryPolicy = {
  delaysMs: [1000, 2000, 4000, 8000, ...Array<number>(LONGEST_LEASE_MS / 15_000).fill(15_000)],
  totalMs: LONGEST_LEASE_MS,
};

/** For a call that is harmless to repeat. */
export function throughOutage<T>(
  call: () => Promise<T>,
  { policy = whileLeased, signal }: Pick<RetryOptions, 'policy' | 'signal'>,
): Promise<T> {
  return withRetry(call, { policy, signal, isRetryable: isOutage });
}
