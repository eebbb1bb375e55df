/** Whether a handoff that once failed still needs the user. */
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { canonicalDigest } from '../../../agent/records/digests.ts';
import { bindingOfRole, canBeRestored } from '../../assignments/inbox.ts';
import { WorkflowAccountApi } from '../../executor/account-api.ts';
import { type ExpectedReceipt, verifyDeliveredReceipt } from '../../handoff/delivered-receipt.ts';
import { expiredPermissionWait } from '../../handoff/permission-waits.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import type { RoleGrant } from '../grants/grant.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';

/** True only when the service shows that its workflow run is over. What cannot be found out counts as false. */
export async function historicalFailureIsTerminal(
  parts: RoleParts,
  session: RoleSession,
  grant: RoleGrant,
  record: WorkflowActivity,
): Promise<boolean> {
  const isActive = () => parts.hosts.hostOf(grant)?.activeHandoffId === record.handoffId;
  return !isActive() && (await isOver(parts, session, grant, record).catch(() => false)) && !isActive();
}

async function isOver(
  { agent: { savedStages } }: RoleParts,
  session: RoleSession,
  { approval }: RoleGrant,
  { runId, handoffId, task, phase }: WorkflowActivity,
): Promise<boolean> {
  const { accountId, projectId, nodeId, cwd } = approval;
  const agentId = agentOf(approval).id;
  if (!runId || (task && task.agentId !== agentId)) return false;
  const api = new WorkflowAccountApi(session.identity, setupRefusal);
  const run = await api.workflowRun(runId);
  if (run.id !== runId || run.binding.project_id !== projectId) return false;
  const hasEnded = run.state.status === 'failed' || run.state.status === 'cancelled';
  // It was refused before anything ran here.
  if (!task) return hasEnded;

  const { crypto } = session;
  const hostEvidence = { approvalId: approval.id, approvalDigest: canonicalDigest(approval) };
  const ofRun = { workflowRunId: runId, handoffId };
  const expected = {
    accountId,
    projectId,
    nodeId,
    nodeEpoch: crypto.identity.epoch,
    ...ofRun,
    clientRequestId: task.runId,
    ...hostEvidence,
  };
  if (await verifyDeliveredReceipt(crypto.persistence, expected))
    return hasEnded || (run.state.status === 'completed' && (await wasDelivered(api, session, expected)));
  // A run that was cut off has noted no failure, and only that of a role that can be restored has a binding to look for.
  if (!hasEnded || phase === 'interrupted' || !canBeRestored(approval)) return hasEnded;

  const role = { crypto, projectId, hostEvidence };
  if (await savedStages.observeFailedWorkflowRun(cwd, task.runId, agentId, { ...bindingOfRole(role), ...ofRun }))
    return true;
  if (await savedStages.observeUnadmittedWorkflowRun(cwd, task.runId, agentId)) return true;
  return expiredPermissionWait(
    { ...role, acquireOwnership: () => savedStages.acquireWorkflowOwnership(cwd, handoffId) },
    { handoffId, runId, clientRequestId: task.runId },
    async () => true,
  );
}

/** The service holds the very receipt that this computer made. */
async function wasDelivered(
  api: WorkflowAccountApi,
  session: RoleSession,
  expected: ExpectedReceipt,
): Promise<boolean> {
  const { workflowRunId, projectId, handoffId, nodeId } = expected;
  const listing = await api.nativeAssignments(workflowRunId);
  if (listing.run_id !== workflowRunId || listing.project_id !== projectId || listing.status !== 'completed')
    return false;
  const own = listing.assignments.find((listed) => listed.handoff_id === handoffId && listed.node_id === nodeId);
  if (own?.status !== 'completed' || own.execution_status !== 'completed') return false;
  const deliveredReceipt = { protected_result: own.protected_result, host_evidence: own.host_evidence };
  return verifyDeliveredReceipt(session.crypto.persistence, { ...expected, deliveredReceipt });
}
