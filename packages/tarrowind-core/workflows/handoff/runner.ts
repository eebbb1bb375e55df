import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { assertNotCancelled, NativeWorkflowError, unlessCancelled } from '../refusals.ts';
import { checkClaim } from './authorize.ts';
import { deliver } from './deliver.ts';
import { enterHandoff } from './enter.ts';
import { recordFailure } from './failure.ts';
import type { HandoffOutcome, HandoffRun } from './handoff-run.ts';
import { Lease, leaseEnd } from './lease.ts';
import type { HandoffRunnerOptions } from './options.ts';
import { EnteredRecord, type HandoffRecord } from './record.ts';
import { ActivityReports } from './report.ts';
import { workOnClaim } from './work.ts';

/** Carries one handoff from the inbox to a delivered receipt. Whatever ends it early, its stage never runs a second time. */
export class HandoffRunner {
  readonly #options: HandoffRunnerOptions;
  #permissionCancelled = false;

  constructor(options: HandoffRunnerOptions) {
    this.#options = options;
  }

  /** Before a stop that is no quit: a wait for permission is then not parked for the next start. */
  cancelPermissionWait(): void {
    this.#permissionCancelled = true;
  }

  async run(handoffId: string, stop: AbortSignal): Promise<HandoffOutcome> {
    const options = this.#options;
    const owner = await options.restoring?.acquireOwnership();
    try {
      assertNotCancelled(stop);
      const activity = new ActivityReports(options, handoffId);
      const record = await enterHandoff(options, handoffId, owner);
      if (!(record instanceof EnteredRecord)) return outcomeOf(record, activity, options.namedAgentId);
      const run = { options, handoffId, record, activity, owner, signal: stop };
      const hasWorked = record.current.receipt !== undefined || (await this.#withCapacity(run));
      return hasWorked ? await deliver(run) : { handoffId, status: 'waiting_capacity' };
    } finally {
      await owner?.release();
    }
  }

  /** False when there is none. Delivery needs none: it may take as long as an outage. */
  async #withCapacity(run: HandoffRun): Promise<boolean> {
    const { options, record, activity } = run;
    const { recovering, permissionRecovering, clientRequestId } = record.current;
    const leaveAsFound = () =>
      record.set({ status: permissionRecovering ? 'permission_suspended' : recovering ? 'running' : 'claim_pending' });
    const release = await options.acquireCapacity(clientRequestId).catch(async (failure) => {
      await leaveAsFound();
      throw failure;
    });
    if (!release) {
      await leaveAsFound();
      activity.report({ phase: 'waiting_capacity', notices: activity.noticesWith('capacity_wait') });
      return false;
    }
    try {
      await this.#underLease(run, await claimHandoff(run));
      return true;
    } finally {
      release();
    }
  }

  async #underLease(unleased: HandoffRun, claim: ClaimedHandoff): Promise<void> {
    const lost = new AbortController();
    const run = { ...unleased, signal: AbortSignal.any([unleased.signal, lost.signal]) };
    const { record, activity } = run;
    let lease: Lease | undefined;
    let lostBy: unknown;
    try {
      const leaseUntil = leaseEnd(run, claim, record.current.leaseId);
      checkClaim(run, claim);
      await record.set({ status: 'running', leaseId: claim.lease_id, leaseUntil });
      activity.report({
        phase: 'authorizing',
        runId: claim.run_id,
        leaseExpiresAt: new Date(leaseUntil).toISOString(),
      });
      lease = new Lease(run, claim.lease_id, leaseUntil, (failure) => {
        lostBy = failure;
        lost.abort();
      });
      await workOnClaim(run, claim, lease);
    } catch (failure) {
      await lease?.stop();
      throw await recordFailure(run, {
        failure: lost.signal.aborted ? lostBy : failure,
        leaseLost: lost.signal.aborted,
        isStoppedByUser: () => this.#permissionCancelled,
      });
    }
  }
}

/** A claim that fails may be sent again under the same key; but a stage that was under way cannot wait for that. */
async function claimHandoff({
  options,
  record,
  activity,
  owner,
  handoffId,
  signal,
}: HandoffRun): Promise<ClaimedHandoff> {
  const { recovering, claimKey } = record.current;
  const putBack = () => record.set({ status: recovering ? 'needs_attention' : 'claim_pending' });
  if (signal.aborted) await putBack();
  assertNotCancelled(signal);
  activity.report({ phase: 'claiming' });
  try {
    await owner?.assertOwned();
    return await unlessCancelled(options.client.claim(handoffId, claimKey), signal);
  } catch (failure) {
    await putBack();
    activity.report({ phase: 'needs_attention' });
    throw new NativeWorkflowError('unavailable', failure);
  }
}

/** Of a record that is not entered again. */
function outcomeOf(record: HandoffRecord, activity: ActivityReports, agentId: string): HandoffOutcome {
  const { handoffId, status, receipt, attentionReason, confirmedInput, clientRequestId } = record;
  if (status === 'completed' && receipt) {
    activity.reportReceipt(record, 'completed');
    return { handoffId, status, passed: receipt.output.passed };
  }
  // This replaces the handoff's last report, so it must still say what happened, and to which task.
  const wasCutOff = ['claiming', 'running', 'completing'].includes(status) || record.interrupted;
  activity.report({
    phase: wasCutOff ? 'interrupted' : 'needs_attention',
    attentionReason,
    ...(confirmedInput && { task: { agentId, runId: clientRequestId } }),
  });
  return { handoffId, status: 'needs_attention' };
}
