/** Which failures of a call to the outside are worth another attempt, and when. */
import { setTimeout as sleep } from 'node:timers/promises';
import { failureFacts, isStatusBetween } from '@tarrowind/shared/agent/errors.ts';

export interface RetryPolicy {
  readonly delaysMs: readonly number[];
  /** The longest time from the first failure to the start of a retry. */
  readonly totalMs: number;
}

export interface RetryState {
  retries: number;
  firstFailureAt: number;
  retryAt: number;
}

export interface RetryOptions {
  policy?: RetryPolicy | undefined;
  signal?: AbortSignal | undefined;
  isRetryable?(failure: unknown): boolean;
  onRetry?(failure: unknown): void;
}

export const defaultRetryPolicy: RetryPolicy = Object.freeze({
  delaysMs: Object.freeze([1000, 2000, 4000, 8000, ...Array<number>(7).fill(15_000)]),
  totalMs: 120_000,
});

export function isRetryableError(failure: unknown): boolean {
  const { name, code, reason, status } = failureFacts(failure);
  if (status !== undefined) {
    const isOutage =
      code === 'NATIVE_INVENTORY_FAILURE' &&
      (reason === 'inventory_unavailable' || reason === 'native_receipt_unavailable');
    return isStatusBetween(status, 500, 599) && (code === undefined || isOutage);
  }
  if (code === 'WORKFLOW_EXECUTOR_UNREACHABLE' || code === 'NATIVE_NETWORK_UNAVAILABLE') return true;
  if (code === 'NATIVE_CLI_UNAVAILABLE') return reason === 'cli_check_unavailable';
  return name === 'TimeoutError';
}

/** The step's first success, or the failure after which no retry is due. */
export async function withRetry<T>(
  step: () => Promise<T>,
  { policy, signal, isRetryable = isRetryableError, onRetry }: RetryOptions = {},
): Promise<T> {
  let state: RetryState | null = null;
  for (;;) {
    try {
      return await step();
    } catch (failure) {
      // Not the time of day: it jumps when the clock is set, or when the computer wakes before its network.
      const now = performance.now();
      state = signal?.aborted || !isRetryable(failure) ? null : nextRetry(state, now, policy);
      if (!state) throw failure;
      onRetry?.(failure);
      await sleep(state.retryAt - now, undefined, { signal }).catch(() => signal?.throwIfAborted());
      // A computer that was asleep meanwhile has not waited. Its network is only coming back.
      state.firstFailureAt += performance.now() - state.retryAt;
    }
  }
}

/** For callers that retry on their own timer. Null: give up. */
export function nextRetry(
  state: RetryState | null | undefined,
  now: number,
  policy = defaultRetryPolicy,
): RetryState | null {
  const { retries, firstFailureAt } = state ?? { retries: 0, firstFailureAt: now };
  const delay = policy.delaysMs[retries];
  if (delay === undefined || now - firstFailureAt + delay > policy.totalMs) return null;
  return { retries: retries + 1, firstFailureAt, retryAt: now + delay };
}
