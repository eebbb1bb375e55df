import { join } from 'node:path';

/**
 * A path in the folder for trying the app: the checkout's `.local`, which git ignores, unless `VEXTAL_TRIAL_FOLDER`
 * names another. Delete the folder to begin anew.
 */
export function trialPath(...names: string[]): string {
  return join(process.env.VEXTAL_TRIAL_FOLDER || join(import.meta.dirname, '..', '..', '.local'), ...names);
}

/** Holds the path of the control socket of the app that was started last, for `npm run hook`. */
export const SOCKET_NOTE = trialPath('socket-path');
