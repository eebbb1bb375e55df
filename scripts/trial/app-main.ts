/** The app's entry under `npm start`, which starts it again itself and may have given it a home of its own. */
import { homedir } from 'node:os';
import type { DesktopPlatform } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { keyInHome } from '@tarrowind/stand-ins/keyring/key-in-home.ts';
import { runApp } from '../../app/shell/life/run.ts';
import { RESTART_CODE } from './trial-app.ts';

/** The person's own, unless that is the app's too. */
const ownHome = process.argv[2];

await runApp(undefined, {
  startAgain: () => process.exit(RESTART_CODE),
  ...(ownHome && {
    storageKey: keyInHome(homedir()),
    alterShell: ({ desktop }) => openLinksFrom(ownHome, desktop),
  }),
});

/** From the app's home a link would open a second browser, which knows nothing of the person's and may want a keyring. */
function openLinksFrom(home: string, { opener }: DesktopPlatform): void {
  const { openAddress } = opener;
  const variable = process.platform === 'win32' ? 'USERPROFILE' : 'HOME';
  opener.openAddress = (address) => {
    const appHome = process.env[variable];
    process.env[variable] = home;
    try {
      // By the time that this returns, the browser has been started.
      return openAddress(address);
    } finally {
      process.env[variable] = appHome;
    }
  };
}
