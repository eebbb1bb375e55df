/** What the text of a path below a root may be. */
import { FileRefusal } from './file-refusal.ts';

const MAX_PATH_LENGTH = 4096;
const MAX_SAVED_PATH_LENGTH = 500;
/** Windows takes a name with dots and spaces at its end for the name without them. */
const SCOPE_EXCLUSION = /^\.(git|vextal-native-agent)[. ]*$/i;

/** Whether a value is a relative path that means the same on every system. */
export function isRelativePathText(path: unknown): path is string {
  // Half a surrogate pair would reach the disk as another name.
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  return typeof path === 'string' && path.length <= MAX_PATH_LENGTH && !/^\/|[\\:\x00-\x1f\p{Cs}]/u.test(path);
}

export function isScopeExclusion(name: string): boolean {
  return SCOPE_EXCLUSION.test(name);
}

function isInScope(path: string): boolean {
  return path.split('/').every((name) => !['', '.', '..'].includes(name) && !isScopeExclusion(name));
}

export function checkRepoRelativePath(path: unknown): string {
  if (!path || !isRelativePathText(path)) throw new FileRefusal('Use a repository-relative file path.');
  if (!isInScope(path)) throw new FileRefusal('This path is outside the coding scope.');
  return path;
}

/** The path, if it is in the coding scope and short enough to be recorded. */
export function boundedRepoPath(path: unknown): string | undefined {
  return isRelativePathText(path) && path.length <= MAX_SAVED_PATH_LENGTH && isInScope(path) ? path : undefined;
}
