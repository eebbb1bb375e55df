import { setTimeout as sleep } from 'node:timers/promises';
import { told } from './requests.ts';

export type Decision = 'allow' | 'deny';

/** How a task stands. */
export interface Progress {
  /** What it has said since the last look. */
  news: string;
  question?: Question | undefined;
  /** Its last word. */
  end?: string | undefined;
}

export interface Question {
  id: string;
  text: string;
  answer(decision: Decision): Promise<unknown>;
}

/** A task or a stage, however it was sent. */
export interface Followed {
  look(): Promise<Progress>;
  stop(): Promise<unknown>;
}

/** Tells what the task that was started last is doing, while the person goes on typing. */
export class Follower {
  readonly #print: (text: string) => void;
  readonly #pauseMs: number;
  #followed: Followed | undefined;
  #question: Question | undefined;

  constructor(print: (text: string) => void, pauseMs: number) {
    this.#print = print;
    this.#pauseMs = pauseMs;
  }

  follow(followed: Followed): void {
    if (this.#followed) this.#print('The task before goes on, but is no longer followed.');
    this.forget();
    this.#followed = followed;
    this.#print('Started.');
    void this.#tell(followed);
  }

  forget(): void {
    this.#followed = undefined;
    this.#question = undefined;
  }

  async answer(decision: Decision): Promise<void> {
    const question = this.#question;
    if (!question) throw new Error('Nothing waits for an answer.');
    await question.answer(decision);
    if (this.#question === question) this.#question = undefined;
  }

  async stop(): Promise<void> {
    if (!this.#followed) throw new Error('Nothing runs.');
    await this.#followed.stop();
    this.#question = undefined;
  }

  /** Until the task has ended or asks something. */
  async wait(): Promise<void> {
    while (this.#followed && !this.#question) await sleep(this.#pauseMs);
  }

  async #tell(followed: Followed): Promise<void> {
    let [asked, trouble] = ['', ''];
    for (; this.#followed === followed; await sleep(this.#pauseMs, undefined, { ref: false })) {
      try {
        const { news, question, end } = await followed.look();
        if (this.#followed !== followed) return;
        trouble = '';
        if (news.trim()) this.#print(news.trim());
        if (question && question.id !== asked) {
          this.#print(`It asks: ${question.text}\nAnswer with "allow" or "deny".`);
          [asked, this.#question] = [question.id, question];
        }
        if (!question) this.#question = undefined;
        if (end) this.#print(end);
        if (end) this.forget();
      } catch (failure) {
        // It goes on looking: the computer may only be asleep.
        if (told(failure) !== trouble && this.#followed === followed) this.#print(told(failure));
        trouble = told(failure);
      }
    }
  }
}
