/** A claimed handoff from its input to its receipt. */

import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import type { ClaimedHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import type { CheckStatus } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { assertNotCancelled, NativeWorkflowError, unavailable, unlessCancelled } from '../refusals.ts';
import { newestEvidence } from '../results/evidence.ts';
import type { StepExecutionContext } from '../results/execution.ts';
import { sanitizeRunProgress } from '../results/run-progress.ts';
import { asksForPermission } from '../stage/assignment-text.ts';
import { runRequiredChecks } from '../stage/required-checks.ts';
import { authorizeAndOpen, claimDigestOf } from './authorize.ts';
import { assertEntitled, type HandoffRun } from './handoff-run.ts';
import { type Lease, leaseEnd } from './lease.ts';
import { type HandoffAuthority, type Restoring, timeOn } from './options.ts';
import { listPermissionWait, newPermissionWait } from './permission-waits.ts';
import type { ConfirmedInput } from './record.ts';
import { checkCounts } from './report.ts';
import { sealResult } from './seal-result.ts';

/** Ends with the lease's renewals stopped and the receipt in the record. */
export async function workOnClaim(run: HandoffRun, claim: ClaimedHandoff, lease: Lease): Promise<void> {
  const { options, record, activity, signal } = run;
  // For the short pieces of work: each gets a request memo of its own, and an abort ends the
  // waiting with the code 'cancelled'. The execution below is awaited without such a memo.
  const step = <T>(work: () => Promise<T>) => unlessCancelled(withRequestMemo(work), signal);
  const { authority, confirmed } = await step(() => authorizeAndOpen(run, claim));
  const context = contextOf(run, claim, lease, authority, confirmed);
  // A stage whose execution had begun before a crash skips the wait. One that was interrupted in
  // the wait itself has permissionRecovering set, so context.recovering is false and it waits
  // again.
  if (options.restoring && asksForPermission(confirmed.input) && !context.recovering)
    await awaitPermission(run, options.restoring, context, confirmed);

  activity.report({
    phase: 'executing',
    task: { agentId: options.namedAgentId, runId: context.clientRequestId },
    guardCheckedAt: activity.now(),
  });
  // The call to execute is made before unlessCancelled can look at the signal. Without this line a
  // stage that was already cancelled would still start.
  assertNotCancelled(signal);
  const executed = await unlessCancelled(options.execute(context), signal);
  const execution = { ...executed, evidence: newestEvidence(executed.evidence) };
  const progress = sanitizeRunProgress(execution.value);

  const required = authority.persona.checks;
  // Grows as the checks report, and the same array is counted for each report: it starts empty,
  // and after the first of three checks it holds one status.
  const statuses: CheckStatus[] = [];
  activity.report({ phase: 'checking', checks: checkCounts(required.length, statuses), ...progress });
  const checked = await runRequiredChecks(required, execution, options.checks, signal, (status) => {
    statuses.push(status);
    activity.report({ checks: checkCounts(required.length, statuses) });
  });

  // The order matters from here. The lease is still renewed while the result is sealed. Stopping
  // the renewals is awaited, and an abort or the lease's loss can fall into that time, so both are
  // looked at again before the receipt is recorded.
  const output = await step(() => sealResult(run, claim, authority, { execution, ...checked }));
  await lease.stop();
  assertNotCancelled(signal);
  lease.assertHeld();
  // Nothing is posted here: the status 'completing' with the receipt beside it is what this
  // function leaves behind.
  await record.set({ status: 'completing', receipt: { output, citations: [] }, ...progress });
}

function contextOf(
  run: HandoffRun,
  claim: ClaimedHandoff,
  lease: Lease,
  { persona, nativeGrant }: HandoffAuthority,
  { claimDigest, input }: ConfirmedInput,
): StepExecutionContext {
  const { options, record, owner, handoffId, signal } = run;
  const { claimKey, clientRequestId, recovering, permissionRecovering } = record.current;
  // The local conditions come first, so a stage that is cancelled or has lost its lease fails
  // before the service is asked. The claim is then repeated under the same key and held against
  // the lease's id.
  const checkCurrency = async () => {
    assertNotCancelled(signal);
    await assertEntitled(run);
    if (nativeGrant) await options.revalidateGranted(nativeGrant);
    lease.assertHeld();
    const again = await options.client.claim(handoffId, claimKey);
    leaseEnd(run, again, lease.id);
    await owner?.assertOwned();
    // The digest must equal that of the confirmed input, and the record is read again instead of
    // taken from record.current. A claim that changed, or a record that is no longer 'running',
    // ends as 'unavailable'.
    unavailable.need(claimDigestOf(again) === claimDigest && (await record.read()).status === 'running');
  };
  // The step, persona and input are cloned because the claim and the authority are used again when
  // the result is sealed. An execution that changes its copies cannot alter those.
  return {
    handoffId,
    runId: claim.run_id,
    leaseId: lease.id,
    clientRequestId,
    claimDigest,
    featureId: claim.feature_id ?? undefined,
    ...structuredClone({
      nativeChild: claim.native_child,
      nativeGrantChild: nativeGrant?.claim,
      step: claim.step,
      persona,
      input,
    }),
    signal,
    recovering: recovering && !permissionRecovering,
    permissionWaitPassed: false,
    assertCurrent: () => unlessCancelled(withRequestMemo(checkCurrency), signal),
    // Work that a stop has left behind must not replace the report of how the handoff ended.
    reportPhase(phase) {
      assertNotCancelled(signal);
      run.activity.report({ phase });
    },
  };
}

/** A wait that was parked goes on to its first deadline. */
async function awaitPermission(
  { options, record, handoffId, signal }: HandoffRun,
  restoring: Restoring,
  context: StepExecutionContext,
  confirmed: ConfirmedInput,
): Promise<void> {
  // Checked before the wait and again after it, since the role, the lease or the claim can change
  // while a person decides.
  await context.assertCurrent();
  const permissionWait =
    record.current.permissionWait ?? newPermissionWait(options, context.runId, context.leaseId, confirmed);
  // Listed before it is recorded: a stop between the two leaves a listed handoff without a wait,
  // not a recorded wait that no list names.
  await listPermissionWait(options, handoffId);
  await record.set({ permissionWait });
  context.reportPhase('waiting_permission');
  await unlessCancelled(restoring.waitForPermission(context, permissionWait.deadline), signal);
  await context.assertCurrent();
  // The time is read after the currency check, which can itself take a while. A deadline that is
  // exactly now has already passed.
  if (permissionWait.deadline <= timeOn(options)) throw new NativeWorkflowError('permission_wait_expired');
  // The record says 'started' before the context does. The flag is set on the very object that
  // execute receives afterwards.
  await record.set({ permissionWait: { ...permissionWait, status: 'started' } });
  context.permissionWaitPassed = true;
}
