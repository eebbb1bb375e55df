/** What a walk through a coding folder looks at. */
import type { Dirent } from 'node:fs';
import { isScopeExclusion } from '../project-files/repo-paths.ts';

export const MAX_FOLDER_DEPTH = 20;

/** Files and folders, but neither git's state, dependencies nor links. */
export function isWalked(entry: Dirent): boolean {
  return (entry.isFile() || entry.isDirectory()) && entry.name !== 'node_modules' && !isScopeExclusion(entry.name);
}
