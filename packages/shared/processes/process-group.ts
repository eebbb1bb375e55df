/** A program often starts others, and all must end together. So it is started as the leader of a group of its own. */

/** For the `detached` option of `spawn`. Windows has no groups, and would give the program a console instead. */
export const IN_OWN_GROUP = process.platform !== 'win32';

/** Signals a program that was started `IN_OWN_GROUP`, and all that is left in its group. Never fails. */
export function signalGroup(pid: number | undefined, signal: 'SIGTERM' | 'SIGKILL'): void {
  try {
    if (pid) process.kill(IN_OWN_GROUP ? -pid : pid, signal);
  } catch {
    // None is left.
  }
}
