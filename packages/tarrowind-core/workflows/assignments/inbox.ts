import type { InboxHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { wayInto } from '../handoff/enter.ts';
import type { Restoring, RoleOnDevice } from '../handoff/options.ts';
import { suspendedPermissionWaits } from '../handoff/permission-waits.ts';
import { readHandoff } from '../handoff/record.ts';
import { unavailable } from '../refusals.ts';
import type { RoleApproval } from '../role-approval.ts';
import type { ActiveHandoff } from './active-handoff.ts';
import type { AssignmentHostOptions } from './host-options.ts';

const MAX_INBOX = 1000;

/** Only the stages of a model that delegates can wait long enough to be worth parking and restoring. */
export function canBeRestored({ modelAgent, reviewedChildPolicy }: RoleApproval): boolean {
  return modelAgent !== undefined && reviewedChildPolicy !== undefined;
}

/** What a saved run's binding must hold to be this role's. */
export function bindingOfRole({ hostEvidence, crypto: { identity } }: RoleOnDevice) {
  return { version: 1 as const, ...hostEvidence, deviceId: identity.deviceId, deviceEpoch: identity.epoch };
}

/** Whether the agent's run of a handoff that was cut off can go on in this process. */
export function restorerOf(
  { approval, service }: AssignmentHostOptions,
  role: RoleOnDevice,
  handoffId: string,
): Restoring['canRestore'] {
  return (runId, leaseId, claimDigest) =>
    service.savedStages.canRestoreWorkflowWait(approval.cwd, runId, {
      ...bindingOfRole(role),
      handoffId,
      leaseId,
      claimDigest,
    });
}

/** The oldest of the role's handoffs at the service that it can work on, else one that this computer has parked. */
export async function nextHandoff(
  options: AssignmentHostOptions,
  role: RoleOnDevice,
): Promise<ActiveHandoff['entry'] | undefined> {
  const { approval, client, service } = options;
  const inbox = await client.inbox();
  const own = ownHandoffs(approval, inbox);
  const parked = canBeRestored(approval)
    ? [
        ...(await suspendedPermissionWaits(role)),
        ...(await service.savedStages.recoverWorkflowAssignments(approval.cwd, bindingOfRole(role))),
      ]
    : [];
  const agrees = ({ id, run_id }: ActiveHandoff['entry']) =>
    inbox.every((listed) => listed.id !== id || (listed.run_id === run_id && own.includes(listed)));
  unavailable.need(inbox.length <= MAX_INBOX && parked.every(agrees));
  return firstToTake(options, role, [...own, ...parked]);
}

export function ownHandoffs({ persona }: RoleApproval, inbox: readonly InboxHandoff[]): InboxHandoff[] {
  return inbox.filter((handoff) => handoff.persona_id === persona.id && handoff.persona_revision === persona.revision);
}

/**
 * One that failed is taken too, and holds the role until the user retries. Only then is it passed over if it can't be
 * entered again, and left for last if it could not even be claimed.
 */
export async function firstToTake(
  options: AssignmentHostOptions,
  role: RoleOnDevice,
  entries: readonly ActiveHandoff['entry'][],
): Promise<ActiveHandoff['entry'] | undefined> {
  let last: ActiveHandoff['entry'] | undefined;
  for (const entry of entries) {
    const record = await readHandoff(role, entry.id);
    if (!record?.retried) return entry;
    const canRestore = canBeRestored(options.approval) ? restorerOf(options, role, entry.id) : undefined;
    if (!(await wayInto(record, role, canRestore))) continue;
    if (record.status !== 'claim_pending') return entry;
    last ??= entry;
  }
  return last;
}
