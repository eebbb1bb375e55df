import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { isBeforeLastBoot, isProcessId } from '@tarrowind/shared/process-id.ts';

const MAX_LOCK_BYTES = 4096;

export interface OwnerLockRecord {
  schemaVersion: 1;
  pid: number;
  /** Chosen anew for each claim, since process ids come round again. */
  token: string;
  createdAt: string;
}

/** What a lock file holds. Never fails: whatever is there but is no sound record is "invalid". */
export async function readOwnerLock(path: string): Promise<OwnerLockRecord | 'missing' | 'invalid'> {
  const file = await readBoundedFileNoFollow(path, MAX_LOCK_BYTES);
  if (file.kind !== 'ok') return file.kind;
  const value = parseJson(file.text);
  return isOwnerLockRecord(value) ? value : 'invalid';
}

/** Whether a lock file holds this very claim. */
export async function holdsClaim(path: string, claim: OwnerLockRecord): Promise<boolean> {
  const found = await readOwnerLock(path);
  return typeof found === 'object' && found.pid === claim.pid && found.token === claim.token;
}

/**
 * Whether a record dates from before the computer last started, so that its pid is now somebody else's. It also looks
 * so when the clock was set since.
 */
export function isStale(record: OwnerLockRecord): boolean {
  return isBeforeLastBoot(Date.parse(record.createdAt));
}

function isOwnerLockRecord(value: unknown): value is OwnerLockRecord {
  return (
    isRecord(value) &&
    value.schemaVersion === 1 &&
    isProcessId(value.pid) &&
    typeof value.token === 'string' &&
    /^[0-9a-f]{32}$/.test(value.token) &&
    typeof value.createdAt === 'string' &&
    !Number.isNaN(Date.parse(value.createdAt))
  );
}
