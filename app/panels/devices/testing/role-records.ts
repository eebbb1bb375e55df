/*
 * Makes the roles, reviews, activity entries and chat pages that the workflow tests serve to the
 * window. The builders fill in plausible defaults, and those that take `facts` let a test state
 * just what matters to it. Times are counted from one fixed noon, so results don't depend on the
 * day of the run. statusOf ties the records together by wrapping a list of roles and the review of
 * the chosen one in a single status.
 */
import type { ActivityView, RoleReviewView, WorkflowStatusView } from '@tarrowind/core/devices/requests/roles.ts';
import type { WindowRoles } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import type {
  StoredChatMessage,
  WorkflowChatPage,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { SHOP } from '../../testing/records.ts';

export type Role = WindowRoles[number];

export const NOON = new Date('2030-01-01T12:00:00Z');
/**
 * Counts from NOON, not from the present: 5 gives "2030-01-01T12:05:00.000Z", and a negative
 * number gives a time already past.
 */
export const inMinutes = (minutes: number) => new Date(NOON.getTime() + minutes * 60_000).toISOString();

/**
 * Returns never, so it can stand on the right of `??` without widening the type there.
 */
export function fail(): never {
  throw new Error('raw words');
}

/**
 * Role id and persona id are both the lower-case name. Two roles of one persona need an id in
 * `facts`, or lookups will find the first alone.
 */
export function roleNamed(personaName: string, facts: Partial<Role> = {}): Role {
  const id = personaName.toLowerCase();
  const access = { enabled: true, state: 'ready', approvalLifetime: 'until_revoked' } as const;
  return { id, personaId: id, personaName, agentName: 'Ann', ...access, ...facts };
}

export function reviewOf({ id, personaId, personaName, agentName, approvalLifetime }: Role): RoleReviewView {
  return {
    ...{ id, personaId, personaName, agentName, approvalLifetime },
    actionHash: `hash of ${id}`,
    expiresAt: inMinutes(5),
    projectId: 'project',
    folder: SHOP,
    personaRevision: 2,
    provider: 'codex',
    model: null,
    effort: null,
    memoryWrites: false,
    peer: { accountId: 'account', deviceId: 'laptop', epoch: 1, publicKey: 'key' },
    checks: [],
  };
}

/**
 * The nullable fields start as null and the facts come last, so a test names just the ones it
 * wants known.
 */
export function entryOf(handoffId: string, facts: Partial<ActivityView> = {}): ActivityView {
  const unknown = { runId: null, guardCheckedAt: null, leaseExpiresAt: null, checks: null };
  return { handoffId, phase: 'executing', updatedAt: inMinutes(0), ...unknown, ...facts };
}

/** The status of one of these roles, or else of the first. */
export function statusOf(roles: Role[], id?: string): WorkflowStatusView {
  // An id must match a role, or this throws. Without an id the first role is taken, which is
  // undefined for an empty list and leads to the disabled status below.
  const role = id ? (roles.find((listed) => listed.id === id) ?? fail()) : roles[0];
  if (!role) return { enabled: false, state: 'disabled', credentialExpiresAt: null, review: null };
  // The default turns a missing expiry into null, the form the status uses.
  const { enabled, state, credentialExpiresAt = null } = role;
  return { enabled, state, credentialExpiresAt, review: reviewOf(role), roles, peerChat: true };
}

/**
 * The id doubles as the body, so a message can be found on the page by its id. The cursor is 1 for
 * each message unless the facts give another.
 */
export function messageOf(id: string, facts: Partial<StoredChatMessage> = {}): StoredChatMessage {
  return { id, body: id, author: 'agent', source: 'agent', cursor: 1, createdAt: NOON.getTime(), ...facts };
}

/**
 * The cursor equals the number of messages, so three messages give 3 and an empty page gives 0.
 */
export function pageOf(messages: StoredChatMessage[]): WorkflowChatPage {
  return {
    handoffId: 'live',
    flowId: 'flow',
    messages,
    cursor: messages.length,
    hasMore: false,
    authority: 'data_only',
  };
}
