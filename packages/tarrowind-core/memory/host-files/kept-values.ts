/** Longer than the 15 minutes between two passes, so that what every pass needs stays. */
const GENERATION_MS = 20 * 60_000;

/** What was costly to work out, kept from pass to pass. A value that nobody asks for any more is let go. */
export class KeptValues<Value> {
  #young = new Map<string, Value>();
  #old = new Map<string, Value>();
  #youngSince = performance.now();

  get(key: string): Value | undefined {
    if (performance.now() - this.#youngSince > GENERATION_MS) {
      [this.#old, this.#young, this.#youngSince] = [this.#young, new Map(), performance.now()];
    }
    const young = this.#young.get(key);
    if (young !== undefined) return young;
    const old = this.#old.get(key);
    return old === undefined ? undefined : this.set(key, old);
  }

  set(key: string, value: Value): Value {
    this.#old.delete(key);
    this.#young.set(key, value);
    return value;
  }

  /** The kept value, else the one made now. The key must name all that the value depends on. */
  getOrMake(key: string, make: () => Value): Value {
    return this.get(key) ?? this.set(key, make());
  }
}
