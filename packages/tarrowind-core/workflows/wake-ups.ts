import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';

/** Lets a tool that waits for something from outside go on as soon as it has come. */
export class WakeUps {
  #next = Promise.withResolvers<void>();

  wakeAll(): void {
    this.#next.resolve();
    this.#next = Promise.withResolvers();
  }

  /**
   * Call it before looking, so that what comes during the look is not slept through. The sleep that it gives ends at a
   * wake-up, at its limit or with its signal, and never fails.
   */
  fromNow(): (limitMs: number, signal: AbortSignal) => Promise<void> {
    const { promise } = this.#next;
    return (limitMs, signal) => unlessAborted(waitAtMost(limitMs, promise), signal).catch(() => {});
  }
}
