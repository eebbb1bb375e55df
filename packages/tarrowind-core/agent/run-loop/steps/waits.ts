/** Waits on outside steps, which may never answer. The step goes on after its wait has ended. */
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';

/** Starts the step unless the signal has fired, and fails with the signal's reason as soon as it does. */
export async function untilCancelled<T>(signal: AbortSignal, step: () => T | Promise<T>): Promise<T> {
  signal.throwIfAborted();
  return unlessAborted(Promise.resolve(step()), signal);
}

export async function within<T>(limitMs: number, step: () => T | Promise<T>): Promise<T> {
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(new Error(`No answer within ${limitMs} ms`)), limitMs);
  try {
    return await untilCancelled(late.signal, step);
  } finally {
    clearTimeout(timer);
  }
}
