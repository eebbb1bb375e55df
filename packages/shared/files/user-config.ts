import { homedir } from 'node:os';
import { join } from 'node:path';

/**
 * A path in the per-user configuration directory, or the directory itself. The home folder is read at each call.
 *
 * @example userConfigPath('logs') // ~/.config/vextal/logs
 */
export function userConfigPath(...names: string[]): string {
  return join(homedir(), '.config', 'vextal', ...names);
}
