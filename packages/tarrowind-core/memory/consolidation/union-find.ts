/** Which of the numbers from 0 to n - 1 belong together. A group's root is its smallest number. */
export class UnionFind {
  readonly #parents: Int32Array;

  constructor(size: number) {
    this.#parents = new Int32Array(size).map((_, index) => index);
  }

  find(start: number): number {
    let index = start;
    while (this.#parent(index) !== index) {
      this.#parents[index] = this.#parent(this.#parent(index));
      index = this.#parent(index);
    }
    return index;
  }

  union(a: number, b: number): void {
    const [rootA, rootB] = [this.find(a), this.find(b)];
    this.#parents[Math.max(rootA, rootB)] = Math.min(rootA, rootB);
  }

  /** Joins a number with the first one that was given the same mark in `firsts`. */
  unionByMark(firsts: Map<string, number>, mark: string, index: number): void {
    const first = firsts.get(mark);
    if (first === undefined) firsts.set(mark, index);
    else this.union(first, index);
  }

  /** The values, one for each number, by group. */
  groups<Value>(values: readonly Value[]): Value[][] {
    return [...Map.groupBy(values, (_, index) => this.find(index)).values()];
  }

  #parent(index: number): number {
    return this.#parents[index] as number;
  }
}
