/** Whether a handoff that once failed still needs the user. */
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { canonicalDigest } from '../../../agent/records/digests.ts';
import { bindingOfRole, canBeRestored } from '../../assignments/inbox.ts';
import { WorkflowAccountApi } from '../../executor/account-api.ts';
import { verifyDeliveredReceipt } from '../../handoff/delivered-receipt.ts';
import { expiredPermissionWait } from '../../handoff/permission-waits.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import type { RoleGrant } from '../grants/grant.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';

/** True only when the service shows that the stage or its run is over. What cannot be found out counts as false. */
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
  const { status } = run.state;
  if (status === 'completed') return true;
  // Someone else may have completed the stage, and its run goes on.
  if (status !== 'failed' && status !== 'cancelled') return isCompleted(api, runId, handoffId);
  // Only a task that failed here is looked into, and only that of a role that can be restored has a binding to look for.
  if (!task || phase !== 'needs_attention' || !canBeRestored(approval)) return true;

  const { crypto } = session;
  const hostEvidence = { approvalId: approval.id, approvalDigest: canonicalDigest(approval) };
  const ofRun = { workflowRunId: runId, handoffId };
  const receipt = {
    accountId,
    projectId,
    nodeId,
    nodeEpoch: crypto.identity.epoch,
    ...ofRun,
    clientRequestId: task.runId,
    ...hostEvidence,
  };
  if (await verifyDeliveredReceipt(crypto.persistence, receipt)) return true;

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

async function isCompleted(api: WorkflowAccountApi, runId: string, handoffId: string): Promise<boolean> {
  const { run_id, assignments } = await api.nativeAssignments(runId);
  return (
    run_id === runId && assignments.some((listed) => listed.handoff_id === handoffId && listed.status === 'completed')
  );
}
