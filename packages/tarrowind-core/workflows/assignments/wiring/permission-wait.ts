/** Holds a parent's stage back until the user has granted it children that it can really start. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Grant } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { sortedKeyDigest } from '../../digests.ts';
import { timeOn } from '../../handoff/options.ts';
import { PERMISSION_WAIT_MS } from '../../handoff/permission-waits.ts';
import { NativeWorkflowError, unavailable, unlessCancelled } from '../../refusals.ts';
import type { StepExecutionContext } from '../../results/execution.ts';
import type { ActiveHandoff } from '../active-handoff.ts';
import { isThisRole } from './claim-binding.ts';

const LOOK_EVERY_MS = 1000;

/** Returns at once for a stage that asks for no permission. */
export async function waitForGrant(active: ActiveHandoff, stage: StepExecutionContext, until?: number): Promise<void> {
  if (stage.input.native_grant_setup === undefined) return;
  const { client, approval, session } = active.host;
  // A deadline that is passed in wins, so a restored stage keeps the one it is given instead of
  // getting another full wait.
  const deadline = until ?? timeOn(session) + PERMISSION_WAIT_MS;
  const check = async () => {
    await active.recheck();
    if (timeOn(session) >= deadline) throw new NativeWorkflowError('permission_wait_expired');
  };
  stage.reportPhase('waiting_permission');
  for (;;) {
    await check();
    await stage.assertCurrent();
    const { project_id, grants } = await active.retried(() =>
      client.grantedNativeChildren(stage.handoffId, { action: 'list', lease_id: stage.leaseId }),
    );
    // Listing the grants can take long when it is retried, so the role and the deadline are
    // checked again before the answer counts. A grant that arrives after the deadline is not used.
    await check();
    // An empty list passes, as `every` holds for no grants. A single grant for another handoff,
    // run, lease or role refuses the whole answer.
    unavailable.need(project_id === approval.projectId && grants.every((grant) => isFor(active, stage, grant)));
    if (grants.some(isUsable)) return stage.reportPhase('executing');
    // Waiting goes on only while there is no grant at all. If there are some but none is usable,
    // the stage is refused now rather than at the deadline.
    unavailable.need(grants.length === 0);
    await unlessCancelled(sleep(LOOK_EVERY_MS), stage.signal);
  }
}

function isFor(
  active: ActiveHandoff,
  { handoffId, runId, leaseId }: StepExecutionContext,
  { parent_handoff_id, review: { parent } }: Grant,
): boolean {
  return (
    parent_handoff_id === handoffId &&
    parent.workflow_run_id === runId &&
    parent.lease_id === leaseId &&
    isThisRole(active, parent.peer)
  );
}

function isUsable({ revoked_at, expires_at, available_policy_ids, review }: Grant): boolean {
  const isAhead = (time: string) => Date.parse(time) > serviceNow();
  // One target that can start is enough. Its policy must be available by both marks, match its
  // digest when that is worked out again, and not have ended.
  const hasTarget = review.targets.some(
    ({ available, policy, policy_digest }) =>
      available &&
      available_policy_ids.includes(policy.id) &&
      policy_digest === sortedKeyDigest(policy) &&
      isAhead(policy.expires_at),
  );
  // The grant and the policy each have their own end: a grant good for another hour is still
  // unusable if its only target's policy ended a minute ago.
  return !revoked_at && isAhead(expires_at) && hasTarget;
}
