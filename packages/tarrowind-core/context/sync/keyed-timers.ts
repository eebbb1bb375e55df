import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';

/** At most one pending timer for each key. None keeps the process alive. */
export class KeyedTimers {
  readonly #timers = new Map<string, NodeJS.Timeout>();

  get size(): number {
    return this.#timers.size;
  }

  has(key: string): boolean {
    return this.#timers.has(key);
  }

  /** Replaces the key's pending timer. */
  arm(key: string, delayMs: number, action: () => void): void {
    clearTimeout(this.#timers.get(key));
    const fire = () => {
      this.#timers.delete(key);
      action();
    };
    this.#timers.set(key, setTimeout(fire, Math.min(delayMs, LONGEST_TIMER_MS)).unref());
  }

  cancelAll(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
  }
}
