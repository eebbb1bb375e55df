import { randomUUID } from 'node:crypto';
import type { WorkflowOwnershipLease } from '../../agent/service/workflow/saved-stages.ts';
import { unavailable } from '../refusals.ts';
import { type HandoffRunnerOptions, type Restoring, type RoleOnDevice, timeOn } from './options.ts';
import { permissionWaitValid, readWaitList } from './permission-waits.ts';
import { EnteredRecord, type HandoffRecord, handoffKey } from './record.ts';

type Way = 'afresh' | 'parked' | 'interrupted';

/** The record in this run's hands; or, with nothing written, the one that it may not enter. */
export function enterHandoff(
  options: HandoffRunnerOptions,
  handoffId: string,
  owner: WorkflowOwnershipLease | undefined,
): Promise<EnteredRecord | HandoffRecord> {
  const { persistence, identity } = options.crypto;
  const key = handoffKey(identity.accountId, options.projectId, handoffId);
  return persistence.exclusive(key, async () => {
    const stored = await persistence.read<HandoffRecord>(key);
    unavailable.need(
      stored
        ? stored.version === 1 && stored.handoffId === handoffId
        : !(await readWaitList(options)).includes(handoffId),
    );
    await owner?.assertOwned();
    const way = stored ? await wayInto(stored, options, options.restoring?.canRestore) : 'afresh';
    if (stored && !way) return stored;

    const record: HandoffRecord = {
      ...(stored ?? { version: 1, handoffId, claimKey: randomUUID(), clientRequestId: randomUUID() }),
      operationId: randomUUID(),
      status: stored?.receipt ? 'completing' : 'claiming',
      recovering: way !== 'afresh',
      permissionRecovering: way === 'parked',
      retried: undefined,
    };
    await persistence.write(key, record);
    return new EnteredRecord(persistence, key, record);
  });
}

/**
 * How a handoff that has a record may be entered again, if at all: the one rule for who looks for work and for the run
 * itself. What is uncertain never is. Only a role whose stages outlive a restart can restore any.
 */
export async function wayInto(
  record: HandoffRecord,
  role: RoleOnDevice,
  canRestore: Restoring['canRestore'] | undefined,
): Promise<Way | undefined> {
  if (record.retried === 'over') return undefined;
  const { status, confirmedInput, leaseId, leaseUntil = 0 } = record;
  const isLeased = leaseUntil > timeOn(role);
  // "completing" is what a kill leaves during a delivery. The service takes the same receipt again.
  if (['claim_pending', 'completing', 'result_ready'].includes(status)) return 'afresh';
  if (status === 'needs_attention') return record.receipt && isLeased ? 'afresh' : undefined;
  if (!canRestore) return undefined;
  if (status === 'permission_suspended') return permissionWaitValid(record, role) ? 'parked' : undefined;
  if (status !== 'running' || !confirmedInput || !leaseId || !isLeased || record.renewalKey) return undefined;
  return (await canRestore(record.clientRequestId, leaseId, confirmedInput.claimDigest)) ? 'interrupted' : undefined;
}
