import { dirname } from 'node:path';
import { errorCode } from '../errors.ts';
import { makeFolder } from './disk.ts';

/** Makes a folder and its missing parents, open to their owner only unless a mode is given. */
export async function ensureFolder(path: string, mode = 0o700): Promise<void> {
  try {
    await makeUnlessPresent(path, mode);
  } catch (error) {
    if (errorCode(error) !== 'ENOENT' || dirname(path) === path) throw error;
    await ensureFolder(dirname(path), mode);
    await makeUnlessPresent(path, mode);
  }
}

async function makeUnlessPresent(path: string, mode: number): Promise<void> {
  try {
    await makeFolder(path, mode);
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
