/** Holds a stored policy against the role and its parent as they are now. */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { RecipientPolicy } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { isOutage } from '../../../agent/outages.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { sortedKeyDigest } from '../../digests.ts';
import { peerIdentityOf } from '../granted/mailbox.ts';
import { hasExpired, type RecipientPolicyRow } from './policy-store.ts';
import { policyChanged, type RecipientPorts, type RoleEntry } from './ports.ts';
import { configurationDigest, findEligibleRole, rolePeer } from './recipient-roles.ts';

/** Gives the receiving role. */
export async function checkRecipientPolicy(ports: RecipientPorts, row: RecipientPolicyRow): Promise<RoleEntry> {
  const { policy } = row;
  // Settled from the row alone, before any lookup: it must be enabled, in time, and its policy
  // must still give the stored digest.
  policyChanged.need(row.enabled && !hasExpired(row) && row.policyDigest === sortedKeyDigest(policy));
  const role = await findEligibleRole(ports, policy.recipient.approval_id);
  // A role that is gone gives undefined here and fails the first comparison. The rest catch a role
  // that still exists but has another peer record, controller or configuration than when the
  // policy was stored.
  policyChanged.need(
    role?.approvalHash === row.approvalHash &&
      sameRecord(rolePeer(ports, role), policy.recipient) &&
      sameDeviceIdentity(role.approval.inputSender, row.controller) &&
      configurationDigest(role) === policy.configuration_digest,
  );
  if (policy.transport === 'protected_local') {
    await checkLocalParent(ports, policy, role);
  } else {
    // A policy for another transport must name a parent on another device, which is then looked up
    // among the paired ones.
    policyChanged.need(policy.parent.node_id !== ports.identity.deviceId);
    await checkPeer(ports, peerIdentityOf(ports.identity.accountId, policy.parent));
  }
  // The lookups above take time, so standing and expiry are checked once more before the role is
  // given out.
  await ports.current();
  policyChanged.need(!hasExpired(row));
  return role;
}

/** Undefined in place of any failure. */
export function roleIfAvailable(ports: RecipientPorts, row: RecipientPolicyRow): Promise<RoleEntry | undefined> {
  return checkRecipientPolicy(ports, row).catch(() => undefined);
}

/** That very device is still paired. An outage says nothing about that, and passes as itself. */
export async function checkPeer(ports: RecipientPorts, device: DeviceIdentity): Promise<void> {
  // Every failure other than an outage becomes a changed policy, so a caller can tell "try later"
  // from "no longer valid".
  const paired = await ports.peer(device.deviceId).catch((failure) => {
    throw isOutage(failure) ? failure : policyChanged.error();
  });
  // Finding the device id is not enough: the identity paired under it must match as well.
  policyChanged.need(sameDeviceIdentity(paired, device));
}

async function checkLocalParent(
  ports: RecipientPorts,
  { parent, recipient }: RecipientPolicy,
  role: RoleEntry,
): Promise<void> {
  // Parent and recipient both run on this device, so a capacity of 1 cannot hold them. This has
  // its own code because the policy itself has not changed.
  if ((await ports.capacity()) < 2) throw new AgentRefusal('NATIVE_RECEIVING_CAPACITY');
  const parentRole = await findEligibleRole(ports, parent.approval_id);
  policyChanged.need(parentRole && sameRecord(rolePeer(ports, parentRole), parent));
  // The same three ids must differ as in `checkGrantedClaim`, so a policy that passes here does
  // not fail there for this reason.
  const isAnother = (['agent_id', 'executor_id', 'approval_id'] as const).every((id) => parent[id] !== recipient[id]);
  policyChanged.need(isAnother, 'NATIVE_RECEIVING_SAME_AGENT');
  // Refused only when both roles are CLI agents; one on either side is accepted.
  policyChanged.need(!(parentRole.approval.cliAgent && role.approval.cliAgent), 'NATIVE_RECEIVING_CODING_AGENTS');
}
