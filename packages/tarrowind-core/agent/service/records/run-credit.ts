/** The credit records of a run: kept while it runs, and brought up to date when it is looked at afterwards. */
import { creditStopMessage } from '../../credit/notices.ts';
import { defaultCreditInspectDelays, reconcileCreditRecords } from '../../credit/reconcile.ts';
import type { CreditTaskHost } from '../../credit/records.ts';
import { assertCaptureWritable } from '../access/capture-policy.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import { type FrozenContext, frozenContextKey } from '../context/frozen-context.ts';
import { artifactsNamed, type NativeRun } from '../run/run.ts';
import type { RunRecords } from './run-records.ts';

/**
 * Connects a run with the credit code. The host it builds reads and saves the run's records, and
 * reconciling goes through that same host once the run has stopped executing.
 */
export class RunCredit {
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;
  readonly #enabled: boolean;
  readonly #creditChecked = new Map<string, number>();

  constructor(records: RunRecords, authority: LiveAuthority, enabled: boolean) {
    this.#records = records;
    this.#authority = authority;
    this.#enabled = enabled;
  }

  creditHost(run: NativeRun): CreditTaskHost {
    return {
      taskId: run.snapshot.id,
      // Read at each call, so records added after the host was built are seen.
      artifacts: () => run.artifacts,
      firstModelRunId: run.childIds[0] ?? run.snapshot.id,
      localOnly: run.request.localOnly === true,
      store: run.store,
      save: () => this.#records.save(run),
      assertWritable: () => assertCaptureWritable(run),
      setSummary(view, records) {
        const { snapshot, creditStop } = run;
        snapshot.creditFunding = view;
        // The text is rewritten only after execution, and only while the error is still the credit
        // stop's own; another error stays as it is.
        if (!creditStop || run.attempt.execution || snapshot.error !== creditStop.text) return;
        // Both copies change together, because the next update compares them. If only the error
        // changed, a later charge could no longer replace it.
        creditStop.text = creditStopMessage(creditStop, records);
        snapshot.error = creditStop.text;
      },
      notice: () => run.snapshot.creditFunding?.notice,
      gateway: async () => (await this.#authority.usageIdentity(run)).creditGateway,
      inspectDelaysMs: defaultCreditInspectDelays,
    };
  }

  async reconcileCredit(run: NativeRun): Promise<void> {
    // A run that is executing is left alone, and one without credit records costs no read of its
    // frozen context.
    if (!this.#enabled || run.attempt.execution || artifactsNamed(run, 'credit:').length === 0) return;
    const frozen = await run.store.read<FrozenContext>(frozenContextKey(run.snapshot.id));
    if (frozen?.sessionId) await reconcileCreditRecords(this.creditHost(run), frozen.sessionId, this.#creditChecked);
  }
}
