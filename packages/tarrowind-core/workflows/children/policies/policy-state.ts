/*
 * Builds the snapshot of roles, policies and withdrawals that one asker receives. Eligible roles
 * come first, then the stored rows, each with a fresh check of whether its policy can be used now,
 * then the withdrawals. A given sender narrows all of these to what it controls, and a given
 * approval id narrows the policies and withdrawals but not the roles. Nothing is written here.
 */
import type { RecipientPolicyState } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { agentOf } from '../../role-approval.ts';
import { roleIfAvailable } from './check-policy.ts';
import { PolicyStore } from './policy-store.ts';
import type { RecipientPorts } from './ports.ts';
import { listEligibleRoles, rolePeer, runtimeLabel } from './recipient-roles.ts';

/** What the one who asks may see: a paired device only what its own user controls. */
export async function policyState(
  ports: RecipientPorts,
  approvalId: string | undefined,
  sender: DeviceIdentity | undefined,
): Promise<RecipientPolicyState> {
  const store = new PolicyStore(ports);
  const isShown = ({ controller }: { controller: DeviceIdentity }) => !sender || sameDeviceIdentity(controller, sender);
  const roles = (await listEligibleRoles(ports, sender)).map((role) => ({
    peer: rolePeer(ports, role),
    agentName: agentOf(role.approval).name,
    personaName: role.approval.persona.name,
    runtimeLabel: runtimeLabel(role.approval),
  }));
  const policies = await Promise.all(
    (await store.rows(approvalId)).filter(isShown).map(async (row) => {
      const { policy, policyDigest, enabled, published } = row;
      return { policy, policyDigest, enabled, published, available: Boolean(await roleIfAvailable(ports, row)) };
    }),
  );
  // Asks again because the checks above take time, and the session may have ended since the first
  // look at the roles.
  await ports.current();
  const withdrawals = (await store.withdrawals()).filter(
    (withdrawal) => isShown(withdrawal) && (!approvalId || withdrawal.approvalId === approvalId),
  );
  // An unpublished withdrawal of a stored policy appears in both lists, since `withdraw` also
  // marks the row unpublished. The set below names it once.
  const unpublished = [
    ...policies.filter(({ published }) => !published).map(({ policy }) => policy.id),
    ...withdrawals.filter(({ published }) => !published).map(({ id }) => id),
  ];
  return {
    projectId: ports.projectId,
    roles,
    policies,
    withdrawnIds: withdrawals.filter(({ published }) => published).map(({ id }) => id),
    pendingPublicationIds: [...new Set(unpublished)],
  };
}
