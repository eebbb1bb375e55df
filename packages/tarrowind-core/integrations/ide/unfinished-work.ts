import { readdir } from 'node:fs/promises';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';

/**
 * False only if a folder of ours surely holds nothing to recover: journals, and all that is moved aside under them,
 * have hidden names. The app inspects all day, and so seldom has to load what reads and settles them.
 */
export async function mayHoldUnfinishedWork(folder: string): Promise<boolean> {
  const status = await linkStatus(folder);
  if (!status) return false;
  return !status.isDirectory() || (await readdir(folder)).some((name) => name.startsWith('.'));
}
