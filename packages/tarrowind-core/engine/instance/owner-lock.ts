/**
 * A lock file that one process owns at a time and that outlives no owner. A hard link is the one atomic step: a claim
 * is written whole under another name first, so the lock is never seen half-written.
 */
import { randomBytes } from 'node:crypto';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { link, unlink } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isProcessAlive } from '@tarrowind/shared/process-id.ts';
import { holdsClaim, isStale, type OwnerLockRecord, readOwnerLock } from './lock-record.ts';

const MAX_CLAIM_ATTEMPTS = 4;
const PAUSE_AFTER_FAILED_RETIRE_MS = 20;
const SETTLE_MS = 500;
const SETTLE_STEP_MS = 10;

export interface InstanceLease {
  readonly lockPath: string;
  readonly pid: number;
  readonly token: string;
  /** Fails unless this process still owns the lock. Ask before an effect that only the owner may cause. */
  readonly assertOwned: () => Promise<void>;
  /** Gives the lock up. Does nothing the second time. */
  readonly release: () => Promise<void>;
}

export type Claim =
  | { kind: 'acquired'; lease: InstanceLease; deadOwnerPid: number | undefined }
  | { kind: 'occupied'; owner: OwnerLockRecord };

/** The tokens of this process's own locks. They are its own whatever their dates say: the clock may have been set. */
const held = new Set<string>();

/** Takes a lock, from a dead owner too, or gives undefined while a live one holds it. */
export async function acquireOwnerLock(lockPath: string): Promise<InstanceLease | undefined> {
  await ensureFolder(dirname(lockPath));
  const claim = await claimOwnerLock(lockPath);
  return claim.kind === 'acquired' ? claim.lease : undefined;
}

/** `answers` tells whether an owner shows signs of life, for a lock that looks older than the computer's last start. */
export async function claimOwnerLock(
  lockPath: string,
  answers: (owner: OwnerLockRecord) => Promise<boolean> = async () => false,
): Promise<Claim> {
  let deadOwnerPid: number | undefined;
  for (let attempt = 0; attempt < MAX_CLAIM_ATTEMPTS; attempt++) {
    const record = newRecord();
    if (await placeClaim(lockPath, record)) return { kind: 'acquired', lease: leaseOf(lockPath, record), deadOwnerPid };

    const owner = await readSettledLock(lockPath);
    if (!owner) continue;
    if (isProcessAlive(owner.pid) && (held.has(owner.token) || !isStale(owner) || (await answers(owner)))) {
      return { kind: 'occupied', owner };
    }
    // Whoever ends up removing its lock, this owner is proven dead.
    deadOwnerPid = owner.pid;
    if (!(await retireInTurn(lockPath, owner))) await sleep(PAUSE_AFTER_FAILED_RETIRE_MS);
  }
  throw new Error('Tarrowind ownership changed repeatedly during startup; try again');
}

function newRecord(): OwnerLockRecord {
  const token = randomBytes(16).toString('hex');
  return { schemaVersion: 1, pid: process.pid, token, createdAt: new Date().toISOString() };
}

/** Whether the record became the lock; false when there is one already. */
async function placeClaim(lockPath: string, record: OwnerLockRecord): Promise<boolean> {
  const claimPath = `${lockPath}.claim-${record.pid}-${record.token}`;
  try {
    // A lock left empty by a power cut would refuse every later start.
    await writeFlushedFile(claimPath, JSON.stringify(record));
    await link(claimPath, lockPath);
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  } finally {
    await unlink(claimPath).catch(() => {});
  }
}

/** The lock's record, or undefined when its owner has given it up meanwhile. */
async function readSettledLock(lockPath: string): Promise<OwnerLockRecord | undefined> {
  for (let waited = 0; waited <= SETTLE_MS; waited += SETTLE_STEP_MS) {
    const found = await readOwnerLock(lockPath);
    if (found !== 'invalid') return found === 'missing' ? undefined : found;
    await sleep(SETTLE_STEP_MS);
  }
  throw new Error(`Tarrowind ownership lock ${lockPath} is incomplete or unsafe; refusing concurrent startup`);
}

/**
 * Checking and removing are two steps: of two who retire a dead owner's lock side by side, the slower could remove the
 * lock that the faster has just claimed. So they take turns, by a lock of the same kind that is named after the dead
 * claim. Its holder may stall for any time; only its death hands the turn on.
 */
async function retireInTurn(lockPath: string, dead: OwnerLockRecord): Promise<boolean> {
  const turnPath = join(dirname(lockPath), `retiring-${dead.token}`);
  if ((await claimOwnerLock(turnPath)).kind === 'occupied') {
    await waitWhileHeld(lockPath, dead);
    return false;
  }
  try {
    return await retire(lockPath, dead);
  } finally {
    await unlink(turnPath).catch(() => {});
  }
}

async function waitWhileHeld(lockPath: string, claim: OwnerLockRecord): Promise<void> {
  for (let waited = 0; waited < SETTLE_MS && (await holdsClaim(lockPath, claim)); waited += SETTLE_STEP_MS) {
    await sleep(SETTLE_STEP_MS);
  }
}

/**
 * Removes the lock if it is still the expected claim. The retired link pins the file that is meant. It stays, and a
 * start on a later day clears it away.
 */
async function retire(lockPath: string, expected: OwnerLockRecord): Promise<boolean> {
  const retiredPath = `${lockPath}.retired-${expected.token}`;
  try {
    await link(lockPath, retiredPath);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'EPERM') return false;
    if (code !== 'EEXIST') throw error;
  }
  const [lock, retired] = await Promise.all([linkStatus(lockPath), linkStatus(retiredPath)]);
  if (!lock?.isFile() || !retired || !isSameFile(lock, retired)) return false;
  if (!(await holdsClaim(retiredPath, expected)) || !(await holdsClaim(lockPath, expected))) return false;
  return removeFile(lockPath);
}

function leaseOf(lockPath: string, record: OwnerLockRecord): InstanceLease {
  let released = false;
  held.add(record.token);
  return Object.freeze({
    lockPath,
    pid: record.pid,
    token: record.token,
    async assertOwned() {
      const owned = !released && record.pid === process.pid && (await holdsClaim(lockPath, record));
      if (!owned) throw new Error('Tarrowind execution ownership changed');
    },
    async release() {
      if (released) return;
      if (!(await retire(lockPath, record))) {
        throw new Error('Tarrowind ownership lock is no longer owned by this process token');
      }
      released = true;
      held.delete(record.token);
    },
  });
}
