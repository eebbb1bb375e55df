import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode } from '../../errors.ts';
import { linkStatus } from '../link-status.ts';
import { removeFile } from './remove-file.ts';

/**
 * Removes the files of a folder whose names pass the test, and tells how many. With an age it spares younger ones,
 * which may be part of a write under way.
 */
export async function removeLeftovers(
  folder: string,
  isLeftover: (name: string) => boolean,
  minAgeMs = Number.NEGATIVE_INFINITY,
): Promise<number> {
  const names = await readdir(folder).catch((error) => {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  });
  let removed = 0;
  for (const name of names.filter(isLeftover)) {
    const path = join(folder, name);
    const status = await linkStatus(path);
    if (status?.isFile() && Date.now() - Number(status.mtimeMs) >= minAgeMs && (await removeFile(path))) removed += 1;
  }
  return removed;
}
