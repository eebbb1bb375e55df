import { jaccard, type Words } from './similarity.ts';

/** Looking a word up in a set costs about as much as counting so many entries of a list. */
const LOOK_UP_COST = 16;
const NOBODY: readonly number[] = [];

/** Finds the texts that are like a given one without comparing it with all of them. */
export class WordIndex<Value> {
  readonly #entries: { value: Value; words: Words }[] = [];
  readonly #holders = new Map<string, number[]>();
  /** For each entry, the words shared with the text in hand; all zero between two searches. */
  #shared = new Uint32Array(0);

  add(value: Value, words: Words): void {
    const position = this.#entries.push({ value, words }) - 1;
    for (const word of words) {
      const holders = this.#holders.get(word);
      if (holders) holders.push(position);
      else this.#holders.set(word, [position]);
    }
  }

  /** Exactly the values whose Jaccard with the words is at least `least` (above 0), in the order added. */
  near(words: Words, least: number): Value[] {
    if (this.#shared.length < this.#entries.length) this.#shared = new Uint32Array(this.#entries.length * 2);
    const shared = this.#shared;

    // A text that reaches `least` lacks only so many of the words, so it has one of any that are more: the rarest.
    const mayLack = words.size - Math.ceil(least * words.size - 1e-9);
    const lists = Array.from(words, (word) => this.#holders.get(word) ?? NOBODY).sort((a, b) => a.length - b.length);
    const common = lists.splice(mayLack + 1);
    const candidates: number[] = [];
    for (const holders of lists) {
      for (const position of holders) if ((shared[position] as number)++ === 0) candidates.push(position);
    }

    // With many candidates, counting the common words too is cheaper than comparing each of them.
    const countsAll =
      common.reduce((sum, { length }) => sum + length, 0) < candidates.length * words.size * LOOK_UP_COST;
    if (countsAll) for (const holders of common) for (const position of holders) (shared[position] as number)++;

    const found = candidates.filter((position) => {
      const other = this.#entry(position).words;
      const count = shared[position] as number;
      return (countsAll ? count / (words.size + other.size - count) : jaccard(words, other)) >= least;
    });
    if (countsAll) shared.fill(0);
    else for (const position of candidates) shared[position] = 0;
    return found.sort((a, b) => a - b).map((position) => this.#entry(position).value);
  }

  #entry(position: number) {
    return this.#entries[position] as { value: Value; words: Words };
  }
}
