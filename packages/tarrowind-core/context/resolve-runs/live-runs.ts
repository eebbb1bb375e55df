import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { textOf } from './requests/fields.ts';
import { type ResolveRun, RUN_LIFETIME_MS } from './run.ts';

const MAX_WAIT_MS = 10_000;

/** The runs in memory, and the callers who wait for them. */
export class LiveResolveRuns {
  readonly #runs = new Map<string, ResolveRun>();
  readonly #openings = new KeyedQueue();
  #expiryTimer: NodeJS.Timeout | undefined;
  #stopped = false;

  get stopped(): boolean {
    return this.#stopped;
  }

  get(resolveId: string): ResolveRun | undefined {
    return this.#runs.get(resolveId);
  }

  all(): ResolveRun[] {
    return [...this.#runs.values()];
  }

  /** The run that a request names, if the request also knows its turn, host and session. */
  authorizedRun(body: unknown): ResolveRun | undefined {
    const ref = fieldsOf(body);
    const run = this.#runs.get(textOf(ref.resolve_id));
    if (!run) return undefined;
    const { turn_id, host, session_id } = run.identity;
    return turn_id === ref.turn_id && host === ref.host && session_id === ref.session_id ? run : undefined;
  }

  /** Whoever may add a run looks for it and adds it in here, so that no id ever has two runs. */
  exclusively<Result>(resolveId: string, work: () => Promise<Result>): Promise<Result> {
    return this.#openings.run(resolveId, work);
  }

  add(run: ResolveRun): void {
    this.#runs.set(run.identity.resolve_id, run);
    this.#expireLater();
  }

  /** Resolves when the condition holds, the time is over or the app stops, and after ten seconds at the latest. */
  async waitFor(run: ResolveRun, condition: () => boolean, waitMs: number): Promise<void> {
    const isOver = () => this.#stopped || condition();
    if (waitMs <= 0 || isOver()) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer = setTimeout(resolve, Math.min(waitMs, MAX_WAIT_MS)).unref();
    const waiter = () => isOver() && resolve();
    run.waiters.add(waiter);
    await promise;
    run.waiters.delete(waiter);
    clearTimeout(timer);
  }

  notify(run: ResolveRun): void {
    for (const waiter of run.waiters) waiter();
  }

  dropExpiredMemory(): void {
    const now = Date.now();
    for (const run of this.#runs.values()) {
      if (run.expires_at > now) continue;
      this.#cancel(run, 'Resolve run expired');
      this.#runs.delete(run.identity.resolve_id);
    }
  }

  stop(): void {
    this.#stopped = true;
    clearTimeout(this.#expiryTimer);
    for (const run of this.#runs.values()) this.#cancel(run, 'Tarrowind stopped');
  }

  /** Else the day's last prompts would hold their payloads in memory until the next one. */
  #expireLater(): void {
    if (this.#runs.size === 0) return;
    this.#expiryTimer ??= setTimeout(() => {
      this.#expiryTimer = undefined;
      this.dropExpiredMemory();
      this.#expireLater();
    }, RUN_LIFETIME_MS).unref();
  }

  #cancel(run: ResolveRun, reason: string): void {
    run.cancellation.abort(new Error(reason));
    this.notify(run);
  }
}
