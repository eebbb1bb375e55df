/*
 * Keeps a usage report on disk from the moment it is known until the service has accepted it.
 * usageReceipt stores the receipt and notes it as owed; reportUsageReceipt later sends it, marks
 * it confirmed and drops the debt. The owed list calls back into the same path with force, so its
 * retries skip the waiting time. Storing must come before reporting, because a report whose
 * receipt is not found is dropped as settled.
 */
import { ageOf } from '@tarrowind/shared/age.ts';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { endpointFingerprint } from '../../connections/approval.ts';
import type { EndpointEntry } from '../../connections/registry.ts';
import { creditEndpointId } from '../../credit/texts.ts';
import { sameRecord } from '../../records/digests.ts';
import type { Ground } from '../access/ground.ts';
import { assertReportable, type LiveAuthority } from '../access/live-authority.ts';
import type { NativeRun } from '../run/run.ts';
import { OwedUsage } from './owed-usage.ts';
import type { RunRecords } from './run-records.ts';
import type { TaskSummaries } from './task-summaries.ts';
import { cliReceiptKey, type UsageReceiptRecord } from './usage-receipt.ts';

const RETRY_WINDOW_MS = 30_000;

export interface EndpointLookup {
  /** Fails unless the endpoint is approved. */
  endpoint(identity: FolderIdentity, endpointId: string): Promise<EndpointEntry>;
}

/**
 * Tells the service what each call or CLI task used, once: the report is stored first, and sent until it is confirmed,
 * whether or not anybody looks at the task.
 */
export class UsageReceipts {
  readonly #ground: Ground;
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;
  readonly #summaries: TaskSummaries;
  readonly #endpoints: EndpointLookup;
  readonly #owed: OwedUsage;
  /**
   * When each key was last tried without success. Held in memory only, so a restart forgets the
   * waiting times.
   */
  readonly #attemptedAt = new Map<string, number>();

  constructor(
    ground: Ground,
    records: RunRecords,
    authority: LiveAuthority,
    summaries: TaskSummaries,
    endpoints: EndpointLookup,
  ) {
    this.#ground = ground;
    this.#records = records;
    this.#authority = authority;
    this.#summaries = summaries;
    this.#endpoints = endpoints;
    this.#owed = new OwedUsage(ground, async ({ key, runId, cwd }) => {
      const run = await withRequestMemo(() => records.authorizedRun(runId, cwd));
      await this.reportUsageReceipt(run, key, true);
    });
  }

  /** The same receipt again changes nothing; another one under that key is refused. Needs no service. */
  async usageReceipt(run: NativeRun, key: string, receipt: UsageReceiptRecord): Promise<void> {
    assertReportable(run);
    const stored = await run.store.read<UsageReceiptRecord>(key);
    if (stored) {
      if (stored.sessionId !== receipt.sessionId || !sameRecord(stored.body, receipt.body))
        throw new Error('Usage receipt changed');
      return;
    }
    await this.#records.listArtifacts(run, key);
    // Checked again, since listing the artifact may have saved the run and taken time.
    assertReportable(run);
    await run.store.write(key, receipt);
    // Noted only once the receipt is stored: a retry that found no receipt would forget the debt.
    await this.#owed.note(key, run);
  }

  /** Unless forced, a report that failed is not tried again for 30 seconds. */
  async reportUsageReceipt(run: NativeRun, key: string, force = false): Promise<void> {
    // Who quits does not wait for the service; the next start reports it.
    if (this.#ground.queue.stopped) return;
    // Reports under one key take turns, so a second caller reads the confirmed receipt and does
    // not send it again.
    await run.store.exclusive(`usage-report:${key}`, async () => {
      const receipt = await run.store.read<UsageReceiptRecord>(key);
      const { cliUsage } = run.snapshot;
      // The receipt is confirmed before the run is saved, so a process that ended between the two
      // leaves a run that still shows "unconfirmed". Such a run is only corrected, not reported
      // again.
      const isShownUnconfirmed = key === cliReceiptKey(run.snapshot.id) && cliUsage?.reporting === 'unconfirmed';
      // This leaves the exclusive section only; the debt is still forgotten below.
      if (!receipt || !isUuid(receipt.sessionId) || (receipt.confirmed && !isShownUnconfirmed)) return;

      const identity = await this.#authority.usageIdentity(run);
      if (receipt.endpointId && receipt.endpointId !== creditEndpointId) {
        const { endpoint } = await this.#endpoints.endpoint(identity, receipt.endpointId);
        // The endpoint must still have the fingerprint it had at the time of the call, or the
        // report is not sent.
        if (endpointFingerprint(endpoint) !== receipt.destination)
          throw new Error('Endpoint approval changed before usage reporting');
      }
      if (!receipt.confirmed) await this.#send(run, key, receipt, force);
      if (!isShownUnconfirmed) return;
      cliUsage.reporting = 'confirmed';
      await this.#records.save(run);
    });
    // Any failure above throws past this line, so the debt remains for a later try.
    await this.#owed.forget(key);
  }

  async reportCliUsage(run: NativeRun): Promise<void> {
    if (run.cli?.dispatched && run.snapshot.cliUsage?.reporting === 'unconfirmed') {
      await this.reportUsageReceipt(run, cliReceiptKey(run.snapshot.id));
    }
  }

  async #send(run: NativeRun, key: string, receipt: UsageReceiptRecord, force: boolean): Promise<void> {
    // Expired entries go first, so any key still in the map is within its window. After a failure
    // at 0 s, an unforced try at 10 s is refused and one at 30 s is sent.
    for (const [other, at] of this.#attemptedAt) if (ageOf(at) >= RETRY_WINDOW_MS) this.#attemptedAt.delete(other);
    if (!force && this.#attemptedAt.has(key)) throw new Error('Usage reporting is awaiting its retry window');
    // Set before the request and removed only on success, so a failure at any step between starts
    // the wait.
    this.#attemptedAt.set(key, Date.now());

    const identity = await this.#authority.usageIdentity(run);
    await identity.request(`/agent/native/sessions/${receipt.sessionId}/usage`, receipt.body);
    // Authority may have changed while the request was under way; if this throws, the receipt
    // stays unconfirmed.
    await this.#authority.usageIdentity(run);
    await run.store.write(key, { ...receipt, confirmed: true });
    this.#attemptedAt.delete(key);
    this.#summaries.forget(run.store, run.snapshot.id);
  }
}
