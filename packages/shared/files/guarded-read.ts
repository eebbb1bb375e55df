/** Looks at entries of folders that others may change at any moment: no link is followed, and a swap under way is noticed. */
import { type BigIntStats, constants } from 'node:fs';
import { access, type FileHandle, open, realpath } from 'node:fs/promises';
import { isSameFile, linkStatus } from './link-status.ts';

const MAX_BYTES = 8192;

export type GuardedRead = { kind: 'ok'; text: string } | { kind: 'missing' | 'invalid' };

/** Opens for reading what lies at the path itself. Look first, and again at what was opened: it may be no file. */
export function openNoFollow(path: string): Promise<FileHandle> {
  // Without O_NONBLOCK, a pipe swapped in since the first look would hold the open for ever.
  return open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
}

/**
 * The bytes of the very file whose status was `seen`, or null when it is another by now or has changed its size.
 * Never reads more than that size and a byte.
 */
export async function readSeenFile(path: string, seen: BigIntStats): Promise<Buffer | null> {
  const isUnchanged = (now: BigIntStats | undefined) =>
    now?.isFile() && isSameFile(now, seen) && now.size === seen.size;
  await using file = await openNoFollow(path);
  if (!isUnchanged(await file.stat({ bigint: true }))) return null;
  const size = Number(seen.size);
  const room = Buffer.alloc(size + 1);
  let filled = 0;
  do {
    const { bytesRead } = await file.read(room, filled, room.length - filled, filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  } while (filled < size);
  return filled === size && isUnchanged(await linkStatus(path)) ? room.subarray(0, size) : null;
}

/** Reads a small regular file of text, of at most 8 KiB unless told otherwise. Never fails. */
export async function readBoundedFileNoFollow(path: string, maxBytes = MAX_BYTES): Promise<GuardedRead> {
  try {
    const seen = await linkStatus(path);
    if (!seen) return { kind: 'missing' };
    const bytes = seen.isFile() && seen.size <= maxBytes ? await readSeenFile(path, seen) : null;
    return bytes && !bytes.includes(0) ? { kind: 'ok', text: bytes.toString('utf8') } : { kind: 'invalid' };
  } catch {
    return { kind: 'invalid' };
  }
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
