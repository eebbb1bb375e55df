/** How work bears an outage: it waits. A service that cannot be reached has refused nothing. */
import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { isRetryableError, type RetryOptions, type RetryPolicy, withRetry } from './retry.ts';

/** Fifteen minutes, and half a minute for the two clocks. */
export const LONGEST_LEASE_MS = 930_000;

/**
 * Work may hang on it for as long as its lease can last. Whoever waits longer than that has lost it anyway. In the first
 * minute the pauses stay short: a person sees at once that the service is back, and then waits for the work to go on.
 */
export const whileLeased: RetryPolicy = {
  delaysMs: [1000, 2000, ...Array<number>(12).fill(5000), ...Array<number>(LONGEST_LEASE_MS / 15_000).fill(15_000)],
  totalMs: LONGEST_LEASE_MS,
};

/** For whoever is waited for. Three attempts fit in, and a few seconds later they have given up. */
export const SOON_MS = 3000;

/** It says nothing of what was asked for, and may pass by itself. */
export function isOutage(failure: unknown): boolean {
  const { status, code, cause } = failureFacts(failure);
  if (isRetryableError(failure) || status === 408 || status === 429) return true;
  // A task's own failures tell what happened by their cause. Any other's is for the log alone.
  return typeof code === 'string' && code.startsWith('NATIVE_') && cause !== undefined && isOutage(cause);
}

interface Wait extends Pick<RetryOptions, 'policy' | 'signal'> {
  /** How long after the first attempt began another may. So what hung in the network for that long is not repeated. */
  patienceMs?: number | undefined;
}

/** For a call that is harmless to repeat. */
export function throughOutage<T>(
  call: () => Promise<T>,
  { policy = whileLeased, signal, patienceMs = Number.POSITIVE_INFINITY }: Wait,
): Promise<T> {
  const until = performance.now() + patienceMs;
  return withRetry(call, {
    policy,
    signal,
    isRetryable: (failure) => isOutage(failure) && performance.now() < until,
  });
}
