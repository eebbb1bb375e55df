/** The paths that a model may read in the user's own project folder. */
import { realpath } from 'node:fs/promises';
import { FileRefusal } from './file-refusal.ts';
import { isRelativePathText } from './repo-paths.ts';
import { isExcludedProjectName } from './visible-names.ts';

export const LINKED_PROJECT_PATH = 'Linked paths are not available.';

/** The canonical root and the path below it, for `open-inside.ts`, which refuses the links. */
export async function projectPath(
  root: string,
  path: unknown,
  rootAllowed = false,
): Promise<{ root: string; path: string }> {
  if (!isRelativePathText(path)) throw new FileRefusal('Use a project-relative path.');
  const names = rootAllowed && path === '.' ? [] : path.split('/');
  if (names.some((name) => name === '' || isExcludedProjectName(name))) {
    throw new FileRefusal('This path is excluded. Hidden, dependency and secret files are not available.');
  }
  return { root: await realpath(root), path: names.join('/') };
}
