/** Runs a saved CLI agent's task to its end state, and accounts for it. A CLI task is never replayed. */

import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import { SOON_MS } from '../../../outages.ts';
import { recordGuardNotice } from '../../../records/run-display.ts';
import type { CapturePolicy } from '../../access/capture-policy.ts';
import { cliReceiptKey } from '../../records/usage-receipt.ts';
import type { UsageReceipts } from '../../records/usage-receipts.ts';
import { isStopped, type NativeRun } from '../../run/run.ts';
import { settleHostStop } from '../../run/stop-causes.ts';
import { CliTask, type CliTaskServices } from './cli-task.ts';
import type { CliEnding } from './failures.ts';
import { isCliTask, planCliTask } from './plan.ts';
import { usageReport, usageView } from './service-reports.ts';

export interface CliRunServices extends CliTaskServices {
  policy: CapturePolicy;
  receipts: UsageReceipts;
}

export class CliRuns {
  readonly #services: CliRunServices;

  constructor(services: CliRunServices) {
    this.#services = services;
  }

  /** Fails only while nothing has been started. The caller then ends the run and releases its working tree. */
  async execute(run: NativeRun, identity: FolderIdentity): Promise<void> {
    const { authority, policy, context, records, receipts, log } = this.#services;
    if (!isCliTask(run)) throw new Failure(UNEXPLAINED, 'CLI runtime unavailable');
    policy.assertCliPolicy(identity);
    const plan = await planCliTask(context, run);

    const began = performance.now();
    const { ending, usage } = await new CliTask(this.#services, run, identity, plan).perform();
    const { snapshot, cli, attempt } = run;
    // However it ended, the service is owed what it used, unless that was the user's loss of access.
    if (isStopped(run) && !attempt.accessCause) run.usageStopRequested = true;
    const cliUsage = usageView(usage, plan.execution, performance.now() - began);
    snapshot.cliUsage = cliUsage;
    endAs(run, ending);

    const note = (what: string) => (failure: unknown) =>
      log.info(`${cli.provider} task ${snapshot.id}: ${what}: ${redactForLog(errorMessage(failure))}`);
    const saveAndReport = async () => {
      await records.save(run);
      if (!cli.dispatched) return;
      const key = cliReceiptKey(snapshot.id);
      const body = usageReport(snapshot.id, plan.frozen.context, snapshot.state, cliUsage);
      await receipts.usageReceipt(run, key, { sessionId: plan.sessionId, body });
      // A stage's result tells whether its usage is confirmed, so that is worth a few seconds.
      const patienceMs = attempt.isStage ? SOON_MS : 0;
      await authority.throughOutage(run, () => receipts.reportUsageReceipt(run, key, true), patienceMs);
    };
    await saveAndReport().catch(note('its usage is not confirmed'));
    await context.finishMemories(run).catch(note('its notes were not settled'));
    await records.save(run).catch(note('its end was not saved'));
  }
}

function endAs(run: NativeRun, ending: CliEnding): void {
  const { snapshot } = run;
  snapshot.state = ending.state;
  delete snapshot.error;
  delete snapshot.stopCause;
  if ('error' in ending) snapshot.error = ending.error;
  if (ending.state === 'limited') {
    snapshot.stopCause = { reason: 'guard_limit', limit: ending.limit };
    recordGuardNotice(snapshot, { kind: 'limit_reached', limit: ending.limit });
  }
  settleHostStop(run);
}
