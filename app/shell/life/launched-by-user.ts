import type { LoginItem } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { AUTOSTART_ARGUMENT } from '../start-at-login/registration.ts';

/** False for a launch at login, which opens no window. */
export async function launchedByUser(
  args: readonly string[],
  platform: NodeJS.Platform,
  loginItem: Pick<LoginItem, 'read'>,
): Promise<boolean> {
  if (platform === 'darwin') return !(await loginItem.read()).openedAtLogin;
  return !args.includes(AUTOSTART_ARGUMENT);
}
