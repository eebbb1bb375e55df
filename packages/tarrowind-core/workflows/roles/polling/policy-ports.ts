/*
 * Gives the registry a narrow view of one folder: its identity and store, and its roles reduced to
 * approval, executor id and approval hash. A role appears only while its grant is in force, its
 * host is registered and its setup still passes validity; entryOf decides this for single lookups
 * and for the list. Publications and withdrawals go the other way, to the hosts.
 */
import type { PolicyPublication } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isOutage } from '../../../agent/outages.ts';
import type { WorkflowAccess } from '../../../devices/device-service/workflow-session.ts';
import { publicDeviceIdentity } from '../../../devices/sealed/identity.ts';
import type { RecipientPorts, RoleEntry } from '../../children/policies/ports.ts';
import { setupRefusal, WorkflowSetupError } from '../../refusals.ts';
import { isInForce, type RoleGrant } from '../grants/grant.ts';
import { readGrant, readGrants } from '../grants/grant-store.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';

/** What the registry of receiving policies sees of a folder's roles. */
export function recipientPorts(
  { agent, hosts, validity }: RoleParts,
  session: RoleSession,
  mode: WorkflowAccess = 'execute',
): RecipientPorts {
  const { cwd, crypto } = session;
  const { accountId, subject, projectId } = session.identity;
  const entryOf = async (grant: RoleGrant | undefined): Promise<RoleEntry | undefined> => {
    if (!grant || !isInForce(grant) || !hosts.hostOf(grant)?.registrationId) return undefined;
    try {
      await validity.stillValid(session, grant);
    } catch (failure) {
      // An outage says nothing of the role, so it is passed on instead of being taken for a role
      // that isn't there.
      if (isOutage(failure)) throw failure;
      return undefined;
    }
    // Read again, because the host may have been dropped or registered anew while the check was
    // awaited.
    const executorId = hosts.hostOf(grant)?.registrationId;
    return executorId ? { approval: grant.approval, executorId, approvalHash: grant.review.actionHash } : undefined;
  };
  /** A role whose agent is away for the moment keeps no other off the list. */
  const listed = (grant: RoleGrant) =>
    entryOf(grant).catch((failure) => {
      // A setup error drops just this role; another failure rejects the whole list. A single
      // lookup through role passes both on.
      if (failure instanceof WorkflowSetupError) return undefined;
      throw failure;
    });
  const publish = async ({ approval }: RoleEntry, publication: PolicyPublication) => {
    // Grant and host are looked up afresh, since the entry may be older than the host that runs
    // now.
    const grant = await readGrant(session, approval.id);
    const host = grant && hosts.hostOf(grant);
    setupRefusal.need(host);
    await host.publishPolicy(publication);
  };

  // The scope hashes its parts as one JSON array, so neighbouring values can't run together:
  // ["ab","c"] and ["a","bc"] stay different.
  return {
    identity: publicDeviceIdentity(crypto.identity),
    projectId,
    scope: sha256Hex(JSON.stringify([accountId, subject, projectId, cwd])),
    store: crypto.persistence,
    current: () => session.authorize(mode),
    peer: session.peer,
    capacity: () => agent.slots.workflowDeviceCapacity(cwd),
    withdrew: (policyId, approvalId) => hosts.revokeRecipient(cwd, approvalId, policyId),
    role: async (approvalId) => entryOf(await readGrant(session, approvalId)),
    roles: async () =>
      (await Promise.all((await readGrants(session)).map(listed))).filter((entry) => entry !== undefined),
    publish,
  };
}
