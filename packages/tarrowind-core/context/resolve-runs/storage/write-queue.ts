import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import type { RunRecord } from '../run.ts';

/** What nobody waits for leaves the disk to the prompt in hand for so long. */
const NOT_URGENT_MS = 100;

/**
 * Orders the writes of one file for each run. A write takes the run as it is when its turn comes, so at most one
 * waits, and it serves all who asked since the last one began.
 */
export class WriteQueue<Outcome> {
  readonly #write: (run: RunRecord) => Promise<Outcome>;
  readonly #turns = new KeyedQueue();
  readonly #waiting = new Map<RunRecord, Promise<Outcome>>();
  readonly #unfinished = new Set<Promise<Outcome>>();
  readonly #notUrgent = new Map<RunRecord, NodeJS.Timeout>();

  /** `write` must not fail. */
  constructor(write: (run: RunRecord) => Promise<Outcome>) {
    this.#write = write;
  }

  queue(run: RunRecord): Promise<Outcome> {
    clearTimeout(this.#notUrgent.get(run));
    this.#notUrgent.delete(run);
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

  /** For a change that nobody waits for. It is written soon, or with the next one that is queued. */
  queueSoon(run: RunRecord): void {
    if (this.#waiting.has(run) || this.#notUrgent.has(run)) return;
    this.#notUrgent.set(
      run,
      setTimeout(() => void this.queue(run), NOT_URGENT_MS),
    );
  }

  async settled(): Promise<void> {
    for (const run of this.#notUrgent.keys()) void this.queue(run);
    await Promise.all(this.#unfinished);
  }
}
