/** Reads of small files in folders that others may change at any moment. */
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { type FileIdentity, identityOf } from './entry-identity.ts';

export const MAX_JOURNAL_BYTES = 128 * 1024;
/** For launchers, manifests and the agents' configuration files. */
export const MAX_METADATA_BYTES = 2 * 1024 * 1024;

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
