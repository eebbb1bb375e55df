import { ageOf } from '@tarrowind/shared/age.ts';

/** A check under way is joined only while it is this young: one that hangs must not hold up all who come after. */
const JOINABLE_MS = 10_000;

/** One check that many ask for: they join the one under way, and its answer may be kept for a while. */
export class SharedCheck<Answer> {
  readonly #keptForMs: number;
  #kept: { answer: Answer; at: number } | undefined;
  #pending: { answer: Promise<Answer>; since: number } | undefined;

  constructor(keptForMs: number) {
    this.#keptForMs = keptForMs;
  }

  /** The kept answer, while it is good. */
  get kept(): { answer: Answer; at: number } | undefined {
    return this.#kept && ageOf(this.#kept.at) < this.#keptForMs ? this.#kept : undefined;
  }

  /** `passedAt` says from when a passed check counts, if at all. One that a newer check has overtaken is not kept. */
  ask(check: () => Promise<Answer>, passedAt: (answer: Answer) => number | undefined): Promise<Answer> {
    if (this.#pending && ageOf(this.#pending.since) < JOINABLE_MS) return this.#pending.answer;
    const since = Date.now();
    const answer: Promise<Answer> = check()
      .then((passed) => {
        const at = passedAt(passed);
        if (this.#pending?.answer === answer) this.#kept = at === undefined ? undefined : { answer: passed, at };
        return passed;
      })
      .finally(() => {
        if (this.#pending?.answer === answer) this.#pending = undefined;
      });
    this.#pending = { answer, since };
    return answer;
  }
}
