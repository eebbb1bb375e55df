/*
 * Decides which delegation tools a stage gets and ties them to its handoff, lease and signal. The
 * reviewed tools are made first; for a role that only reads memory they are handed on to
 * `grantedChildTools`, which works with them and the granted children's requests.
 */
import { LONGEST_LEASE_MS, SOON_MS } from '../../../agent/outages.ts';
import type { ModelTool } from '../../../agent/run-loop/tool.ts';
import { grantedChildTools } from '../../children/granted/tools.ts';
import { nativeChildTools } from '../../children/reviewed/tools.ts';
import type { StepExecutionContext } from '../../results/execution.ts';
import { agentOf, hasCapability, onlyReadsMemory } from '../../role-approval.ts';
import type { ActiveHandoff } from '../active-handoff.ts';

/** The tools of a role that may delegate. A granted or private child gets none. */
export function childTools(active: ActiveHandoff, stage: StepExecutionContext): ModelTool[] {
  const { approval, client, session, sameHostTargets } = active.host;
  if (stage.nativeGrantChild || stage.nativeChild?.privateResult) return [];
  // Both are needed: the capability without a reviewed policy gives no tools, nor does the policy
  // without the capability.
  if (!approval.reviewedChildPolicy || !hasCapability(approval, 'agent_delegation')) return [];

  const { handoffId, leaseId, signal } = stage;
  const agentId = agentOf(approval).id;
  const parent = {
    crypto: session.crypto,
    projectId: approval.projectId,
    parentRunId: stage.runId,
    parentHandoffId: handoffId,
    leaseId,
    signal,
    authorize: () => active.recheck(),
    // A model's run would end at a failed call. A coding CLI just calls again.
    patienceMs: approval.modelAgent ? LONGEST_LEASE_MS : SOON_MS,
  };
  const reviewed = nativeChildTools({
    ...parent,
    reviewer: approval.inputSender,
    request: (action) => client.nativeChildren(handoffId, action),
    sameHost: approval.reviewedSameHostChildPolicy && { agentId, approvalId: approval.id, targets: sameHostTargets },
  });
  if (!onlyReadsMemory(approval)) return reviewed;

  // Set after the early return above, so a role that does more than read memory is not recorded
  // here as a granted parent.
  active.grantedParent = { leaseId, signal };
  return grantedChildTools(reviewed, {
    ...parent,
    parentAgentId: agentId,
    parentApprovalId: approval.id,
    request: (action) => client.grantedNativeChildren(handoffId, action),
    onGuardNotice: (notice) => active.noteGuard(stage, notice),
    // `executeStage` names these ids in a note at the end of the stage's text.
    onExpiredUnconsumed: (id) => active.expiredChildren.add(id),
  });
}
