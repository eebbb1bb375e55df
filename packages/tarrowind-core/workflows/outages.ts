import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { isRetryableError, type RetryOptions, withRetry } from '../agent/retry.ts';

/** It says nothing of the role or its stage, and may pass by itself. */
export function isOutage(failure: unknown): boolean {
  const { status } = failureFacts(failure);
  return isRetryableError(failure) || status === 408 || status === 429;
}

/** For a call that is harmless to repeat. */
export function throughOutage<T>(call: () => Promise<T>, options: Pick<RetryOptions, 'policy' | 'signal'>): Promise<T> {
  return withRetry(call, { ...options, isRetryable: isOutage });
}
