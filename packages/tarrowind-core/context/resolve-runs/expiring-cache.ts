import { ageOf } from '@tarrowind/shared/age.ts';

/** Remembers each value for a fixed time. A promise is remembered as it is: shared while it runs, also if it fails. */
export class ExpiringCache<Value> {
  readonly #maxAgeMs: number;
  readonly #entries = new Map<string, { value: Value; madeAt: number }>();

  constructor(maxAgeMs: number) {
    this.#maxAgeMs = maxAgeMs;
  }

  get(key: string, make: () => Value): Value {
    const now = Date.now();
    for (const [oldKey, { madeAt }] of this.#entries) {
      if (ageOf(madeAt, now) >= this.#maxAgeMs) this.#entries.delete(oldKey);
    }
    const entry = this.#entries.get(key) ?? { value: make(), madeAt: now };
    this.#entries.set(key, entry);
    return entry.value;
  }

  forget(key: string): void {
    this.#entries.delete(key);
  }
}
