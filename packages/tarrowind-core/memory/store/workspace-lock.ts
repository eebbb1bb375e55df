/** Lets one pass or one change at a time touch a workspace's state, across processes. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { fileAgeOf } from '@tarrowind/shared/age.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { makeFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isProcessAlive, isProcessId } from '@tarrowind/shared/process-id.ts';
import { keepOutOfGit } from '@tarrowind/shared/workspace/keep-out-of-git.ts';
import { refuseLink } from './own-files.ts';

const STALE_MS = 10 * 60_000;
/** Each write to the service renews the lock, and none should wait for the disk. */
const RENEWED_AFTER_MS = 60_000;

export class FerylSyncBusyError extends Failure {
  override readonly name = 'FerylSyncBusyError';
  readonly code = 'feryl_sync_busy';

  constructor() {
    super(memoryFailures.busy);
  }
}

export interface WorkspaceLock {
  /** Keeps a long pass from being taken for dead. Fails with `FerylSyncBusyError` when another has the lock by now. */
  renew(): Promise<void>;
  /** Leaves a later holder's lock alone. */
  release(): Promise<void>;
}

/** Fails with `FerylSyncBusyError` while another holds it. */
export async function acquireMemorySyncLock(ferylRoot: string): Promise<WorkspaceLock> {
  const parent = join(ferylRoot, '.vextal');
  const folder = join(parent, 'feryl-agents.lock');
  const ownerFile = join(folder, 'owner.json');
  const token = randomUUID();
  const owner = () => JSON.stringify({ pid: process.pid, at: Date.now(), token });

  async function claim(): Promise<boolean> {
    try {
      await makeFolder(folder);
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return false;
      throw error;
    }
    try {
      // Left empty by a power cut, it would keep everybody out for ten minutes.
      await writeFlushedFile(ownerFile, owner());
      return true;
    } catch (error) {
      if (errorCode(error) === 'EEXIST') return false;
      // A folder without an owner would keep everybody out for ten minutes.
      await removeTree(folder).catch(() => {});
      throw error;
    }
  }

  /** Undefined once it is another's. */
  async function renewedAt(): Promise<number | undefined> {
    const stored = await readJsonFile(ownerFile);
    return isRecord(stored) && stored.token === token ? Number(stored.at) : undefined;
  }

  await refuseLink(parent);
  // Without its parents: a checkout that was deleted must not come back.
  await makeFolder(parent).catch((error) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  // First, or Git sees the lock for as long as the first pass takes.
  await keepOutOfGit(parent);
  if (!(await claim())) {
    if (!(await isStale(folder, ownerFile))) throw new FerylSyncBusyError();
    await removeTree(folder);
    if (!(await claim())) throw new FerylSyncBusyError();
  }
  return {
    async renew() {
      const at = await renewedAt();
      if (at === undefined) throw new FerylSyncBusyError();
      if (fileAgeOf(at) > RENEWED_AFTER_MS) await replaceFile(ownerFile, owner());
    },
    async release() {
      if ((await renewedAt()) !== undefined) await removeTree(folder);
    },
  };
}

async function isStale(folder: string, ownerFile: string): Promise<boolean> {
  const owner = await readJsonFile(ownerFile);
  if (!isRecord(owner)) {
    const status = await linkStatus(folder).catch(() => undefined);
    return !status || fileAgeOf(status.mtimeMs) > STALE_MS;
  }
  const { pid, at } = owner;
  return !isProcessId(pid) || !isProcessAlive(pid) || typeof at !== 'number' || fileAgeOf(at) > STALE_MS;
}
