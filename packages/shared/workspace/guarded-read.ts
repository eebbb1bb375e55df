/** Looks at entries of a folder that we don't control: no link is followed, and a swap under way is noticed. */
import { type BigIntStats, constants } from 'node:fs';
import { access, open, realpath } from 'node:fs/promises';
import { isSameFile, linkStatus } from '../files/link-status.ts';

const MAX_BYTES = 8192;

export type GuardedRead = { kind: 'ok'; text: string } | { kind: 'missing' | 'invalid' };

/** Reads a small regular file of text, of at most 8 KiB unless told otherwise. Never fails. */
export async function readBoundedFileNoFollow(path: string, maxBytes = MAX_BYTES): Promise<GuardedRead> {
  try {
    const seen = await linkStatus(path);
    if (!seen) return { kind: 'missing' };
    const bytes = seen.isFile() && seen.size <= maxBytes ? await readUnchanged(path, seen) : undefined;
    return bytes && !bytes.includes(0) ? { kind: 'ok', text: bytes.toString('utf8') } : { kind: 'invalid' };
  } catch {
    return { kind: 'invalid' };
  }
}

async function readUnchanged(path: string, seen: BigIntStats): Promise<Buffer | undefined> {
  const isUnchanged = (now: BigIntStats | undefined) =>
    now?.isFile() && isSameFile(now, seen) && now.size === seen.size;
  // Without O_NONBLOCK, a pipe swapped in since the first look would hold the open for ever.
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  if (!isUnchanged(await file.stat({ bigint: true }))) return undefined;
  const bytes = await file.readFile();
  const afterwards = await Promise.all([file.stat({ bigint: true }), linkStatus(path)]);
  return afterwards.every(isUnchanged) && bytes.length === Number(seen.size) ? bytes : undefined;
}

/** The real path of a folder that is no link itself and that we may list and enter. Never fails. */
export async function verifiedRealDirectory(path: string): Promise<string | undefined> {
  try {
    const seen = await linkStatus(path);
    if (!seen?.isDirectory()) return undefined;
    await access(path, constants.R_OK | constants.X_OK);
    const real = await realpath(path);
    const now = await linkStatus(path);
    return now?.isDirectory() && isSameFile(now, seen) ? real : undefined;
  } catch {
    return undefined;
  }
}
