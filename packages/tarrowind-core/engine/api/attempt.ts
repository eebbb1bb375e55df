import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { type ServiceRequest, type ServiceResponse, serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { networkFailureError } from './errors.ts';
import { noteReply, noteRequest } from './known-outage.ts';

/** One try at a request. Its time-out and the caller's cancellation hold, also for the reply's body, until `end`. */
export class Attempt {
  readonly #url: string;
  readonly #timeoutMs: number;
  readonly #caller: AbortSignal | undefined;
  readonly #stop = new AbortController();
  readonly #cancel = () => this.#stop.abort(this.#caller?.reason);
  readonly #timer: NodeJS.Timeout;

  constructor(url: string, timeoutMs: number, caller: AbortSignal | undefined) {
    this.#url = url;
    this.#timeoutMs = Math.min(Math.max(1, timeoutMs), LONGEST_TIMER_MS);
    this.#caller = caller;
    this.#timer = setTimeout(
      () => this.#stop.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError')),
      this.#timeoutMs,
    ).unref();
    if (caller?.aborted) this.#cancel();
    else caller?.addEventListener('abort', this.#cancel);
  }

  async send(init: ServiceRequest): Promise<ServiceResponse> {
    noteRequest();
    const response = await serviceFetch(this.#url, { ...init, signal: this.#stop.signal });
    noteReply(response.status);
    return response;
  }

  /** The error to raise when this try brought no whole reply. */
  noReply(failure: unknown): Error {
    // A caller may cancel with any reason, and only the name tells a cancellation from a dead network.
    const cause = this.#caller?.aborted
      ? Object.assign(new Error('The request was cancelled', { cause: failure }), { name: 'AbortError' })
      : failure;
    return networkFailureError(this.#url, cause, this.#timeoutMs);
  }

  end(): void {
    clearTimeout(this.#timer);
    this.#caller?.removeEventListener('abort', this.#cancel);
  }
}

/** The wait between two tries. It is over early when the caller cancels. */
export function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  if (signal?.aborted) return Promise.resolve();
  return new Promise((resolve) => {
    const wake = () => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', wake);
      resolve();
    };
    const timer = setTimeout(wake, ms);
    signal?.addEventListener('abort', wake);
  });
}
