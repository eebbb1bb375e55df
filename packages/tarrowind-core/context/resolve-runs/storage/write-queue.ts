import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { RunRecord } from '../run.ts';

/**
 * Orders the writes of one file for each run. A write takes the run as it is when its turn comes, so at most one
 * waits, and it serves all who asked since the last one began.
 */
export class WriteQueue<Outcome> {
  readonly #write: (run: RunRecord) => Promise<Outcome>;
  readonly #turns = new KeyedQueue();
  readonly #waiting = new Map<RunRecord, Promise<Outcome>>();
  readonly #unfinished = new Set<Promise<Outcome>>();

  /** `write` must not fail. */
  constructor(write: (run: RunRecord) => Promise<Outcome>) {
    this.#write = write;
  }

  queue(run: RunRecord): Promise<Outcome> {
    const waiting = this.#waiting.get(run);
    if (waiting) return waiting;
    const write = this.#turns.run(run.identity.resolve_id, () => {
      this.#waiting.delete(run);
      return this.#write(run);
    });
    this.#waiting.set(run, write);
    this.#unfinished.add(write);
    void write.then(() => this.#unfinished.delete(write));
    return write;
  }

  async settled(): Promise<void> {
    await Promise.all(this.#unfinished);
  }
}
