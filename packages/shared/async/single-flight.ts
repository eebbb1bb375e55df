/** Lets callers who come while the work is under way share its outcome; the next one after that starts it anew. */
export class SingleFlight<T> {
  #current: Promise<T> | undefined;

  /** The run under way, if any. */
  get current(): Promise<T> | undefined {
    return this.#current;
  }

  run(work: () => Promise<T>): Promise<T> {
    this.#current ??= work().finally(() => {
      this.#current = undefined;
    });
    return this.#current;
  }
}
