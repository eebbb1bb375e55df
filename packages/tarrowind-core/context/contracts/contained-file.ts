import type { BigIntStats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import { dirname } from 'node:path';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isSameFile } from '@tarrowind/shared/files/link-status.ts';
import { samePath } from '@tarrowind/shared/files/paths.ts';

/**
 * Reads a small text file that must lie directly in a folder. A checkout is not to be trusted: a link or a swap under
 * way could make another file of the user's leave the computer. So it is stricter than `readSeenFile`, and says what is
 * wrong: a failure's message continues the file's name.
 */
export async function readContainedFile(path: string, folder: string, limit: number): Promise<Buffer> {
  const seen = await lstat(path, { bigint: true });
  if (!seen.isFile()) throw new Error('must be a regular, non-symlink file');
  if (seen.size > limit) throw new Error(`exceeds ${limit} bytes`);
  if (!(await liesDirectlyIn(path, folder))) throw new Error('resolves outside its expected directory');

  const isAsSeen = (now: BigIntStats) =>
    now.isFile() && isSameFile(now, seen) && now.size === seen.size && now.mtimeNs === seen.mtimeNs;
  await using file = await openNoFollow(path);
  if (!isAsSeen(await file.stat({ bigint: true }))) throw new Error('changed while it was being opened');
  const bytes = await file.readFile();
  if (bytes.length > limit) throw new Error(`exceeds ${limit} bytes`);
  if (bytes.includes(0)) throw new Error('contains a NUL byte');
  const afterwards = [await file.stat({ bigint: true }), await lstat(path, { bigint: true })];
  if (!afterwards.every(isAsSeen)) throw new Error('changed while it was being read');
  return bytes;
}

/** With the links of both resolved. */
export async function liesDirectlyIn(path: string, folder: string): Promise<boolean> {
  return samePath(dirname(await realpath(path)), await realpath(folder));
}
