import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { isFinalRefusal } from '../../../engine/api/errors.ts';
import { toResolveError } from '../failures.ts';
import { callerOf, hasEnded, type ResolveRun } from '../run.ts';
import type { RunStorage } from '../storage/run-storage.ts';
import type { DeliveryReport } from './records.ts';

const FIRST_RETRY_MS = 1000;
const LONGEST_WAIT_MS = 60_000;

/**
 * Tells the service what became of each phase: a run's reports one at a time, in order, until it takes or refuses them.
 * Runs whose report failed take turns: a day without the service leaves hundreds, and one is enough to find it back.
 */
export class DeliveryReports {
  readonly #log: Logger;
  readonly #storage: RunStorage;
  readonly #sending = new Map<ResolveRun, Promise<void>>();
  readonly #waiting = new Set<ResolveRun>();
  #retryTimer: NodeJS.Timeout | undefined;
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
    if (dueInMs > 0) {
      this.#waiting.add(run);
      this.#retryTimer ??= setTimeout(() => this.#retryNext(), Math.min(dueInMs, LONGEST_WAIT_MS)).unref();
    } else {
      this.#waiting.delete(run);
      this.#sending.set(run, this.#flushDeliveryReports(run, report));
    }
  }

  /** Waits for the reports that are on their way. The others stay in their run files. */
  async stop(): Promise<void> {
    this.#stopped = true;
    clearTimeout(this.#retryTimer);
    await Promise.all(this.#sending.values());
  }

  /** The one that failed least often, so that a report which always fails holds up no other run's. */
  #retryNext(): void {
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
    const attempts = (run: ResolveRun) => run.pending_delivery_reports[0]?.attempts ?? 0;
    const [next] = [...this.#waiting].sort((a, b) => attempts(a) - attempts(b));
    if (next) this.queueDeliveryFlush(next);
  }

  async #flushDeliveryReports(run: ResolveRun, report: DeliveryReport): Promise<void> {
    if (await this.#settle(run, report)) run.pending_delivery_reports.shift();
    await this.#storage.queuePersist(run);
    this.#sending.delete(run);
    if (run.pending_delivery_reports.length > 0) this.queueDeliveryFlush(run);
    else this.#retryNext();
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
