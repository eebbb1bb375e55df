/**
 * Watches that a run keeps the right to work while its CLI works by itself. A refusal ends the run at once. An outage is
 * borne as long as a model's task bears it, and as long as this computer sees no change either.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { isOutage, throughOutage } from '../../../outages.ts';

const INTERVAL_MS = 1000;

export interface AuthorityChecks {
  /** Asks the service, or reuses an answer of the last seconds. */
  live(): Promise<unknown>;
  /** Fails when the sign-in or the folder's link has changed. Asks no server. */
  local(): Promise<void>;
}

export class AuthorityWatch {
  readonly #checks: AuthorityChecks;
  #isServiceAway = false;

  constructor(checks: AuthorityChecks) {
    this.#checks = checks;
  }

  /** Fails when the run has to end. During an outage, only this computer is asked. */
  async check(): Promise<void> {
    if (this.#isServiceAway) return this.#checks.local();
    await this.#ask().catch((failure) => {
      if (!isOutage(failure)) throw failure;
    });
  }

  /** Waits out an outage: for when the CLI has finished, since its result needs the service's own answer. */
  confirmed(signal: AbortSignal): Promise<void> {
    return throughOutage(() => this.#ask(), { signal });
  }

  /** Checks every second until the signal fires. Fails when the run has to end. */
  async keepChecking(until: AbortSignal): Promise<void> {
    try {
      for (;;) {
        await sleep(INTERVAL_MS, undefined, { signal: until, ref: false });
        await this.confirmed(until);
      }
    } catch (failure) {
      if (!until.aborted) throw failure;
    }
  }

  async #ask(): Promise<void> {
    try {
      await this.#checks.live();
      this.#isServiceAway = false;
    } catch (failure) {
      this.#isServiceAway = isOutage(failure);
      if (this.#isServiceAway) await this.#checks.local();
      throw failure;
    }
  }
}
