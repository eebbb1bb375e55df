/** A role's last handoffs, newest first, one record each. */
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { isAhead, type RoleGrant, sameGrant } from '../grants/grant.ts';
import { grantKey, readGrant } from '../grants/grant-store.ts';
import type { RoleSession } from '../sessions.ts';

export const MAX_ACTIVITY = 10;

type Phase = WorkflowActivity['phase'];

/** Only a host at work can be in one of these. */
export const LIVE_PHASES: readonly Phase[] = [
  'claiming',
  'authorizing',
  'waiting_permission',
  'executing',
  'checking',
  'reporting',
];
export const FAILED_PHASES: readonly Phase[] = ['interrupted', 'needs_attention', 'delivery_pending'];

export async function readActivity(session: RoleSession, grant: RoleGrant): Promise<WorkflowActivity[]> {
  const stored = await session.crypto.persistence.read<WorkflowActivity[]>(activityKey(session, grant));
  return (stored ?? []).slice(0, MAX_ACTIVITY);
}

/** Whether a result that is finished waits for its delivery, and its lease still lives. */
export async function hasResultToDeliver(session: RoleSession, grant: RoleGrant): Promise<boolean> {
  return (await readActivity(session, grant)).some(
    ({ phase, leaseExpiresAt }) =>
      (phase === 'reporting' || phase === 'delivery_pending') && isAhead(leaseExpiresAt ?? undefined),
  );
}

/** Notes nothing of a role that has been disabled meanwhile. */
export function recordActivity(session: RoleSession, grant: RoleGrant, activity: WorkflowActivity): Promise<void> {
  const { persistence } = session.crypto;
  const key = activityKey(session, grant);
  return persistence.exclusive(key, async () => {
    if (!sameGrant(await readGrant(session, grant.approval.id), grant)) return;
    const others = (await readActivity(session, grant)).filter(({ handoffId }) => handoffId !== activity.handoffId);
    await persistence.write(key, [activity, ...others].slice(0, MAX_ACTIVITY));
  });
}

function activityKey(session: RoleSession, { review }: RoleGrant): string {
  return `${grantKey(session)}:activity:${review.id}`;
}
