/** Decides from a handoff's record whether a run may go on with it. What is uncertain is never entered again. */
import { randomUUID } from 'node:crypto';
import type { WorkflowOwnershipLease } from '../../agent/service/workflow/saved-stages.ts';
import { unavailable } from '../refusals.ts';
import { type HandoffRunnerOptions, timeOn } from './options.ts';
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
    const way = stored ? await wayInto(stored, options, owner) : 'afresh';
    if (stored && !way) return stored;

    const record: HandoffRecord = {
      ...(stored ?? { version: 1, handoffId, claimKey: randomUUID(), clientRequestId: randomUUID() }),
      operationId: randomUUID(),
      status: stored?.receipt ? 'completing' : 'claiming',
      recovering: way !== 'afresh',
      permissionRecovering: way === 'parked',
    };
    await persistence.write(key, record);
    return new EnteredRecord(persistence, key, record);
  });
}

async function wayInto(
  record: HandoffRecord,
  options: HandoffRunnerOptions,
  owner: WorkflowOwnershipLease | undefined,
): Promise<Way | undefined> {
  const { status, confirmedInput, leaseId, leaseUntil = 0 } = record;
  if (status === 'claim_pending' || status === 'result_ready' || (status === 'needs_attention' && record.receipt))
    return 'afresh';
  if (!owner) return undefined;
  await owner.assertOwned();
  if (status === 'permission_suspended') return permissionWaitValid(record, options) ? 'parked' : undefined;
  if (status !== 'running' || !confirmedInput || !leaseId || leaseUntil <= timeOn(options) || record.renewalKey)
    return undefined;
  return (await options.restoring?.canRestore(record.clientRequestId, leaseId, confirmedInput.claimDigest))
    ? 'interrupted'
    : undefined;
}
