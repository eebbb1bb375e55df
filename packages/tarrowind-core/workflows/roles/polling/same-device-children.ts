/** Two roles of one folder as parent and child. Two CLI agents never are: each needs the working tree for itself. */
import type { GrantedChildClaim } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type {
  NativeChildDescriptor,
  NativeChildTarget,
} from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import { type RoleGrant, worksFor } from '../grants/grant.ts';
import { readGrant, readGrants } from '../grants/grant-store.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';

/**
 * Filters the folder's grants for possible children, then has targetOf check each one's setup and
 * host. A child that fails is left out, whereas a failed check of the parent is not caught here.
 */
export async function sameHostTargets(
  { agent, validity, hosts }: RoleParts,
  session: RoleSession,
  parent: RoleGrant,
): Promise<NativeChildTarget[]> {
  const { approval } = parent;
  if (!approval.reviewedSameHostChildPolicy) return [];
  const targetOf = async (child: RoleGrant): Promise<NativeChildTarget> => {
    await validity.valid(session, child);
    const executorId = hosts.hostOf(child)?.registrationId;
    // A child without a registered host has no executor to address; this refusal takes it off the
    // list below.
    setupRefusal.need(executorId);
    return {
      kind: 'same_host_native',
      node_id: approval.nodeId,
      node_epoch: session.crypto.identity.epoch,
      executor_id: executorId,
      persona_id: child.approval.persona.id,
      persona_revision: child.approval.persona.revision,
      agent_id: agentOf(child.approval).id,
      approval_id: child.approval.id,
      parent_agent_id: agentOf(approval).id,
      parent_approval_id: approval.id,
    };
  };
  return between(() => validity.valid(session, parent))(async () => {
    // Parent and child each need a slot: with a capacity of 1 nothing is offered, with 2 the
    // search goes on.
    if ((await agent.slots.workflowDeviceCapacity(session.cwd)) < 2) return [];
    const others = (await readGrants(session)).filter(
      (other) => other.enabled && canWorkTogether(parent, other) && worksFor(other, approval.inputSender),
    );
    // A failed target becomes an empty array, which flat removes: [a, [], b] gives [a, b].
    return (await Promise.all(others.map((other) => targetOf(other).catch(() => [])))).flat();
  });
}

/**
 * Checks the claim step by step: one node for both sides, then the parent's stored grant and
 * policy, then the host that runs it now. The signal it gives is that of the parent's handoff.
 */
export async function sameHostGrantedParent(
  parts: RoleParts,
  session: RoleSession,
  child: RoleGrant,
  { policy: { parent: peer, recipient }, parent_handoff_id }: GrantedChildClaim,
): Promise<AbortSignal> {
  // Parent, recipient and this child must name one node, so a claim between two devices is refused
  // before a grant is read.
  setupRefusal.need(peer.node_id === child.approval.nodeId && recipient.node_id === peer.node_id);
  const parent = await parentOf(parts, session, peer.approval_id, peer.agent_id);
  const { reviewedChildPolicy, allowMemoryWrites } = parent.approval;
  // A parent that may write memories is refused here, a condition sameHostParent doesn't have.
  setupRefusal.need(reviewedChildPolicy && !allowMemoryWrites && canWorkTogether(parent, child));
  setupRefusal.need(parts.hosts.hostOf(parent)?.registrationId === peer.executor_id);
  return signalOf(parts, parent, parent_handoff_id);
}

export async function sameHostParent(
  parts: RoleParts,
  session: RoleSession,
  child: RoleGrant,
  { sameHost, parentHandoffId }: NativeChildDescriptor,
): Promise<AbortSignal> {
  // Tests the parent's agent as the descriptor names it; parentOf then refuses unless the stored
  // approval has that same agent.
  setupRefusal.need(sameHost && sameHost.parentAgentId !== agentOf(child.approval).id);
  const parent = await parentOf(parts, session, sameHost.parentApprovalId, sameHost.parentAgentId);
  setupRefusal.need(parent.approval.reviewedSameHostChildPolicy);
  return signalOf(parts, parent, parentHandoffId);
}

/**
 * The order of the two doesn't matter. One CLI agent and one other agent pass; two roles of the
 * same agent don't, which also keeps a parent out of its own list of children.
 */
function canWorkTogether({ approval: a }: RoleGrant, { approval: b }: RoleGrant): boolean {
  return agentOf(a).id !== agentOf(b).id && !(a.cliAgent && b.cliAgent);
}

/**
 * The ids only point at a parent: what it may do is read from its own stored approval.
 */
async function parentOf(
  { validity }: RoleParts,
  session: RoleSession,
  approvalId: string,
  agentId: string,
): Promise<RoleGrant> {
  const parent = await readGrant(session, approvalId);
  setupRefusal.need(parent?.enabled && agentOf(parent.approval).id === agentId);
  await validity.valid(session, parent);
  return parent;
}

/**
 * Binds the child to one handoff of the parent. Without a host, without a signal for that handoff,
 * or with one already aborted, there is no running parent stage to work for.
 */
function signalOf({ hosts }: RoleParts, parent: RoleGrant, handoffId: string): AbortSignal {
  const signal = hosts.hostOf(parent)?.signalFor(handoffId);
  setupRefusal.need(signal && !signal.aborted);
  return signal;
}
