/**
 * Watches that a run keeps the right to work while its CLI works by itself. A refusal ends the run at once. A service
 * that cannot be reached has refused nothing, as when a laptop wakes: the run goes on for a while.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { isOutageStatus } from '../../../../engine/api/errors.ts';
import { isRetryableError } from '../../../retry.ts';

const INTERVAL_MS = 1000;
const OUTAGE_GRACE_MS = 120_000;
/** An agent that has finished does nothing more unwatched, and its work is worth the wait. */
const FINISHED_GRACE_MS = 600_000;

export interface AuthorityChecks {
  /** Asks the service, or reuses an answer of the last seconds. */
  live(): Promise<unknown>;
  /** Fails when the sign-in or the folder's link has changed. Asks no server. */
  local(): Promise<void>;
}

export class AuthorityWatch {
  readonly #checks: AuthorityChecks;
  /** On the clock that stands still while the computer sleeps. */
  #outageBegan: number | undefined;
  #graceMs = OUTAGE_GRACE_MS;

  constructor(checks: AuthorityChecks) {
    this.#checks = checks;
  }

  /** False during an outage that may still be borne. Fails when the run has to end. */
  async check(): Promise<boolean> {
    try {
      await this.#checks.live();
      this.#outageBegan = undefined;
      return true;
    } catch (failure) {
      if (!isOutage(failure)) throw failure;
      this.#outageBegan ??= performance.now();
      if (performance.now() - this.#outageBegan > this.#graceMs) throw failure;
      await this.#checks.local();
      return false;
    }
  }

  /** For when the CLI has finished: waits out an outage, since its result needs the service's own answer. */
  async confirmed(signal: AbortSignal): Promise<void> {
    this.#graceMs = FINISHED_GRACE_MS;
    while (!(await this.check())) await sleep(INTERVAL_MS, undefined, { signal });
  }

  /** Checks every second until the signal fires. Fails when the run has to end. */
  async keepChecking(until: AbortSignal): Promise<void> {
    try {
      for (;;) {
        await sleep(INTERVAL_MS, undefined, { signal: until, ref: false });
        await this.check();
      }
    } catch (failure) {
      if (!until.aborted) throw failure;
    }
  }
}

/** Wider than what is worth a retry: whatever code stands beside a 5xx, a service in trouble has refused nothing. */
function isOutage(failure: unknown): boolean {
  const { status } = failureFacts(failure);
  return typeof status === 'number' ? isOutageStatus(status) : isRetryableError(failure);
}
