const LOAD_FAILED = {
  ok: false,
  code: 'WINDOW_LOAD_FAILED',
  message: 'The next screen could not open. Your progress is saved. Please try again.',
} as const;

export type TransitionResult = { ok: true } | typeof LOAD_FAILED;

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
        () => LOAD_FAILED,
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
