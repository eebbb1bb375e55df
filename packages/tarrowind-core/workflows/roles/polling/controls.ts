/** What the user can do about a role. */
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { WorkflowAccountApi } from '../../executor/account-api.ts';
import { markRetried } from '../../handoff/record.ts';
import { setupRefusal } from '../../refusals.ts';
import { credentialKey, credentialName, isInForce, type RoleGrant } from '../grants/grant.ts';
import { readGrant, removeGrant, saveGrant, withGrantsLocked } from '../grants/grant-store.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';
import { FAILED_PHASES } from '../status/activity-log.ts';
import { needsReview, readStages } from '../status/role.ts';
import { readCredential, refreshCredential } from './credentials.ts';

/** How long a stage that has failed may still take to stop its children. */
const ENDING_MS = 6000;

/** Lets the next tick poll a held role again, if it can work. Its failed stages don't hold it another time. */
export async function releaseRole(parts: RoleParts, session: RoleSession, stored: RoleGrant): Promise<void> {
  const grant = await refreshCredential(parts, session, stored);
  setupRefusal.need(isInForce(grant), 'NATIVE_WORKFLOW_ACCESS_EXPIRED');
  await parts.validity.valid(session, grant);
  await readCredential(session, grant);
  await passOverFailures(parts, session, grant, true);
  parts.attention.release(grant);
}

/** Without the user, once what held the role has passed: a changed setup, Private mode, or a failed stage's workflow. */
export async function releaseIfOver(parts: RoleParts, session: RoleSession, grant: RoleGrant): Promise<void> {
  const { attention, validity } = parts;
  const reason = attention.held(grant)?.reason;
  if (reason === 'setup_changed' || reason === 'private_mode') {
    await validity.stillValid(session, grant, 'held');
    await readCredential(session, grant);
  } else if (reason === 'task_needs_review') {
    if (await needsReview(parts, session, grant, await readStages(parts, session, grant))) return;
    await passOverFailures(parts, session, grant, 'over');
  } else return;
  attention.release(grant);
}

async function passOverFailures(
  parts: RoleParts,
  session: RoleSession,
  grant: RoleGrant,
  retried: true | 'over',
): Promise<void> {
  const entry = parts.hosts.entryOf(grant);
  const isActive = ({ handoffId }: WorkflowActivity) => handoffId === entry?.host.activeHandoffId;
  const failed = (await readStages(parts, session, grant)).filter(({ phase }) => FAILED_PHASES.includes(phase));
  // One that is just ending would hold the role again. One that has just begun anew has not failed yet.
  if (failed.some(isActive)) await waitAtMost(ENDING_MS, entry?.pending);
  for (const record of failed)
    if (!isActive(record)) await markRetried(session.crypto, grant.approval.projectId, record.handoffId, retried);
}

/** The role stops at once. Until the service has deleted its credential it stays in the list, to be disabled again. */
export async function disableRole(
  { hosts, attention, log }: RoleParts,
  session: RoleSession,
  grant: RoleGrant,
): Promise<void> {
  const { id } = grant.approval;
  // Its granted children are stopped with its credential, which a disabled role may no longer use.
  const host = hosts.hostOf(grant);
  host?.stop();
  await host?.drainStop();
  hosts.drop(grant);
  await withGrantsLocked(session, async () => {
    const stored = await readGrant(session, id);
    setupRefusal.need(stored);
    await saveGrant(session, { ...stored, enabled: false });
    // A tick may have built a new one meanwhile.
    hosts.drop(grant);
    await new WorkflowAccountApi(session.identity, setupRefusal).deleteCredential(credentialName(stored));
    await session.vault.set(credentialKey(stored), '');
    await removeGrant(session, id);
  });
  attention.release(grant);
  attention.setUnmonitored(grant, false);
  log.info(`workflows: role ${id.slice(0, 8)} was disabled`);
}
