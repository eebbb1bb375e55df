import { stat } from 'node:fs/promises';
import { errorCode } from '../errors.ts';

/** Whether nothing lies at a path. When that cannot be told, as behind a folder that we may not enter, it fails. */
export async function isMissing(path: string): Promise<boolean> {
  try {
    await stat(path);
    return false;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return true;
    throw error;
  }
}
