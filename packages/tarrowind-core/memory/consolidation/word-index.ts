import { jaccard, type Words } from './similarity.ts';

/** Looking a word up in a set costs about as much as counting so many entries of a list. */
const LOOK_UP_COST = 16;
const NOBODY: Holders = [];

/** The positions of the values that have a word. */
type Holders = readonly number[];

/** Finds the texts that are like a given one without comparing it with all of them. */
export class WordIndex<Value> {
  readonly #values: Value[] = [];
  readonly #words: Words[] = [];
  readonly #sizes: number[] = [];
  readonly #holders = new Map<string, number[]>();
  /** For each value, the words shared with the text in hand; all zero between two searches. */
  #shared = new Uint32Array(0);

  add(value: Value, words: Words): void {
    const position = this.#values.push(value) - 1;
    this.#words.push(words);
    this.#sizes.push(words.size);
    for (const word of words) {
      const holders = this.#holders.get(word);
      if (holders) holders.push(position);
      else this.#holders.set(word, [position]);
    }
  }

  /** Exactly the values whose Jaccard with the words is at least `least` (above 0), in the order added. */
  near(words: Words, least: number): Value[] {
    // A text that reaches `least` lacks only so many of the words, so it has one of any that are more: the rarest.
    const mayLack = words.size - Math.ceil(least * words.size - 1e-9);
    const lists = [...words].map((word) => this.#holders.get(word) ?? NOBODY).sort((a, b) => a.length - b.length);
    const rare = lists.slice(0, mayLack + 1);
    const costOfComparing = totalLength(rare) * words.size * LOOK_UP_COST;
    const costOfCounting = totalLength(lists) + this.#values.length;
    const found = costOfComparing < costOfCounting ? this.#compare(rare, words, least) : this.#count(lists, least);
    return found.map((position) => this.#values[position] as Value);
  }

  /** For few candidates: each is compared with the words. */
  #compare(lists: Holders[], words: Words, least: number): number[] {
    const candidates = new Set<number>();
    for (const holders of lists) for (const position of holders) candidates.add(position);
    return [...candidates].filter((at) => jaccard(words, this.#words[at] as Words) >= least).sort((a, b) => a - b);
  }

  /** For many: the shared words of all are counted at once, from the holders of each word. */
  #count(lists: Holders[], least: number): number[] {
    const sizes = this.#sizes;
    if (this.#shared.length < sizes.length) this.#shared = new Uint32Array(sizes.length * 2);
    const shared = this.#shared;
    for (const holders of lists) for (const position of holders) (shared[position] as number)++;
    const found: number[] = [];
    for (let position = 0; position < sizes.length; position++) {
      const count = shared[position] as number;
      if (count > 0 && count / (lists.length + (sizes[position] as number) - count) >= least) found.push(position);
    }
    shared.fill(0);
    return found;
  }
}

function totalLength(lists: Holders[]): number {
  return lists.reduce((sum, { length }) => sum + length, 0);
}
