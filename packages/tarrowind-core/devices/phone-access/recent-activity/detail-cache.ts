import { ageOf } from '@tarrowind/shared/age.ts';
import type { DetailLevel } from './detail.ts';

const MAX_REFERENCES = 50;
const FRESH_MS = 15_000;
const SUMMARY_MS = 180_000;

interface Answered {
  fingerprint: string;
  summary: string | null;
  level: DetailLevel;
}

/** What was lately told of each conversation. It spares a second answer, and a second summary, which costs money. */
export class TaskDetailCache {
  readonly #now: () => number;
  readonly #answers = new Map<string, Answered & { at: number }>();

  constructor(now: () => number) {
    this.#now = now;
  }

  fresh(reference: string, level: DetailLevel): boolean {
    return this.#within(FRESH_MS, reference)?.level === level;
  }

  reusableSummary(reference: string, fingerprint: string): string | null {
    const answered = this.#within(SUMMARY_MS, reference);
    return answered?.fingerprint === fingerprint ? answered.summary : null;
  }

  record(reference: string, answered: Answered): void {
    this.#answers.delete(reference);
    this.#answers.set(reference, { ...answered, at: this.#now() });
    const [oldest = ''] = this.#answers.keys();
    if (this.#answers.size > MAX_REFERENCES) this.#answers.delete(oldest);
  }

  forget(): void {
    this.#answers.clear();
  }

  #within(ms: number, reference: string): Answered | undefined {
    const answered = this.#answers.get(reference);
    return answered && ageOf(answered.at, this.#now()) < ms ? answered : undefined;
  }
}
