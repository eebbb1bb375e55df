import { errorCode } from '../errors.ts';
import { link, rename, unlink } from './disk.ts';
import { linkStatus } from './link-status.ts';

/** How a file system says that it has no hard links, or none for this file. */
const NO_LINKS = new Set<string | undefined>(['EPERM', 'ENOTSUP', 'ENOSYS', 'EISDIR']);

/**
 * Moves a file to a name that is free, and tells whether it was. Unlike a look and then a rename, it cannot replace a
 * file that someone writes in between. A kill may leave the file under both names.
 */
export async function moveUnlessTaken(from: string, to: string): Promise<boolean> {
  // Some systems would give the second name to what a symbolic link leads to.
  if ((await linkStatus(from))?.isSymbolicLink()) return lookAndRename(from, to);
  try {
    await link(from, to);
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    if (!NO_LINKS.has(errorCode(error))) throw error;
    return lookAndRename(from, to);
  }
  await unlink(from);
  return true;
}

async function lookAndRename(from: string, to: string): Promise<boolean> {
  const isFree = async () => !(await linkStatus(to));
  return (await isFree()) && rename(from, to, isFree);
}
