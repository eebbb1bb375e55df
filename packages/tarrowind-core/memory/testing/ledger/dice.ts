/*
 * Derives repeatable choices by hashing the seed with a running count of throws, so one seed and
 * one order of calls give the same results.
 */
import { createHash } from 'node:crypto';

/** Chance that a seed repeats. */
export class Dice {
  readonly #seed: number;
  #throws = 0;

  constructor(seed: number) {
    this.#seed = seed;
  }

  below(limit: number): number {
    return (
      createHash('sha256')
        .update(`${this.#seed} ${this.#throws++}`)
        .digest()
        .readUInt32BE() % limit
    );
  }

  oneIn(count: number): boolean {
    return this.below(count) === 0;
  }

  /** Undefined of an empty list. */
  any<Value>(values: readonly Value[]): Value | undefined {
    // An empty list still uses up a throw: below(1) gives 0, where nothing stands.
    return values[this.below(values.length || 1)];
  }

  oneOf<const Value>(...values: [Value, ...Value[]]): Value {
    return this.any(values) as Value;
  }
}
