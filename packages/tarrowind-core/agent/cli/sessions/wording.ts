/** Words that the sessions share. */
import { relative, resolve } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';

export const DEVICE = process.platform === 'darwin' ? 'Mac' : 'computer';

export const CLIENT_INFO = { name: 'vextal_tarrowind_control', version: '1.0.0' };

export const NEW_TASK = 'This task was started by its owner from Vextal.';
export const WORKING_RULES = 'Work only in the selected workspace. Report progress and results clearly.';
export const NO_FURTHER_PERMISSIONS = 'This remote client does not grant additional permissions.';
export const UNSUPPORTED_REQUEST = 'This remote client does not support that request.';
export const DECLINED = 'The request was declined. You can send revised instructions.';

/** A path inside the task's folder is shown from there, any other as it came. */
export function shownPath(path: string, cwd: string): string {
  const absolute = resolve(cwd, path);
  return (isSameOrInside(absolute, cwd) && relative(cwd, absolute)) || path;
}
