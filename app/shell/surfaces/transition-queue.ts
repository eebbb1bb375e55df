import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';

export type TransitionResult = { ok: true } | { ok: false; code: 'WINDOW_LOAD_FAILED'; message: Sentence };

/** Lets one window replace another at a time. */
export class WindowTransitionQueue {
  #pending: { key: string; result: Promise<TransitionResult> } | undefined;

  /** A caller whose key is under way already shares that result, and its own action is dropped. Never fails. */
  async transition(key: string, action: () => Promise<void>): Promise<TransitionResult> {
    while (this.#pending) {
      if (this.#pending.key === key) return this.#pending.result;
      await this.#pending.result;
    }
    const result = Promise.resolve()
      .then(action)
      .then(
        (): TransitionResult => ({ ok: true }),
        (failure): TransitionResult => ({
          ok: false,
          code: 'WINDOW_LOAD_FAILED',
          message: sentenceOf(failure) ?? desktopFailures.windowNotOpened,
        }),
      )
      .finally(() => {
        this.#pending = undefined;
      });
    this.#pending = { key, result };
    return result;
  }

  /** Resolves when the transition under way, if any, has ended. */
  async settled(): Promise<void> {
    await this.#pending?.result;
  }
}
