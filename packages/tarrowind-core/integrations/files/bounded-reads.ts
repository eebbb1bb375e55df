/** Reads of small files in folders that others may change at any moment. */
import { type BigIntStats, constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { type FileIdentity, identityOf } from './entry-identity.ts';

export const MAX_JOURNAL_BYTES = 128 * 1024;
/** For launchers, manifests and the agents' configuration files. */
export const MAX_METADATA_BYTES = 2 * 1024 * 1024;

/**
 * The bytes of the very file whose status was `seen`, or null when it is another by now or has changed its size.
 * Never reads more than that size and a byte.
 */
export async function readSeenFile(path: string, seen: BigIntStats): Promise<Buffer | null> {
  const isUnchanged = (now: BigIntStats | undefined) =>
    now?.isFile() && isSameFile(now, seen) && now.size === seen.size;
  // Without O_NONBLOCK, a pipe swapped in since the first look would hold the open for ever.
  await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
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

/** The text of a regular file that is small enough, with the identity of the file that was read. Never fails. */
export async function readTextWithIdentity(
  path: string,
  maxBytes: number,
): Promise<({ text: string } & FileIdentity) | null> {
  try {
    const seen = await linkStatus(path);
    if (!seen?.isFile() || seen.size > maxBytes) return null;
    const bytes = await readSeenFile(path, seen);
    return bytes && { text: bytes.toString('utf8'), ...identityOf(seen) };
  } catch {
    return null;
  }
}

/** The text of a regular file that must be there, and neither empty nor too large. */
export async function readSafeTextFile(path: string, maxBytes: number, label: string): Promise<string> {
  const seen = await linkStatus(path);
  if (!seen) throw new Error(`${label} is missing`);
  if (!seen.isFile() || seen.size === 0n || seen.size > maxBytes) {
    throw new Error(`${label} is not a safe regular file`);
  }
  const read = await readTextWithIdentity(path, maxBytes);
  if (!read) throw new Error(`${label} changed while it was being read`);
  return read.text;
}
