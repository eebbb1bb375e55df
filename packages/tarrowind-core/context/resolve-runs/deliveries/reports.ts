import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { isFinalRefusal } from '../../../engine/api/errors.ts';
import { toResolveError } from '../failures.ts';
import { callerOf, hasEnded, type ResolveRun } from '../run.ts';
import type { RunStorage } from '../storage/run-storage.ts';
import type { DeliveryReport } from './records.ts';

const FIRST_RETRY_MS = 1000;
const LONGEST_WAIT_MS = 60_000;

/** Tells the service what became of each phase: a run's reports one at a time, in order, until it takes or refuses them. */
export class DeliveryReports {
  readonly #log: Logger;
  readonly #storage: RunStorage;
  readonly #sending = new Map<ResolveRun, Promise<void>>();
  readonly #retryTimers = new Map<ResolveRun, NodeJS.Timeout>();
  #stopped = false;

  constructor(log: Logger, storage: RunStorage) {
    this.#log = log;
    this.#storage = storage;
  }

  /** Sends the run's pending reports as they fall due. */
  queueDeliveryFlush(run: ResolveRun): void {
    const [report] = run.pending_delivery_reports;
    if (this.#stopped || !report || this.#sending.has(run)) return;
    const dueInMs = report.next_attempt_at - Date.now();
    if (dueInMs > 0) this.#lookAgain(run, Math.min(dueInMs, LONGEST_WAIT_MS));
    else this.#sending.set(run, this.#flushDeliveryReports(run, report));
  }

  /** Waits for the reports that are on their way. The others stay in their run files. */
  async stop(): Promise<void> {
    this.#stopped = true;
    for (const timer of this.#retryTimers.values()) clearTimeout(timer);
    await Promise.all(this.#sending.values());
  }

  #lookAgain(run: ResolveRun, delayMs: number): void {
    if (this.#retryTimers.has(run)) return;
    const look = () => {
      this.#retryTimers.delete(run);
      this.queueDeliveryFlush(run);
    };
    this.#retryTimers.set(run, setTimeout(look, delayMs).unref());
  }

  async #flushDeliveryReports(run: ResolveRun, report: DeliveryReport): Promise<void> {
    if (await this.#settle(run, report)) run.pending_delivery_reports.shift();
    await this.#storage.queuePersist(run);
    this.#sending.delete(run);
    this.queueDeliveryFlush(run);
  }

  /** Tells whether the report is done with. If not, it knows when it is due again. */
  async #settle(run: ResolveRun, report: DeliveryReport): Promise<boolean> {
    const { resolve_id, turn_id, session_id } = run.identity;
    const { outcome, latency_ms, visible_document_ids, detail } = report;
    const body = { turn_id, session_id, outcome, latency_ms, visible_document_ids, detail };
    // Judged before sending: the run may end while the service's "too early" is on its way back.
    const mayBeEarly = report.id === 'phase:hot' && !hasEnded(run);
    try {
      await run.context.api.reportResolveV2Delivery(resolve_id, body, callerOf(run));
      return true;
    } catch (failure) {
      const { code } = toResolveError(failure);
      if (isFinalRefusal(failure) && failure.status >= 400 && !(failure.status === 409 && mayBeEarly)) {
        this.#log.debug(`resolve delivery telemetry rejected permanently: ${code}`);
        return true;
      }
      report.next_attempt_at = Date.now() + Math.min(FIRST_RETRY_MS * 2 ** report.attempts, LONGEST_WAIT_MS);
      report.attempts++;
      this.#log.debug(`resolve delivery telemetry queued for retry: ${code}`);
      return false;
    }
  }
}
