import { lstat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { dirname, join, resolve, sep } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';

const TEMPORARY_FOLDERS = ['/tmp', '/private/tmp', '/var/folders', '/private/var/folders'];
const AGENT_SCRATCH_FOLDERS = [join('.codex', '.chatgpt-projects'), join('Documents', 'Codex')];

/** Whether a path is no place for a project: the file system's root, the home folder, or a temporary or scratch folder. */
export async function isUnsafeWorkspaceRoot(path: string): Promise<boolean> {
  const root = resolve(path);
  if (dirname(root) === root) return true;
  const liesIn = (folder: string) => root === folder || root.startsWith(folder + sep);
  const home = [resolve(homedir()), await realpathOrResolved(homedir())].find(liesIn);
  if (home) return root === home || AGENT_SCRATCH_FOLDERS.some((scratch) => liesIn(join(home, scratch)));
  return [...TEMPORARY_FOLDERS, resolve(tmpdir())].some(liesIn);
}

/** Whether no folder can ever have this path: it holds a NUL, or is too long for the system. */
export async function isImpossiblePath(path: string): Promise<boolean> {
  return path.includes('\0') || (await lstat(path).then(() => undefined, errorCode)) === 'ENAMETOOLONG';
}
