/** A small tray app for the tests that need a process of its own. It prints what happens to it, a line each. */
import type { DesktopWindow } from '../desktop-platform.ts';
import { openSample, sampleDesktop } from './sample-desktop.ts';

const desktop = sampleDesktop();
const { application, dialogs, opener } = desktop;
let window: DesktopWindow | undefined;
let holdQuit = false;

application.onQuitRequested((event) => {
  console.log('quit requested');
  if (holdQuit) event.preventDefault();
  holdQuit = false;
});
application.onAboutToQuit((event) => {
  console.log('about to quit');
  event.preventDefault();
  // A second quit, as from an impatient user, must leave the shutdown alone.
  application.quit();
  setImmediate(() => {
    console.log('shut down');
    application.exit(0);
  });
});

async function openWindow(): Promise<void> {
  window = await openSample(desktop, 'one.html', async () => {
    const path = await dialogs.chooseFolder(window!, { title: 'Choose' });
    if (path) await opener.showFile(path);
    return path;
  });
  window.on('closed', () => console.log('closed'));
  await window.show();
  console.log('shown');
}

function restart(): void {
  application.relaunch();
  application.quit();
}

const tray = await desktop.openTray({ image: [], toolTip: `Process ${process.pid}`, onClick: openWindow });
tray.setMenu([
  { label: 'Hold the next quit', onClick: () => (holdQuit = true) },
  { label: 'Hold the window', onClick: () => window?.on('close-requested', (event) => event.preventDefault()) },
  { label: 'Notify', onClick: () => desktop.showNotice({ title: 'News', body: 'Look.', onClick: openWindow }) },
  { label: 'Restart', onClick: restart },
  { label: 'Quit', onClick: () => application.quit() },
]);
