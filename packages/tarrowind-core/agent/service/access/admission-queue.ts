import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';

/** Whatever reads and then changes the set of runs, slots or saved agents takes its turn here. Not re-entrant. */
export class AdmissionQueue {
  readonly #queue = new SerialQueue();
  #stopped = false;

  get stopped(): boolean {
    return this.#stopped;
  }

  admitted<T>(operation: () => Promise<T>): Promise<T> {
    return this.#queue.run(() => {
      this.assertRunning();
      return operation();
    });
  }

  assertRunning(): void {
    if (this.#stopped) throw new Error('Native agent service stopped');
  }

  /** Refuses all that comes or waits, and resolves when the operation under way has ended. */
  stop(): Promise<void> {
    this.#stopped = true;
    return this.#queue.settled();
  }
}
