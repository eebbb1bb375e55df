/** Every step of a handoff that reaches outside is noted here first, so that a crash leaves a state that the next run knows. */
import type { Persistence } from '../../devices/sealed/crypto-context.ts';
import type { GrantedChildBinding } from '../children/granted/mailbox.ts';
import { unavailable } from '../refusals.ts';
import type { StepOutput } from '../results/check-step-result.ts';
import type { RunProgress } from '../results/run-progress.ts';
import type { RoleOnDevice } from './options.ts';

export type HandoffStatus =
  | 'claim_pending'
  | 'claiming'
  | 'running'
  | 'permission_suspended'
  | 'completing'
  | 'result_ready'
  | 'needs_attention'
  | 'completed';
export type AttentionReason = 'permission_wait_expired' | 'lease_lost' | 'stopped';

export interface ConfirmedInput {
  claimDigest: string;
  authorityDigest: string;
  input: Record<string, unknown>;
}

export interface PermissionWait {
  version: 1;
  status: 'waiting' | 'started';
  runId: string;
  leaseId: string;
  claimDigest: string;
  authorityDigest: string;
  approvalId: string;
  approvalDigest: string;
  deviceId: string;
  deviceEpoch: number;
  deadline: number;
  expiredAt?: number;
}

export interface HandoffRecord extends RunProgress {
  version: 1;
  handoffId: string;
  /** Every claim sends it, and gets the same lease back. */
  claimKey: string;
  /** The id of the agent's run. */
  clientRequestId: string;
  /** New for every run of the handoff: an earlier one can then write no more. */
  operationId: string;
  status: HandoffStatus;
  recovering: boolean;
  permissionRecovering: boolean;
  leaseId?: string;
  leaseUntil?: number;
  /** While a renewal is under way. */
  renewalKey?: string | undefined;
  nativeGrant?: GrantedChildBinding;
  /** The sealed input opens only once. */
  confirmedInput?: ConfirmedInput;
  permissionWait?: PermissionWait;
  receipt?: { output: StepOutput; citations: [] };
  attentionReason?: AttentionReason | undefined;
  /** A stop or a quit ended it, not a failure. */
  interrupted?: boolean;
  /** Since this one failed, the user has told the role to go on; or its workflow is over, and it is never entered again. */
  retried?: true | 'over' | undefined;
}

export function handoffKey(accountId: string, projectId: string, handoffId: string): string {
  return `native-agent:workflow:${accountId}:${projectId}:${handoffId}`;
}

/** Null unless there is a record of this handoff, in a form that this version knows. */
export async function readHandoff(
  { crypto, projectId }: Pick<RoleOnDevice, 'crypto' | 'projectId'>,
  handoffId: string,
): Promise<HandoffRecord | null> {
  const record = await crypto.persistence.read<HandoffRecord>(
    handoffKey(crypto.identity.accountId, projectId, handoffId),
  );
  return record?.version === 1 && record.handoffId === handoffId ? record : null;
}

/** The role then waits for this handoff no more. */
export function markRetried(
  { persistence, identity }: RoleOnDevice['crypto'],
  projectId: string,
  handoffId: string,
  retried: true | 'over',
) {
  const key = handoffKey(identity.accountId, projectId, handoffId);
  return persistence.exclusive(key, async () => {
    const record = await persistence.read<HandoffRecord>(key);
    if (record && !record.retried) await persistence.write(key, { ...record, retried });
  });
}

/** A handoff's record in the hands of the one run that entered it. */
export class EnteredRecord {
  readonly #persistence: Persistence;
  readonly #key: string;
  /** As this run last wrote it. */
  current: HandoffRecord;

  constructor(persistence: Persistence, key: string, record: HandoffRecord) {
    this.#persistence = persistence;
    this.#key = key;
    this.current = record;
  }

  /** Refuses when another run has entered since. */
  async read(): Promise<HandoffRecord> {
    const record = await this.#persistence.read<HandoffRecord>(this.#key);
    unavailable.need(record?.operationId === this.current.operationId);
    return record;
  }

  set(changes: Partial<HandoffRecord>): Promise<void> {
    return this.#persistence.exclusive(this.#key, async () => {
      const record = { ...(await this.read()), ...changes };
      await this.#persistence.write(this.#key, record);
      this.current = record;
    });
  }
}
