/** Holds requests for the primary window until start-up has finished, and then opens it once for them all. */
export class PrimaryWindowGate {
  readonly #open: () => void;
  #ready = false;
  #queued = false;

  constructor(open: () => void) {
    this.#open = open;
  }

  request(): 'opened' | 'queued' {
    if (!this.#ready) {
      this.#queued = true;
      return 'queued';
    }
    this.#open();
    return 'opened';
  }

  /** Tells whether the window was opened. Only the first call counts. */
  markReady(openNow: boolean): boolean {
    if (this.#ready) return false;
    this.#ready = true;
    const opens = openNow || this.#queued;
    if (opens) this.#open();
    return opens;
  }
}
