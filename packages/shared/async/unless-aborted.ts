/**
 * Waits for work, or fails with the signal's reason as soon as it fires; the work itself goes on.
 * Unlike a race with one long-lived promise, it leaves nothing on the signal, however often it is called.
 */
export function unlessAborted<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason);
    if (signal.aborted) giveUp();
    else signal.addEventListener('abort', giveUp, { once: true });
    work.then(resolve, reject).then(() => signal.removeEventListener('abort', giveUp));
  });
}
