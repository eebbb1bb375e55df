/** A check under way is joined only while it is this young: one that hangs must not hold up all who come after. */
const JOINABLE_MS = 10_000;

/** One check that many ask for: they join the one under way, and its answer may be kept for a while. */
export class SharedCheck<Answer> {
  #kept: { answer: Answer; until: number } | undefined;
  #pending: { answer: Promise<Answer>; since: number } | undefined;

  /** The kept answer, while it is good. */
  get kept(): { answer: Answer; until: number } | undefined {
    return this.#kept && Date.now() < this.#kept.until ? this.#kept : undefined;
  }

  /** `keepUntil` says how long a passed check counts. One that a newer check has overtaken is not kept. */
  ask(check: () => Promise<Answer>, keepUntil: (answer: Answer) => number): Promise<Answer> {
    if (this.#pending && Date.now() - this.#pending.since < JOINABLE_MS) return this.#pending.answer;
    const since = Date.now();
    const answer: Promise<Answer> = check()
      .then((passed) => {
        if (this.#pending?.answer === answer) this.#kept = { answer: passed, until: keepUntil(passed) };
        return passed;
      })
      .finally(() => {
        if (this.#pending?.answer === answer) this.#pending = undefined;
      });
    this.#pending = { answer, since };
    return answer;
  }
}
