import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { removeFolder } from '@tarrowind/shared/files/disk.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { countOf } from '../requests/fields.ts';
import { LOOKUP_FOLDER } from './lookup-markers.ts';
import { listPrivateFolder, RECORD_NAME, readUnexpired } from './private-files.ts';

const FILES_PER_PASS = 1024;
/** What nobody has touched for this long is no part of a write under way, or of a session that goes on. */
const ABANDONED_AFTER_MS = 24 * 60 * 60_000;

const TEMPORARY_NAME = /^[0-9a-f-]+\.json\.\d+\.[0-9a-f-]{36}\.tmp$/i;
const OWN_FILE_NAME = new RegExp(`${RECORD_NAME.source}|${TEMPORARY_NAME.source}`, 'i');

/**
 * Deletes the run files and markers that have expired or are damaged, and what would otherwise pile up for ever: the
 * marker folder of every session, and the temporary files of crashes. One at a time, since hooks need the disk too.
 */
export async function pruneExpiredStorage(storageFolder: string): Promise<void> {
  let budget = FILES_PER_PASS;
  for await (const folder of recordFolders(storageFolder)) {
    const names = await listPrivateFolder(folder, OWN_FILE_NAME);
    if (names.length === 0 && folder !== storageFolder) await removeIfAbandoned(folder, removeFolder);
    for (const name of names) {
      const path = join(folder, name);
      await (RECORD_NAME.test(name) ? removeIfExpired(path) : removeIfAbandoned(path, removeFile));
      if (--budget === 0) return;
    }
  }
}

async function* recordFolders(storageFolder: string): AsyncGenerator<string> {
  yield storageFolder;
  for (const shard of await pathsIn(join(storageFolder, LOOKUP_FOLDER), /^[0-9a-f]{2}$/i)) {
    yield* await pathsIn(shard, /^[0-9a-f]+$/i);
  }
}

async function pathsIn(folder: string, form: RegExp): Promise<string[]> {
  return (await listPrivateFolder(folder, form)).map((name) => join(folder, name));
}

async function removeIfExpired(path: string): Promise<void> {
  await readUnexpired(path, (value) => ({ expires_at: countOf(fieldsOf(value).expires_at) })).catch(() => {});
}

async function removeIfAbandoned(path: string, remove: (path: string) => Promise<unknown>): Promise<void> {
  try {
    if (Date.now() - (await lstat(path)).mtimeMs >= ABANDONED_AFTER_MS) await remove(path);
  } catch {
    // It has gone meanwhile, or the folder is in use again.
  }
}
