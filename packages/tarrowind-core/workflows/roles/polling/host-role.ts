/*
 * Ties one grant to a WorkflowAssignmentHost, which gets two executor clients, the agent service
 * and callbacks for permission, progress and child roles. A request for a credential first runs
 * authorizeLocal, which checks the setup and then the stored grant, and only then reads the vault.
 * authorizeLocal and onProgress use host and entry, which are set only after the host is built, so
 * neither may run during its construction.
 */
import { memoized, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { WorkflowAssignmentHost } from '../../assignments/host.ts';
import { WorkflowExecutorClient } from '../../executor/client.ts';
import { setupRefusal } from '../../refusals.ts';
import { credentialKey, hostKeyOf, type RoleGrant } from '../grants/grant.ts';
import type { HostedRole } from '../hosts.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';
import { recordActivity } from '../status/activity-log.ts';
import { isStillInForce, readCredential } from './credentials.ts';
import { recipientPorts } from './policy-ports.ts';
import { sameHostGrantedParent, sameHostParent, sameHostTargets } from './same-device-children.ts';

/** Builds a role's host. It keeps this session for as long as it lives. */
export function hostRole(parts: RoleParts, session: RoleSession, grant: RoleGrant): HostedRole {
  const { log, agent, validity, attention, recipients } = parts;
  const ports = recipientPorts(parts, session);
  const { approval } = grant;
  const authorizeLocal = async (): Promise<boolean> => {
    // The mode is chosen at each call: 'working' while the host has an active handoff, 'idle'
    // between stages.
    await validity.stillValid(session, grant, host.activeHandoffId ? 'working' : 'idle');
    // Disabling a role stops its host at once, so this too may be a moment old.
    return memoized(`workflow-role-in-force:${hostKeyOf(grant)}`, () => isStillInForce(session, grant));
  };
  // Kept for the watcher client, which sends it without running authorizeLocal again, so a failed
  // setup check doesn't cut off the watcher's requests. It is set only once getCredential has
  // succeeded.
  let lastCredential = '';
  const getCredential = () =>
    withRequestMemo(async () => {
      setupRefusal.need(await authorizeLocal());
      lastCredential = await memoized(credentialKey(grant), () => readCredential(session, grant));
      return lastCredential;
    });

  const access = session.identity.workflowClient(getCredential);
  const host = new WorkflowAssignmentHost({
    log,
    approval,
    client: new WorkflowExecutorClient(access),
    watcher: new WorkflowExecutorClient({ ...access, getCredential: async () => lastCredential }),
    service: agent,
    session,
    supportedCapabilities: [
      'reasoning',
      'vextal_read',
      'agent_chat',
      ...(approval.allowMemoryWrites ? ['vextal_write'] : []),
      ...(approval.reviewedChildPolicy ? ['agent_delegation'] : []),
    ],
    authorizeLocal,
    async onProgress(activity) {
      // Set before the write, so the latest activity is known in memory even if recording it
      // fails.
      entry.activity = activity;
      try {
        await recordActivity(session, grant, activity);
        // A record that was written takes back the mark an earlier failed one left.
        attention.setUnmonitored(grant, false);
      } catch (failure) {
        // After a sign-out nothing can be written, and that says nothing of the role.
        if (parts.hosts.entryOf(grant) === entry) attention.setUnmonitored(grant, true);
        // Thrown on, so that the host learns its progress was not recorded.
        throw failure;
      }
    },
    recipientPolicy: (policyId) => recipients.read(ports, policyId),
    recipientPoliciesAvailable: () => recipients.hasAvailable(ports, approval.id),
    // This role is the parent in this call, and the child in the two below.
    sameHostTargets: () => sameHostTargets(parts, session, grant),
    sameHostParent: (child) => sameHostParent(parts, session, grant, child),
    sameHostGrantedParent: (claim) => sameHostGrantedParent(parts, session, grant, claim),
  });
  const entry: HostedRole = { host, grant, pending: undefined, activity: undefined, isIdle: false };
  return entry;
}
