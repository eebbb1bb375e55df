import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';

/**
 * Starts an outside step, which may never answer, unless the signal has fired; fails with the signal's reason as soon
 * as it does. The step goes on after that.
 */
export async function untilCancelled<T>(signal: AbortSignal, step: () => T | Promise<T>): Promise<T> {
  signal.throwIfAborted();
  return unlessAborted(Promise.resolve(step()), signal);
}
