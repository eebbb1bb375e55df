/** Tells which failures are new since the last look. A log would else be filled by a timer that meets the same ones all day. */
export class FailureNews {
  #known = new Set<string>();

  newAmong(failures: readonly string[]): string[] {
    const news = failures.filter((failure) => !this.#known.has(failure));
    this.#known = new Set(failures);
    return news;
  }
}
