/** Remembers each value for a fixed time. A promise is remembered as it is: shared while it runs, also if it fails. */
export class ExpiringCache<Value> {
  readonly #maxAgeMs: number;
  /** Oldest first. */
  readonly #entries = new Map<string, { value: Value; madeAt: number }>();

  constructor(maxAgeMs: number) {
    this.#maxAgeMs = maxAgeMs;
  }

  get(key: string, make: () => Value): Value {
    const now = Date.now();
    for (const [oldKey, { madeAt }] of this.#entries) {
      // An entry from the future means that the clock was set back, and that its age is unknown.
      if (madeAt <= now && now - madeAt < this.#maxAgeMs) break;
      this.#entries.delete(oldKey);
    }
    const entry = this.#entries.get(key) ?? { value: make(), madeAt: now };
    this.#entries.set(key, entry);
    return entry.value;
  }

  forget(key: string): void {
    this.#entries.delete(key);
  }
}
