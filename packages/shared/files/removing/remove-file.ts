import { errorCode } from '../../errors.ts';
import { type MayRetry, unlink } from '../disk.ts';

/** Removes a file, and tells whether it did: there may be none, or `mayRetry` calls it off while the file is held open. */
export async function removeFile(path: string, mayRetry?: MayRetry): Promise<boolean> {
  try {
    return await unlink(path, mayRetry);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
