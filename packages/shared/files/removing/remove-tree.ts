import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../errors.ts';
import { removeFolder, unlink } from '../disk.ts';
import { linkStatus } from '../link-status.ts';

/** Removes a file, or a folder with all in it, entry by entry. Links are removed, not followed; gone already is fine. */
export async function removeTree(path: string): Promise<void> {
  const status = await linkStatus(path);
  if (!status) return;
  try {
    if (!status.isDirectory()) {
      await unlink(path);
      return;
    }
    for (const name of await readdir(path)) await removeTree(join(path, name));
    await removeFolder(path);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error;
  }
}
