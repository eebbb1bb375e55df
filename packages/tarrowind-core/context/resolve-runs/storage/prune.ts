import { join } from 'node:path';
import { countOf, fieldsOf } from '../requests/fields.ts';
import { LOOKUP_FOLDER } from './lookup-markers.ts';
import { listPrivateFolder, RECORD_NAME, readUnexpired } from './private-files.ts';

const FILES_PER_PASS = 1024;

/** Deletes the run files and markers that have expired or are damaged. One at a time, since hooks need the disk too. */
export async function pruneExpiredStorage(storageFolder: string): Promise<void> {
  let budget = FILES_PER_PASS;
  for await (const path of storedFiles(storageFolder)) {
    await readUnexpired(path, (value) => ({ expires_at: countOf(fieldsOf(value).expires_at) })).catch(() => {});
    if (--budget === 0) return;
  }
}

async function* storedFiles(storageFolder: string): AsyncGenerator<string> {
  yield* await pathsIn(storageFolder, RECORD_NAME);
  for (const shard of await pathsIn(join(storageFolder, LOOKUP_FOLDER), /^[0-9a-f]{2}$/i)) {
    for (const bucket of await pathsIn(shard, /^[0-9a-f]+$/i)) yield* await pathsIn(bucket, RECORD_NAME);
  }
}

async function pathsIn(folder: string, form: RegExp): Promise<string[]> {
  return (await listPrivateFolder(folder, form)).map((name) => join(folder, name));
}
