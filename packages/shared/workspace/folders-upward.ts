import { dirname } from 'node:path';

const MAX_FOLDERS = 64;

/** An absolute folder and its ancestors, nearest first: up to the file system's root, but `limit` at most. */
export function foldersUpward(start: string, limit = MAX_FOLDERS): string[] {
  const folders = [start];
  for (let folder = start; folders.length < limit && dirname(folder) !== folder; ) {
    folder = dirname(folder);
    folders.push(folder);
  }
  return folders;
}
