import type { LoginItem } from '@tarrowind/platform/desktop/desktop-platform.ts';

/** Marks a launch at login, which opens no window. */
export const AUTOSTART_ARGUMENT = '--tarrowind-autostart';

/** What makes the system start the app at login. The user or the system may change it behind the app's back. */
export interface Registration {
  isEnabled(): Promise<boolean>;
  /** Whether a launch through it can be told from a launch by the user. */
  hasMarker(): Promise<boolean>;
  /** What it starts; undefined where the person wrote it. */
  program(): Promise<string | undefined>;
  set(enabled: boolean): Promise<void>;
}

/** Start at login on macOS and Windows. */
export function loginItemRegistration(loginItem: LoginItem, platform: NodeJS.Platform): Registration {
  return {
    async isEnabled() {
      return (await loginItem.read([AUTOSTART_ARGUMENT])).openAtLogin || (await loginItem.read()).openAtLogin;
    },
    async hasMarker() {
      // macOS reports a launch at login by itself.
      if (platform === 'darwin') return true;
      return (await loginItem.read()).launchItems.some(({ args }) => args.includes(AUTOSTART_ARGUMENT));
    },
    program: async () => (await loginItem.read()).launchItems[0]?.program,
    set: (enabled) => loginItem.set(enabled, enabled ? [AUTOSTART_ARGUMENT] : []),
  };
}
