import { type AgentProviderError, providerFailure } from './provider-error.ts';

/** The three things that cancel one model call, as one signal: its caller, its total limit and silence. */
export class CallClock {
  readonly #controller = new AbortController();
  readonly signal = this.#controller.signal;
  readonly #caller: AbortSignal;
  readonly #total: NodeJS.Timeout | undefined;
  readonly #idle: NodeJS.Timeout;
  readonly #abort = () => this.#controller.abort();
  #isOverdue = false;

  constructor(
    caller: AbortSignal,
    { timeoutMs, idleTimeoutMs }: { timeoutMs?: number | undefined; idleTimeoutMs: number },
  ) {
    this.#caller = caller;
    if (caller.aborted) this.#abort();
    caller.addEventListener('abort', this.#abort);
    const becomeOverdue = () => {
      this.#isOverdue = true;
      this.#abort();
    };
    this.#total = timeoutMs === undefined ? undefined : setTimeout(becomeOverdue, timeoutMs);
    this.#idle = setTimeout(this.#abort, idleTimeoutMs);
  }

  /** Something arrived: the silence starts anew. */
  readonly heard = (): void => {
    this.#idle.refresh();
  };

  /** Why the call was cancelled, if it was. */
  failure(): AgentProviderError | undefined {
    if (!this.signal.aborted) return undefined;
    if (this.#caller.aborted) return providerFailure('cancelled');
    return providerFailure(this.#isOverdue ? 'overdue' : 'silent');
  }

  stop(): void {
    clearTimeout(this.#total);
    clearTimeout(this.#idle);
    this.#caller.removeEventListener('abort', this.#abort);
  }
}
