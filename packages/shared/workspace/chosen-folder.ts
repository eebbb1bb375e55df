import { realpath, stat } from 'node:fs/promises';
import { errorCode, errorMessage } from '../errors.ts';
import { Failure } from '../failures/failure.ts';
import { projectFailures } from '../failures/projects.ts';
import { assertCheckoutAnswers } from './git-identity.ts';

/**
 * The real path of a folder that the person chose. A missing one fails with the file system's message.
 *
 * @param what it is chosen for, as the failure's message names it
 * @param gone what to say where there is no other folder to choose
 */
export async function realFolder(
  path: string,
  { what = 'Workspace root', gone = projectFailures.folderGone } = {},
): Promise<string> {
  await assertCheckoutAnswers(path);
  const folder = await realpath(path).catch((cause) => {
    const isGone = errorCode(cause) === 'ENOENT' || errorCode(cause) === 'ENOTDIR';
    throw isGone ? new Failure(gone, errorMessage(cause), { cause }) : cause;
  });
  if (!(await stat(folder)).isDirectory()) {
    throw new Failure(gone, `${what} must be a directory.`);
  }
  return folder;
}
