import type { InboxHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import type { RoleOnDevice } from '../handoff/options.ts';
import { suspendedPermissionWaits } from '../handoff/permission-waits.ts';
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

export function isFor({ persona }: RoleApproval, { persona_id, persona_revision }: InboxHandoff): boolean {
  return persona_id === persona.id && persona_revision === persona.revision;
}

/** The oldest of the role's handoffs at the service, else one that this computer has parked. */
export async function nextHandoff(
  { approval, client, service }: AssignmentHostOptions,
  role: RoleOnDevice,
): Promise<ActiveHandoff['entry'] | undefined> {
  const inbox = await client.inbox();
  const own = inbox.filter((handoff) => isFor(approval, handoff));
  const parked = canBeRestored(approval)
    ? [
        ...(await suspendedPermissionWaits(role)),
        ...(await service.savedStages.recoverWorkflowAssignments(approval.cwd, bindingOfRole(role))),
      ]
    : [];
  const agrees = ({ id, run_id }: ActiveHandoff['entry']) =>
    inbox.every((listed) => listed.id !== id || (listed.run_id === run_id && own.includes(listed)));
  unavailable.need(inbox.length <= MAX_INBOX && parked.every(agrees));
  return own[0] ?? parked[0];
}
