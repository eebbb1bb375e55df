/** A parent's stage may have to wait until the user grants it children. A quit parks that wait; it ends an hour after it began. */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { sameRecord } from '../../agent/records/digests.ts';
import type { WorkflowOwnershipLease } from '../../agent/service/workflow/saved-stages.ts';
import { unavailable } from '../refusals.ts';
import { asksForPermission } from '../stage/assignment-text.ts';
import { type RoleOnDevice, timeOn } from './options.ts';
import { type ConfirmedInput, type HandoffRecord, type PermissionWait, readHandoff } from './record.ts';

export const PERMISSION_WAIT_MS = 3_600_000;
const MAX_LISTED = 100;

export function newPermissionWait(
  role: RoleOnDevice,
  runId: string,
  leaseId: string,
  { claimDigest, authorityDigest }: ConfirmedInput,
): PermissionWait {
  const { deviceId, epoch: deviceEpoch } = role.crypto.identity;
  const deadline = timeOn(role) + PERMISSION_WAIT_MS;
  return {
    version: 1,
    status: 'waiting',
    runId,
    leaseId,
    claimDigest,
    authorityDigest,
    ...role.hostEvidence,
    deviceId,
    deviceEpoch,
    deadline,
  };
}

/** Whether a record holds a wait of this role that can still go on. */
export function permissionWaitValid(record: HandoffRecord, role: RoleOnDevice): boolean {
  const left = (openWaitOf(record, role)?.deadline ?? 0) - timeOn(role);
  return left > 0 && left <= PERMISSION_WAIT_MS && (record.leaseUntil ?? 0) > timeOn(role);
}

/** The parked waits, as entries for the inbox. */
export async function suspendedPermissionWaits(
  role: RoleOnDevice,
): Promise<{ id: string; run_id: string; created_at: string }[]> {
  const entries = [];
  for (const id of await readWaitList(role)) {
    const record = await readHandoff(role, id);
    const wait =
      record?.status === 'permission_suspended' && permissionWaitValid(record, role) && record.permissionWait;
    if (wait)
      entries.push({ id, run_id: wait.runId, created_at: new Date(wait.deadline - PERMISSION_WAIT_MS).toISOString() });
  }
  return entries;
}

/** True only when all that happened to a handoff is that its wait ran out, and `confirm` agrees. Changes nothing. */
export async function expiredPermissionWait(
  role: RoleOnDevice & { acquireOwnership(): Promise<WorkflowOwnershipLease> },
  { handoffId, runId, clientRequestId }: { handoffId: string; runId: string; clientRequestId?: string | undefined },
  confirm: (record: HandoffRecord) => Promise<boolean>,
): Promise<boolean> {
  const owner = await role.acquireOwnership().catch(() => undefined);
  if (!owner) return false;
  try {
    const record = await readHandoff(role, handoffId);
    if (
      record?.status !== 'needs_attention' ||
      record.attentionReason !== 'permission_wait_expired' ||
      record.nativeGrant
    )
      return false;
    const wait = openWaitOf(record, role);
    if (
      wait?.runId !== runId ||
      wait.expiredAt === undefined ||
      wait.expiredAt < wait.deadline ||
      wait.expiredAt > timeOn(role)
    )
      return false;
    if (record.clientRequestId !== (clientRequestId ?? record.clientRequestId) || !(await confirm(record)))
      return false;
    await owner.assertOwned();
    return sameRecord(await readHandoff(role, handoffId), record);
  } catch {
    return false;
  } finally {
    await owner.release();
  }
}

/** Before the wait begins, so that it is found after a restart. Waits that are over leave the list. */
export function listPermissionWait(role: RoleOnDevice, handoffId: string): Promise<void> {
  const { persistence } = role.crypto;
  return persistence.exclusive(listKey(role), async () => {
    const kept = [];
    for (const id of (await readWaitList(role)).filter((other) => other !== handoffId)) {
      const record = await readHandoff(role, id);
      // One without a record stays: being listed is what keeps it from starting afresh.
      if (!record || (['running', 'permission_suspended'].includes(record.status) && permissionWaitValid(record, role)))
        kept.push(id);
    }
    unavailable.need(kept.length < MAX_LISTED);
    await persistence.write(listKey(role), [...kept, handoffId]);
  });
}

export async function readWaitList(role: RoleOnDevice): Promise<string[]> {
  const ids = (await role.crypto.persistence.read(listKey(role))) ?? [];
  unavailable.need(Array.isArray(ids) && ids.length <= MAX_LISTED && ids.every(isUuid) && areDistinct(ids));
  return ids;
}

/** The record's wait, if it has not been passed, and belongs to this role, this lease and the input that asked for it. */
function openWaitOf(record: HandoffRecord, role: RoleOnDevice): PermissionWait | undefined {
  const { permissionWait: wait, confirmedInput, leaseId } = record;
  if (
    !wait ||
    !confirmedInput ||
    !leaseId ||
    record.receipt ||
    record.renewalKey ||
    !asksForPermission(confirmedInput.input)
  )
    return undefined;
  const { deadline, expiredAt } = wait;
  return sameRecord(wait, { ...newPermissionWait(role, wait.runId, leaseId, confirmedInput), deadline, expiredAt })
    ? wait
    : undefined;
}

function listKey({ crypto: { identity }, projectId, hostEvidence }: RoleOnDevice): string {
  return [
    'native-agent:workflow:permission-waits',
    identity.accountId,
    projectId,
    identity.deviceId,
    hostEvidence.approvalId,
  ].join(':');
}
