import { errorCode } from '../../errors.ts';
import { unlink } from '../disk.ts';

/** Removes a file, and tells whether there was one. */
export async function removeFile(path: string): Promise<boolean> {
  try {
    await unlink(path);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
