import type { Dirent } from 'node:fs';
import { opendir } from 'node:fs/promises';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
import { PathFailure } from '../../../files/path-failure.ts';

const MAX_ENTRIES = 256;

/** The entries of one of Cursor's cache folders, by name; null when it is missing. Its refusals begin with the texts. */
export async function listCacheFolder(path: string, unsafe: string, tooLarge: string): Promise<Dirent[] | null> {
  const status = await linkStatus(path);
  if (!status) return null;
  if (!status.isDirectory()) throw new PathFailure(unsafe, path);
  const entries: Dirent[] = [];
  for await (const entry of await opendir(path)) {
    if (entries.push(entry) > MAX_ENTRIES) throw new PathFailure(tooLarge, path);
  }
  return entries.sort((a, b) => compareCodeUnits(a.name, b.name));
}
