import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import type { RenewedLease } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { LONGEST_LEASE_MS, throughOutage } from '../../agent/outages.ts';
import { NativeWorkflowError } from '../refusals.ts';
import { assertEntitled, type HandoffRun } from './handoff-run.ts';
import { timeOn } from './options.ts';

const RENEW_EVERY_MS = 60_000;

/** When a lease ends. Fails as lost unless the answer is of this handoff and the expected lease, and ends when a lease can. */
export function leaseEnd({ handoffId, options }: HandoffRun, answer: RenewedLease, leaseId = answer.lease_id): number {
  const until = Date.parse(answer.lease_until);
  const left = until - timeOn(options);
  if (answer.id !== handoffId || answer.lease_id !== leaseId || !(left > 0 && left <= LONGEST_LEASE_MS))
    throw new NativeWorkflowError('lease_lost');
  return until;
}

/** Unless its time ran out, with what ended its renewal. */
type OnLost = (failure?: unknown) => void;

/** Keeps a handoff's lease alive until it is stopped, and says when that fails. */
export class Lease {
  readonly id: string;
  readonly #run: HandoffRun;
  readonly #onLost: OnLost;
  readonly #stop = new AbortController();
  readonly #renewing: Promise<void>;
  #until: number;
  #expiry: NodeJS.Timeout | undefined;

  constructor(run: HandoffRun, id: string, until: number, onLost: OnLost) {
    this.id = id;
    this.#run = run;
    this.#onLost = onLost;
    this.#until = until;
    this.#armExpiry();
    const signal = AbortSignal.any([run.signal, this.#stop.signal]);
    this.#renewing = this.#keepRenewing(signal).catch((failure) => {
      if (!signal.aborted) onLost(failure);
    });
  }

  /** Timers stand still while the computer sleeps; the clock does not. */
  assertHeld(): void {
    if (this.#until <= timeOn(this.#run.options)) throw new NativeWorkflowError('lease_lost');
  }

  /** Resolves when a renewal that was already sent has been noted. */
  async stop(): Promise<void> {
    this.#stop.abort();
    await this.#renewing;
    clearTimeout(this.#expiry);
  }

  async #keepRenewing(signal: AbortSignal): Promise<never> {
    const { options, record, activity, handoffId } = this.#run;
    for (;;) {
      await sleep(Math.min(RENEW_EVERY_MS, this.#left() / 3), undefined, { signal });
      // The same for every attempt, so that the service extends the lease once.
      const renewalKey = randomUUID();
      const attempt = async () => {
        await unlessAborted(
          withRequestMemo(() => assertEntitled(this.#run)),
          signal,
        );
        if (record.current.renewalKey !== renewalKey) await record.set({ renewalKey });
        return options.client.renew(handoffId, this.id, renewalKey);
      };
      this.#until = leaseEnd(this.#run, await throughOutage(attempt, { policy: options.waitRetry, signal }), this.id);
      this.#armExpiry();
      await record.set({ leaseUntil: this.#until, renewalKey: undefined });
      activity.report({ guardCheckedAt: activity.now(), leaseExpiresAt: new Date(this.#until).toISOString() });
    }
  }

  #armExpiry(): void {
    clearTimeout(this.#expiry);
    this.#expiry = setTimeout(this.#onLost, this.#left());
  }

  #left(): number {
    return Math.max(3, this.#until - timeOn(this.#run.options));
  }
}
