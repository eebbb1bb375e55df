/*
 * Tests the life of a desktop app from outside: how it quits, is killed, starts again and cleans
 * up. Most tests start real processes, either the sample app or a short inline script, and operate
 * them through a `DesktopDriver` or signals. What happens there shows only in printed lines, exit
 * codes, processes and folders, so the tests poll for it. The last two create the desktop within
 * the test process instead.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { setTimeout } from 'node:timers/promises';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test } from 'vitest';
import { busDaemon } from './system/session-bus.ts';
import { browserProcesses } from './testing/browser-processes.ts';
import { DesktopDriver } from './testing/desktop-driver.ts';
import { drivenDesktop } from './testing/driven-desktop.ts';
import { joinBus, lacksPrograms, startSessionBus } from './testing/private-session.ts';
import { openSample } from './testing/sample-desktop.ts';

/** Starts the sample app in a process group of its own, as a terminal would. */
function startApp(driver: DesktopDriver, temporary = temporaryFolder()) {
  // The driver's variables come after the inherited ones and so win over them. `TMPDIR` decides
  // where the browser profile goes, and two apps given the same folder can see each other's.
  const child = spawn(process.execPath, [join(import.meta.dirname, 'testing/sample-app.ts')], {
    env: { ...process.env, ...driver.env, TMPDIR: temporary },
    stdio: ['ignore', 'pipe', 'inherit'],
    detached: true,
  });
  const lines: string[] = [];
  createInterface(child.stdout).on('line', (line) => lines.push(line));
  // `close` comes after the output has ended, unlike `exit`, so the last lines are not missed. The
  // promise gives the exit code.
  const exited = new Promise((resolve) => child.on('close', resolve));
  onTestFinished(async () => {
    child.kill('SIGKILL');
    await exited;
  });
  const openWindow = async () => {
    await driver.clickTray();
    // Each poll empties `lines`, so what a test reads afterwards begins after the opening of the
    // window.
    await expect.poll(() => lines.splice(0)).toEqual(['shown']);
  };
  return { child, lines, exited, temporary, openWindow };
}

test('a hook or a window can call a quit off; Ctrl+C quits in order and leaves nothing behind', async () => {
  const driver = new DesktopDriver(temporaryFolder());
  const app = startApp(driver);
  await app.openWindow();

  // The first quit is called off by a hook, the second by the window, which is asked only once the
  // hooks have agreed. A quit that was called off leaves the app running, so the next one asks
  // again from the start.
  await driver.clickTray('Hold the next quit');
  await driver.clickTray('Quit');
  await driver.clickTray('Hold the window');
  await driver.clickTray('Quit');
  await expect.poll(() => app.lines).toEqual(['quit requested', 'quit requested']);
  expect(await driver.openFiles()).toEqual(['one.html']);

  const other = new DesktopDriver(temporaryFolder());
  const willing = startApp(other);
  await willing.openWindow();
  // A negative number signals the whole process group, as Ctrl+C in a terminal does. As the first
  // signal it leads to an ordinary quit, hence the exit code 0 and the full order of events.
  process.kill(-willing.child.pid!, 'SIGINT');
  expect(await willing.exited).toBe(0);
  expect(willing.lines).toEqual(['quit requested', 'closed', 'about to quit', 'shut down']);
  await expect.poll(() => [readdirSync(willing.temporary), browserProcesses(other.browserProfile())]).toEqual([[], []]);
});

test.skipIf(lacksPrograms('dbus-daemon'))(
  'a log-out ends the app as its tray does, but not one without a display',
  async () => {
    const daemon = await startSessionBus();
    const bus = await joinBus();
    const script = `import { createDesktop } from ${JSON.stringify(join(import.meta.dirname, 'create-desktop.ts'))};
    const facts = { pages: '/', packaged: false, version: '', resources: '/', executable: '/', log() {} };
    const { application, openTray } = createDesktop(facts);
    application.onAboutToQuit(() => process.stdout.write('about to quit'));
    await openTray({ image: [], toolTip: '' });`;
    // Only whether `DISPLAY` is set counts here, so `:99` needs no display server behind it as
    // long as no window is opened. The empty one makes the app headless, which then gets no
    // handler for the end of the session.
    const start = async (DISPLAY: string) => {
      const env = { ...process.env, DISPLAY };
      const child = spawn(process.execPath, ['--input-type=module', '-e', script], { env });
      onTestFinished(() => void child.kill('SIGKILL'));
      const icon = `org.kde.StatusNotifierItem-${child.pid}-1`;
      // Once the icon's name has an owner, the app is connected to the bus. Stopping the bus any
      // sooner might go unnoticed.
      await expect.poll(() => bus.call(busDaemon, 'NameHasOwner', 's', icon)).toBe(true);
      return child;
    };
    const [remote, app] = await Promise.all([start(''), start(':99')]);
    await daemon.stop();
    // Reads until the output closes, so it also waits for the app to finish.
    expect(await text(app.stdout)).toBe('about to quit');
    await expect.poll(() => app.exitCode).toBe(0);
    // That something does not happen cannot be polled for, so the headless app gets a moment in
    // which it could wrongly quit.
    await setTimeout(300);
    expect(remote.exitCode).toBeNull();
  },
);

test('after a kill no browser stays, and the next start sweeps its profile but not that of a living app', async () => {
  const [driver, neighbour] = [new DesktopDriver(temporaryFolder()), new DesktopDriver(temporaryFolder())];
  const app = startApp(driver);
  await Promise.all([app.openWindow(), startApp(neighbour, app.temporary).openWindow()]);
  const profile = driver.browserProfile();
  // Shows that there was a browser to begin with. Otherwise the empty list after the kill would
  // prove nothing.
  expect(browserProcesses(profile)).not.toEqual([]);

  // SIGKILL leaves the app no chance to clean up, so its browser has to end by itself, and the
  // profile stays behind.
  app.child.kill('SIGKILL');
  await app.exited;
  await expect.poll(() => browserProcesses(profile)).toEqual([]);
  expect(existsSync(profile)).toBe(true);

  // Creating the desktop is enough to sweep old profiles. This app opens no window and so adds no
  // profile of its own, which leaves only the neighbour's.
  startApp(driver, app.temporary);
  await expect.poll(() => readdirSync(app.temporary)).toEqual([basename(neighbour.browserProfile())]);
});

test('a test drives the app’s notices, pickers and windows, also after a relaunch', async () => {
  const driver = new DesktopDriver(temporaryFolder());
  const app = startApp(driver);
  await driver.clickTray('Notify');
  await driver.clickNotice('News');
  driver.queuePick('/some/folder');
  const page = await driver.page('one.html');
  const pick = () => page.evaluate(() => Reflect.get(globalThis, 'sample').ask());
  // One pick was queued, so the first question gets it and the second finds nothing.
  expect([await pick(), await pick()]).toEqual(['/some/folder', undefined]);
  expect(driver.asked()).toContainEqual({ kind: 'showFile', target: '/some/folder' });

  // The second word of the tool tip is the process number, by which the test finds the app that
  // followed.
  const trayProcess = () => Number(driver.tray()?.toolTip.split(' ')[1]);
  await driver.clickTray('Restart');
  expect(await app.exited).toBe(0);
  await expect.poll(trayProcess).not.toBe(app.child.pid);
  // The new process was started by the app, not by this test, so the clean-up in `startApp` does
  // not reach it.
  onTestFinished(() => void process.kill(trayProcess(), 'SIGKILL'));
  await driver.clickTray();
  const input = (await driver.page('one.html')).getByLabel('Note');
  await input.fill('again');
  expect(await input.inputValue()).toBe('again');
});

test('an installed app starts again through its launcher, and no longer as at login', async () => {
  const launcher = join(temporaryFolder(), 'launcher');
  // The launcher writes to one file and then renames it, so `.ran` is complete as soon as it
  // exists.
  writeFileSync(
    launcher,
    `#!/bin/sh\necho "arguments: $* job: $XPC_SERVICE_NAME" > ${launcher}.part\nmv ${launcher}.part ${launcher}.ran`,
    { mode: 0o700 },
  );
  // With no `startAgain` given, the application uses its own way to start again. `relaunch` merely
  // sets a flag, which is looked at when the process leaves.
  const script = `import { NodeApplication } from ${JSON.stringify(join(import.meta.dirname, 'application.ts'))};
    const facts = { packaged: true, version: '', resources: '', executable: ${JSON.stringify(launcher)} };
    const application = new NodeApplication(facts, { closeWindows: () => true, dispose: async () => {} });
    application.relaunch();
    application.quit();`;
  // After `--`, Node hands the autostart argument to the script in place of reading it as an
  // option of its own.
  const args = ['--input-type=module', '-e', script, '--', '--tarrowind-autostart'];
  spawn(process.execPath, args, { env: { ...process.env, XPC_SERVICE_NAME: 'login-item' }, stdio: 'inherit' });
  await expect.poll(() => existsSync(`${launcher}.ran`)).toBe(true);
  // Both values are empty: neither the argument nor the variable that marked a start at login has
  // reached the launcher.
  expect(readFileSync(`${launcher}.ran`, 'utf8')).toBe('arguments:  job: \n');
});

test('a packaged app refuses the test mode and opens no port', async () => {
  const logged: string[] = [];
  const temporary = temporaryFolder();
  const { desktop, driver } = drivenDesktop({ packaged: true, log: (message) => logged.push(message) });
  // Has to be set before the first window opens, so that the browser's profile lands where the
  // test looks for it.
  process.env.TMPDIR = temporary;
  await openSample(desktop, 'one.html');
  const [profile] = readdirSync(temporary);
  // Chromium writes this file into its profile when it opens a debugging port.
  expect(existsSync(join(temporary, profile!, 'DevToolsActivePort'))).toBe(false);
  expect([driver.browserProfile(), logged]).toEqual(['', [expect.stringContaining('no test mode')]]);
  // Headless, nobody could answer.
  const question = { type: 'question', title: '', message: '', buttons: ['No', 'Yes'] } as const;
  // The answer is the position in `buttons`, so 0 means "No".
  expect(await desktop.dialogs.ask(undefined, question)).toBe(0);
});

test('the paths follow the home folder and the desktop’s name for the downloads', () => {
  const { application } = drivenDesktop().desktop;
  expect(application.paths).toEqual({
    home: homedir(),
    applicationData: join(homedir(), '.config/Vextal Tarrowind'),
    downloads: join(homedir(), 'Downloads'),
  });
  mkdirSync(join(homedir(), '.config'));
  // The folder is looked up at each reading, so a file written after the application was created
  // still counts. The line before the entry shows that it need not come first, and `$HOME` is
  // replaced by the home folder.
  writeFileSync(join(homedir(), '.config/user-dirs.dirs'), '# names\nXDG_DOWNLOAD_DIR="$HOME/Téléchargements"\n');
  expect(application.paths.downloads).toBe(join(homedir(), 'Téléchargements'));
});
