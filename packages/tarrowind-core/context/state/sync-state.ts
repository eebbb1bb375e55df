/** `state.json`: what was last synced of each document file. Other programs of the service change it too. */
import { stat } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileAgeOf } from '@tarrowind/shared/age.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { makeFolder, removeFolder } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { writeStateFile } from './state-file.ts';

export interface SyncedDocumentEntry {
  document_id: string;
  version_id: string;
  version_number: number;
  /** The SHA-256 of the file's text as the last sync left it. */
  content_hash: string;
  last_synced_at: string;
  scope: string;
  kind: string;
  /** The file holds keys that the service was not sent. */
  redacted?: boolean;
}

/** Members that are not named here are carried through every update. */
export interface SyncState {
  /** By the file's path below an agent's home, such as "plans/<file name>". Other writers' fields are unchecked. */
  documents: Record<string, SyncedDocumentEntry>;
  /** By absolute path: the plan files that another program is about to push. */
  plan_push_queue?: Record<string, unknown>;
  /** By session id, as another program recorded them. */
  session_features?: Record<string, unknown>;
}

export const PLAN_KEY_PREFIX = 'plans/';

const LOCK_STALE_MS = 2000;
const LOCK_WAIT_MS = 2000;
const LOCK_RETRY_MS = 50;

const statePath = () => userConfigPath('state.json');
const lockPath = () => `${statePath()}.lock`;
const updates = new SerialQueue();

/** A state of the caller's own; an empty one when the file is missing or malformed. */
export async function readSyncState(): Promise<SyncState> {
  const stored = await readJsonFile(statePath());
  if (!isRecord(stored)) return { documents: {} };
  const entries = Object.entries(fieldsOf(stored.documents));
  const documents = Object.fromEntries(entries.filter(([key, entry]) => isUsable(key, entry)));
  return { ...stored, documents: documents as SyncState['documents'] };
}

/** Applies a change to a fresh read and writes it. The lock is advisory: after two seconds it goes ahead without. */
export function updateSyncState(change: (state: SyncState) => void): Promise<SyncState> {
  return updates.run(async () => {
    const locked = await acquireSyncStateLock();
    try {
      return await changeFile(change);
    } finally {
      if (locked) await releaseSyncStateLock();
    }
  });
}

async function changeFile(change: (state: SyncState) => void): Promise<SyncState> {
  const found = await versionOfFile();
  const state = await readSyncState();
  change(state);
  let isOvertaken = false;
  // The disk may take longer than others wait for the lock.
  const beforeCommit = async () => {
    isOvertaken = (await versionOfFile()) !== found;
    if (isOvertaken) throw new Error('the state was changed meanwhile');
  };
  try {
    await writeStateFile(statePath(), state, { beforeCommit });
    return state;
  } catch (error) {
    if (!isOvertaken) throw error;
    return changeFile(change);
  }
}

async function versionOfFile(): Promise<string> {
  const status = await linkStatus(statePath());
  return `${status?.ino} ${status?.mtimeNs}`;
}

/** A plan's entry that names no document counts as lost, so that a pull writes it anew. */
function isUsable(key: string, entry: unknown): boolean {
  if (!isRecord(entry)) return false;
  return !key.startsWith(PLAN_KEY_PREFIX) || (typeof entry.document_id === 'string' && entry.document_id !== '');
}

async function acquireSyncStateLock(): Promise<boolean> {
  const deadline = performance.now() + LOCK_WAIT_MS;
  await ensureFolder(userConfigPath()).catch(() => {});
  do {
    try {
      await makeFolder(lockPath());
      return true;
    } catch {
      const holder = await stat(lockPath()).catch(() => undefined);
      if (!holder) continue;
      if (fileAgeOf(holder.mtimeMs) > LOCK_STALE_MS) await releaseSyncStateLock();
      else await sleep(LOCK_RETRY_MS);
    }
  } while (performance.now() < deadline);
  return false;
}

async function releaseSyncStateLock(): Promise<void> {
  await removeFolder(lockPath()).catch(() => {});
}
