/** The status of a folder's roles, for this computer's window and for the peers that they work for. */
import { WorkflowSelectionAgent } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import type { FolderStatus } from '../../../devices/device-service/workflow-roles.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import { credentialKey, isInForce, type RoleGrant, sameGrant, worksFor } from '../grants/grant.ts';
import { readGrants } from '../grants/grant-store.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';
import { LIVE_PHASES, MAX_ACTIVITY } from './activity-log.ts';
import { configurationOf } from './configuration.ts';
import { observe } from './observation.ts';
import { type RoleStatus, roleStatus, withStanding } from './role.ts';

/** With an approval's id, the top-level members are that role's; without one, they sum up all. */
export async function folderStatus(parts: RoleParts, cwd: string, approvalId?: string): Promise<FolderStatus> {
  const session = await parts.sessions.open(cwd, 'manage');
  const { statuses, agents } = await look(parts, session, () => readGrants(session));
  // An unknown id is refused, whereas a folder without roles still gets a status when no id is
  // given.
  setupRefusal.need(approvalId === undefined || statuses.some(({ grant }) => grant.approval.id === approvalId));
  const status = assemble(parts, statuses, approvalId);
  // A role held for the user has no configuration, so an agent that only such roles use is not
  // offered.
  const isOffered = ({ id }: WorkflowSelectionAgent) => status.configurations?.some(({ agentId }) => agentId === id);
  return { ...status, selectionAgents: agents.filter(isOffered) };
}

/** Only of the roles that could take a stage from this peer, and without what the user reviewed. */
export async function pairedStatus(parts: RoleParts, cwd: string, controller: DeviceIdentity): Promise<FolderStatus> {
  const session = await parts.sessions.open(cwd, 'manage');
  // A usable grant passes the validity check and still has its credential in the vault.
  const isUsable = async (grant: RoleGrant) => {
    await parts.validity.valid(session, grant);
    return Boolean(await session.vault.get(credentialKey(grant)));
  };
  // look calls this twice, so a role that stops being usable in between changes the list and the
  // status is refused.
  const usableGrants = async () => {
    const own = (await readGrants(session)).filter((grant) => isInForce(grant) && worksFor(grant, controller));
    // A failed check counts as not usable, so one broken role does not hide the others. For three
    // grants giving true, false, true, the first and third remain.
    const usable = await Promise.all(own.map((grant) => isUsable(grant).catch(() => false)));
    // A peer with no usable role gets a refusal, not an empty status.
    setupRefusal.need(usable.includes(true));
    return own.filter((_, at) => usable[at]);
  };
  const { statuses, agents } = await look(parts, session, usableGrants);
  const status = assemble(parts, statuses, undefined);
  // Also of a role that needs attention: the peer has no other way to learn of its agent.
  return { ...status, selectionAgents: agents, review: null, peerChat: false };
}

/**
 * Reads the grants, makes their statuses from one observation, then reads again, so that a status
 * never mixes grants from before and after a change.
 */
async function look(
  parts: RoleParts,
  session: RoleSession,
  read: () => Promise<RoleGrant[]>,
): Promise<{ statuses: RoleStatus[]; agents: WorkflowSelectionAgent[] }> {
  const grants = await read();
  if (grants.length === 0) return { statuses: [], agents: [] };
  const { statuses, agents } = await observe(parts, session, grants, async (observation) => ({
    statuses: await Promise.all(grants.map((grant) => roleStatus(parts, observation, grant))),
    agents: observation.agents.map(({ agent }) => WorkflowSelectionAgent.parse(agent)),
  }));
  const again = await read();
  // Grants are compared by position, so an added, removed, altered or reordered one refuses the
  // status.
  setupRefusal.need(again.length === grants.length && grants.every((grant, at) => sameGrant(again[at], grant)));
  // The right to manage is asked for again, since the work above takes time after the session was
  // opened.
  await session.authorize('manage');
  return { statuses: statuses.map(withStanding), agents };
}

/**
 * Roles and configurations cover all statuses, while the state, activity and review follow the
 * role asked for.
 */
function assemble(parts: RoleParts, statuses: RoleStatus[], approvalId: string | undefined): FolderStatus {
  const all = statuses.map((status) => ({ ...status, ...shown(parts, status) }));
  const meant = all.filter(({ role }) => approvalId === undefined || role.id === approvalId);
  // Without an id this is the first grant, which then supplies the single configuration, expiry
  // and review.
  const [selected] = meant;
  const configurations = all.flatMap(({ configuration }) => configuration ?? []);
  const activity = meant.flatMap((status) => status.activity);
  // One role's activity is already newest first, but joined lists are not. The sort must come
  // before the filter below, which keeps the first record of each handoff, and the cut to
  // MAX_ACTIVITY comes last so that duplicates take no place.
  if (meant.length > 1) activity.sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt));
  // The order is the precedence: one role working and another needing attention sum up to working.
  // With no role at all the state is disabled.
  const states = ['working', 'needs_attention', 'ready'] as const;
  return {
    enabled: meant.some(({ role }) => role.enabled),
    state: states.find((state) => meant.some(({ role }) => role.state === state)) ?? 'disabled',
    activity: activity
      .filter((record) => activity.find(({ handoffId }) => handoffId === record.handoffId) === record)
      .slice(0, MAX_ACTIVITY),
    ...(selected?.configuration && { configuration: selected.configuration }),
    credentialExpiresAt: selected?.role.credentialExpiresAt ?? null,
    review: selected?.grant.review ?? null,
    ...(selected && { peerChat: true, roles: all.map(({ role }) => role) }),
    configurations,
  };
}

/**
 * Joins the stored grant with what its host, if there is one, reports now.
 */
function shown({ hosts }: RoleParts, { grant, attention, activity }: RoleStatus) {
  const { approval, review, enabled, credentialExpiresAt = null } = grant;
  const host = hosts.hostOf(grant);
  // A stage may have ended since its activity was read, and one status must not say both.
  const isWorking = host?.activeHandoffId || activity.some(({ phase }) => LIVE_PHASES.includes(phase));
  // Attention outranks work within a single role, the reverse of the folder's sum: a held role
  // shows needs_attention even while its host has an active handoff.
  const role: NonNullable<FolderStatus['roles']>[number] = {
    ...(host?.conversationId && { conversationId: host.conversationId }),
    id: review.id,
    personaId: review.personaId,
    agentName: review.agentName,
    agentId: agentOf(approval).id,
    personaName: review.personaName,
    enabled,
    state: attention ? 'needs_attention' : isWorking ? 'working' : 'ready',
    credentialExpiresAt,
    ...(review.approvalLifetime && { approvalLifetime: review.approvalLifetime }),
    ...(attention && { attentionReason: attention.reason }),
    ...(attention?.since && { attentionSince: attention.since }),
  };
  // Leaving out the configuration keeps a role that waits for the user from being handed a stage
  // through this status.
  return { role, configuration: attention ? undefined : configurationOf(grant, host?.registrationId) };
}
