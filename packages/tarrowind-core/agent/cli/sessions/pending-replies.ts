import type { Message } from './lines.ts';

export const REQUEST_TIMEOUT_MS = 30_000;

interface Waiter extends PromiseWithResolvers<Message> {
  timer: NodeJS.Timeout | undefined;
}

/** The requests to an agent that still wait for their reply. */
export class PendingReplies {
  readonly #waiting = new Map<unknown, Waiter>();

  /** Without a limit it waits until it is answered or failed. It may fail before its caller is ready to hear of it. */
  expect(id: string | number, limit?: { ms: number; failure(): Error }): Promise<Message> {
    const waiter = {
      ...Promise.withResolvers<Message>(),
      timer: limit && setTimeout(() => this.fail(id, limit.failure()), limit.ms),
    };
    this.#waiting.set(id, waiter);
    waiter.promise.catch(() => {});
    return waiter.promise;
  }

  answer(id: unknown, reply: Message): void {
    this.#take(id)?.resolve(reply);
  }

  fail(id: unknown, failure: unknown): void {
    this.#take(id)?.reject(failure);
  }

  failAll(failure: Error): void {
    for (const id of this.#waiting.keys()) this.fail(id, failure);
  }

  #take(id: unknown): Waiter | undefined {
    const waiter = this.#waiting.get(id);
    this.#waiting.delete(id);
    clearTimeout(waiter?.timer);
    return waiter;
  }
}
