/** Tells which failures are new since the last look. A log would else be filled by a timer that meets the same ones all day. */
export class FailureNews {
  #known = new Set<string>();

  /** @param lookedAtAll Else a failure that is missing may still be there. */
  newAmong(failures: readonly string[], lookedAtAll: boolean): string[] {
    const news = failures.filter((failure) => !this.#known.has(failure));
    this.#known = new Set(lookedAtAll ? failures : [...this.#known, ...failures]);
    return news;
  }
}
