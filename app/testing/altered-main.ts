/** The app with some facts of its installation replaced by those in its first argument. */
import { homedir } from 'node:os';
import { createOpener } from '@tarrowind/platform/desktop/system/opener.ts';
import { SessionBus } from '@tarrowind/platform/desktop/system/session-bus.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { keyInHome } from '@tarrowind/stand-ins/keyring/key-in-home.ts';
import { thisInstallation } from '../shell/life/installation.ts';
import { runApp } from '../shell/life/run.ts';
import type { Shell } from '../shell/shell.ts';

const { asInstalled, diesBefore, ...facts } = JSON.parse(process.argv[2]!);
if (diesBefore) {
  const moment = new RegExp(diesBefore);
  watchEffects(({ kind, path }) => {
    if (moment.test(`${kind} ${path}`)) process.kill(process.pid, 'SIGKILL');
  });
}
process.on('SIGUSR2', letThreeMinutesPass);
await runApp(
  { ...thisInstallation(), ...facts },
  { storageKey: keyInHome(homedir()), ...(asInstalled && { alterShell: actAsInstalled }) },
);

/** For its clocks, not for its timers. */
function letThreeMinutesPass(): void {
  for (const clock of [Date, performance]) {
    const now = clock.now.bind(clock);
    clock.now = () => now() + 180_000;
  }
}

/** Unlike a packaged app it keeps the stand-in and the test mode. Its trash is the real one of its home folder. */
function actAsInstalled({ desktop, log }: Shell): void {
  Object.assign(desktop.application, { packaged: true });
  desktop.opener.moveToTrash = createOpener(new SessionBus((message) => log.warn(message))).moveToTrash;
}
