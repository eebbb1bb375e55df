/** A folder's roles in the account's encrypted store. */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { setupRefusal } from '../../refusals.ts';
import type { RoleSession } from '../sessions.ts';
import type { RoleGrant } from './grant.ts';

const MAX_GRANTS = 16;

/** A single role is stored bare. */
type StoredGrants = RoleGrant | { version: 2; grants: RoleGrant[] };

/**
 * The project is part of the key, so a folder linked to another project finds a separate list of
 * roles. The folder's path enters only as a hash.
 */
export function grantKey({ identity, cwd }: RoleSession): string {
  return `native-workflow:grant:${identity.projectId}:${sha256Hex(JSON.stringify(cwd))}`;
}

/**
 * Refuses the whole list when one entry is malformed or two clash, so callers never work with a
 * part of it. Nothing stored is an empty list, not a failure.
 */
export async function readGrants(session: RoleSession): Promise<RoleGrant[]> {
  const stored = await session.crypto.persistence.read<StoredGrants>(grantKey(session));
  if (stored === null) return [];
  // A bare grant carries version 1 itself, so version 2 can only be the wrapper.
  const grants = stored.version === 2 ? stored.grants : [stored];
  setupRefusal.need(Array.isArray(grants) && grants.length <= MAX_GRANTS && grants.every(isWellFormed));
  setupRefusal.need(areDistinct(grants.map(({ approval }) => approval.id)) && areDistinct(grants.map(postOf)));
  return grants;
}

export async function readGrant(session: RoleSession, approvalId: string): Promise<RoleGrant | undefined> {
  return (await readGrants(session)).find(({ approval }) => approval.id === approvalId);
}

/** The named role; without a name, the folder's only one, if it has any. */
export async function selectGrant(
  session: RoleSession,
  approvalId: string | undefined,
): Promise<RoleGrant | undefined> {
  const grants = await readGrants(session);
  if (approvalId === undefined) {
    if (grants.length > 1) throw new Error('Choose a workflow role before changing its access.');
    return grants[0];
  }
  const grant = grants.find(({ approval }) => approval.id === approvalId);
  // A named role that is absent is refused, whereas an empty folder without a name gives
  // undefined.
  setupRefusal.need(grant);
  return grant;
}

/** Refuses when the folder is full, or that agent already acts as that persona. */
export async function admitRole(session: RoleSession, personaId: string, agentId: string): Promise<void> {
  const grants = await readGrants(session);
  // Comes before the count, so a repeated pair in a full folder is reported as existing rather
  // than as full.
  setupRefusal.need(!grants.map(postOf).includes(post(personaId, agentId)), 'NATIVE_WORKFLOW_ROLE_EXISTS');
  setupRefusal.need(grants.length < MAX_GRANTS, 'NATIVE_WORKFLOW_ROLES_FULL');
}

/** Every write happens in here. */
export function withGrantsLocked<T>(session: RoleSession, work: () => Promise<T>): Promise<T> {
  // Saving and removing read the list, change it and write it back whole. Without one lock around
  // these steps, two overlapping changes would each start from the same list and the later write
  // would lose the earlier one.
  return session.crypto.persistence.exclusive(grantKey(session), work);
}

/**
 * Takes no lock and checks no limit: call it within withGrantsLocked, and admitRole before a new
 * role. A 17th grant would be written, and then readGrants would refuse the list.
 */
export async function saveGrant(session: RoleSession, grant: RoleGrant): Promise<void> {
  const grants = await readGrants(session);
  const at = grants.findIndex(({ approval }) => approval.id === grant.approval.id);
  // A known id is replaced in its place, so the order of the roles holds; a new one goes to the
  // end.
  await writeGrants(session, at < 0 ? [...grants, grant] : grants.with(at, grant));
}

export async function removeGrant(session: RoleSession, approvalId: string): Promise<void> {
  const kept = (await readGrants(session)).filter(({ approval }) => approval.id !== approvalId);
  await writeGrants(session, kept);
}

function writeGrants(session: RoleSession, grants: RoleGrant[]): Promise<void> {
  // No grants are stored as null, one as the bare grant, two or more in the version 2 wrapper.
  // readGrants undoes all three forms.
  const stored = grants.length > 1 ? { version: 2, grants } : (grants[0] ?? null);
  return session.crypto.persistence.write(grantKey(session), stored);
}

/**
 * Looks at the shape only, and at the review and the approval sharing one id. Whether the approval
 * still holds is for GrantValidity.
 */
function isWellFormed(grant: Partial<RoleGrant> | null): boolean {
  const id = grant?.approval?.id;
  return (
    grant?.version === 1 && isUuid(id) && grant.review?.id === id && typeof grant.approval?.persona?.id === 'string'
  );
}

function postOf({ approval, model }: RoleGrant): string {
  // The agent comes from the model route if there is one, otherwise from the approval's CLI agent.
  return post(approval.persona.id, (model?.agent ?? approval.cliAgent)?.id);
}

function post(personaId: string, agentId: string | undefined): string {
  // As JSON the two ids can't run into each other, as they could when simply joined. A missing
  // agent id becomes null, as in ["developer",null].
  return JSON.stringify([personaId, agentId]);
}
