/** The person's side of a handoff's conversation: live while its stage runs, and read-only after. */
import type {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { chatHistoryBinding } from '../../chats/flow/conversation-file.ts';
import { humanChatHistory } from '../../chats/flow/history.ts';
import { setupRefusal } from '../../refusals.ts';
import { hasCapability } from '../../role-approval.ts';
import { type RoleGrant, sameGrant, worksFor } from '../grants/grant.ts';
import { readGrant } from '../grants/grant-store.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';
import { LIVE_PHASES, readActivity } from './activity-log.ts';

/**
 * Answers from the running host if the handoff is its current conversation, and otherwise from
 * stored history. Both paths run under the same check of the grant.
 */
export async function humanChat(
  { sessions, validity, hosts }: RoleParts,
  cwd: string,
  request: WorkflowChatRequest,
  controller: DeviceIdentity | undefined,
): Promise<WorkflowChatPage> {
  const { approvalId, handoffId } = request;
  const session = await sessions.open(cwd);
  const grant = await readGrant(session, approvalId);
  setupRefusal.need(grant?.enabled && hasCapability(grant.approval, 'agent_chat'));
  setupRefusal.need(!controller || worksFor(grant, controller));
  // The grant is read afresh here, because it may be disabled or replaced after the first read.
  // The comparison refuses a page made for a grant that no longer stands.
  const checked = between(async () => {
    await validity.valid(session, grant);
    setupRefusal.need(sameGrant(await readGrant(session, approvalId), grant));
  });

  return checked(async () => {
    const host = hosts.hostOf(grant);
    if (host?.conversationId === handoffId) return host.humanChat(request, controller ? 'paired' : 'local');
    const record = (await readActivity(session, grant)).find((noted) => noted.handoffId === handoffId);
    // Stored history takes no new message. A handoff missing from the role's activity, or still
    // waiting for capacity, is refused as well.
    setupRefusal.need(!request.message && record && record.phase !== 'waiting_capacity');
    // A live phase alone does not refuse: a record left at executing stays readable once the host
    // is gone or works on another handoff.
    setupRefusal.need(!LIVE_PHASES.includes(record.phase) || host?.activeHandoffId !== handoffId);
    return history(session, grant, request);
  });
}

/**
 * Checks no rights itself, so a caller must have done so. Project and node come from the approval,
 * not from the request.
 */
export function history(
  { crypto: { persistence: store, identity } }: RoleSession,
  { approval }: RoleGrant,
  { handoffId, after, peers }: Pick<WorkflowChatRequest, 'handoffId' | 'after' | 'peers'>,
): Promise<WorkflowChatPage> {
  const { projectId, nodeId } = approval;
  const historyBinding = chatHistoryBinding(approval, identity.epoch);
  return humanChatHistory({ store, projectId, handoffId, nodeId, historyBinding, after, peers });
}
