const DELAYS_MS = { poll: 15 * 60_000, quiet: 2 * 60_000, retry: 5 * 60_000 };

type Reason = keyof typeof DELAYS_MS;

/** When automatic passes are due: none until it is started, or once it is stopped. */
export class Schedule {
  readonly #run: (reason: Reason) => Promise<unknown>;
  readonly #timers = new Map<Reason, NodeJS.Timeout>();
  #stopped = true;

  /** @param run never fails */
  constructor(run: (reason: Reason) => Promise<unknown>) {
    this.#run = run;
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  start(): void {
    this.#stopped = false;
    this.#arm('poll');
  }

  stop(): void {
    this.#stopped = true;
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
  }

  /** Each change puts the pass off again: an agent writes its files in bursts. */
  noteSourceEvent(): void {
    this.#arm('quiet');
  }

  scheduleRetry(): void {
    if (!this.#timers.has('retry')) this.#arm('retry');
  }

  #arm(reason: Reason): void {
    if (this.#stopped) return;
    clearTimeout(this.#timers.get(reason));
    this.#timers.set(reason, setTimeout(() => this.#fire(reason), DELAYS_MS[reason]).unref());
  }

  async #fire(reason: Reason): Promise<void> {
    this.#timers.delete(reason);
    await this.#run(reason);
    if (reason === 'poll') this.#arm('poll');
  }
}
