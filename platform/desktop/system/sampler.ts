const PERIOD_MS = 30_000;
/** How many samples are taken after the last read before sampling stops. */
const UNREAD_SAMPLES = 4;

/** Keeps a slow reading fresh for as long as somebody asks for it, and costs nothing while nobody does. */
export class Sampler<Value> {
  readonly #measure: () => Promise<Value>;
  #value: Value | undefined;
  #timer: NodeJS.Timeout | undefined;
  #unread = 0;

  /** `measure` must not fail. */
  constructor(measure: () => Promise<Value>) {
    this.#measure = measure;
  }

  /** The latest sample; undefined while the first one after a pause is being taken. */
  read(): Value | undefined {
    this.#unread = 0;
    if (!this.#timer) {
      this.#value = undefined;
      this.#timer = setInterval(() => this.#sample(), PERIOD_MS).unref();
      void this.#sample();
    }
    return this.#value;
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  async #sample(): Promise<void> {
    if (this.#unread++ > UNREAD_SAMPLES) return this.stop();
    this.#value = await this.#measure();
  }
}
