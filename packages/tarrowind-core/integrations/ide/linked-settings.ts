import { realpath } from 'node:fs/promises';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../files/bounded-reads.ts';

/**
 * Whether a file of settings is a link, as dotfile managers make them, to one that never mentions us. We read through a
 * link but never write through one, so any other is refused.
 */
export async function isLinkToForeignSettings(path: string, mentionsUs: (text: string) => boolean): Promise<boolean> {
  if (!(await linkStatus(path))?.isSymbolicLink()) return false;
  const target = await realpath(path).catch(() => undefined);
  if (!target) return true;
  const file = await readTextWithIdentity(target, MAX_METADATA_BYTES);
  return file !== null && !mentionsUs(file.text);
}
