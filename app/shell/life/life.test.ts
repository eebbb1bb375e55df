/*
 * Launches the built app as a process of its own and judges it from outside: by its tray, pages,
 * dialogs, log, exit code, and the files and socket under the home folder. Most scenarios start as
 * at login, so that no window opens until the test asks for one through the tray. What the app
 * does in its own time is polled for. The last two tests need no process and call the window gate
 * and the login check directly.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readTokenFile } from '@tarrowind/core/engine/account/token-file.ts';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { builtAlteredMain } from '../../testing/built-app.ts';
import { failToSaveDrafts, fixturePages } from '../../testing/fixture-pages.ts';
import { type LaunchedApp, type LaunchOptions, launchApp } from '../../testing/launch-app.ts';
import { launchedByUser } from './launched-by-user.ts';
import { PrimaryWindowGate } from './primary-window-gate.ts';

/**
 * Spelt out instead of imported, so the argument must stay equal to `AUTOSTART_ARGUMENT`;
 * otherwise these launches would count as made by the user and open a window.
 */
const AT_LOGIN = { args: ['--tarrowind-autostart'] };
const alteredMain = await builtAlteredMain();
const QUIT = 'Quit Vextal Tarrowind';

/**
 * `installation` is taken out of the options first, so a test that sets one field of it keeps the
 * fixture pages and the empty runtime bundle. The other options come last and replace the defaults
 * whole.
 */
function launch({ installation, ...options }: Partial<LaunchOptions> = {}): LaunchedApp {
  const app = launchApp({
    home: homedir(),
    installation: { pages: fixturePages(), runtimeBundle: temporaryFolder(), ...installation },
    alteredMain,
    ...options,
  });
  onTestFinished(() => app.stop());
  return app;
}

/** Resolves when the window is in service. */
async function openManager(app: LaunchedApp) {
  // Splitting gives one more than the number of matches, which does no harm, as the counts are
  // just compared with each other.
  const timesShown = () => app.log().split('manager window shown').length;
  await app.started();
  // Counted before the click: the log keeps the lines of earlier openings, and after a crash the
  // old line would otherwise pass for the new window.
  const before = timesShown();
  await app.desktop.clickTray();
  await expect.poll(timesShown).toBeGreaterThan(before);
  return app.desktop.page('manager.html');
}

test('a launch at login opens nothing; a second launch ends and brings the one window of the first', async () => {
  const first = launch(AT_LOGIN);
  await first.started();
  // The next login may find that the app has outlived the last logout.
  expect(await launch(AT_LOGIN).exited).toBe(0);
  // A second launch at login passes `requestIncumbentOpen: false`, so the first is not asked for
  // its window.
  expect(first.log()).not.toContain('primary window requested');

  // The log of the first app grows, so it holds one request after the first round and two after
  // the second, while the number of windows stays at one.
  for (const requests of [1, 2]) {
    const second = launch();
    expect([await second.exited, second.output, second.desktop.asked()]).toEqual([0, '', []]);
    await expect.poll(() => first.log().match(/primary window requested/g)).toHaveLength(requests);
    await first.desktop.page('onboarding.html');
  }
  expect(await first.desktop.openFiles()).toEqual(['onboarding.html']);
  expect(await first.status()).toMatchObject({ pid: first.process.pid });
});

test('an unsaved draft holds a quit back until the user gives it up', async () => {
  const app = launch(AT_LOGIN);
  await failToSaveDrafts(await openManager(app));
  await app.desktop.clickTray(QUIT);
  await app.desktop.answer('Keep window open');
  // The engine still answers under the same process id, so the refused quit has not begun to shut
  // anything down.
  expect(await app.status()).toMatchObject({ pid: app.process.pid });
  expect(await app.desktop.openFiles()).toEqual(['manager.html']);

  await app.desktop.clickTray(QUIT);
  await app.desktop.answer('Close with unsaved draft');
  expect(await app.exited).toBe(0);
  expect(app.log().match(/tarrowind stopping/g)).toHaveLength(1);
  expect(app.desktop.tray()).toBeUndefined();
  expect(existsSync(join(homedir(), '.config/vextal/run/tarrowind.sock'))).toBe(false);
  // Can be read without polling: shutdown waits for the window states to settle before it stops
  // the engine, and the process has ended by now.
  const states = readFileSync(join(homedir(), '.config/Vextal Tarrowind/window-state.json'), 'utf8');
  expect(JSON.parse(states).surfaces.manager.bounds).toMatchObject({ width: 1120, height: 780 });
});

// No question is answered here, so one that held the quit back would keep the older app from
// ending. The way round it is `onShutdownRequest`, which quits without asking.
test('a newer instance ends this one without a question about the draft', async () => {
  const older = launch(AT_LOGIN);
  await failToSaveDrafts(await openManager(older));
  const newer = launch({ ...AT_LOGIN, installation: { version: '99.0.0' } });
  expect(await older.exited).toBe(0);
  await newer.started();
  expect(await newer.status()).toMatchObject({ pid: newer.process.pid });
});

test('a manager whose page crashed opens afresh where it stood, and the app outlives its last window', async () => {
  const app = launch(AT_LOGIN);
  // In the browser's own terms. The state file says `x` and `y` instead, hence the wait for
  // `"x":200` below, which stands for `left: 200`.
  const place = { left: 200, top: 120, width: 900, height: 640 };
  const windowOf = async (page: Awaited<ReturnType<typeof openManager>>) => {
    const session = await page.context().newCDPSession(page);
    return { session, ...(await session.send('Browser.getWindowForTarget')) };
  };
  const crashing = await openManager(app);
  const { session, windowId } = await windowOf(crashing);
  // Again and again, since the window may still be on its way to its first place.
  await expect
    .poll(async () => {
      await session.send('Browser.setWindowBounds', { windowId, bounds: place });
      return readFileSync(join(homedir(), '.config/Vextal Tarrowind/window-state.json'), 'utf8');
    })
    .toContain('"x":200');
  // Not awaited, since a crashed page may leave the command without an answer. The empty catch
  // keeps a late rejection from failing the run.
  session.send('Page.crash').catch(() => {});
  await expect.poll(() => app.log()).toContain('Tarrowind manager renderer exited');
  await expect.poll(() => app.desktop.openFiles()).toEqual([]);

  const fresh = await openManager(app);
  await expect.poll(async () => (await windowOf(fresh)).bounds).toMatchObject(place);
  // With `runBeforeUnload` the call does not wait for the page to be gone, so the next line polls.
  await fresh.close({ runBeforeUnload: true });
  await expect.poll(() => app.desktop.openFiles()).toEqual([]);
  expect(await app.status()).toMatchObject({ pid: app.process.pid });
});

test('a service that does not answer does not hold the window back', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  // Each answer takes 50 seconds. The page appears sooner because start-up opens the window before
  // it awaits the tray's first status.
  await standIn.fault({ path: '/*', delayMs: 50_000 });
  await launch().desktop.page('onboarding.html');
});

test('a quit while the engine starts keeps the sign-in that is being renewed, and leaves no socket', async () => {
  const standIn = await startStandIn();
  await standIn.signIn({ expired: true });
  await standIn.fault({ path: '/oauth/token', delayMs: 1000 });
  const app = launch(AT_LOGIN);
  // A status shows that the engine holds its socket already, while the token request is still held
  // up for a second. Killing earlier could end the app before there is anything to lose.
  await expect.poll(() => app.status()).toBeDefined();
  app.process.kill();
  expect(await app.exited).toBe(0);
  // An expiry in the future proves that the renewed token was saved: shutdown awaits the engine's
  // start before it stops the engine.
  expect((await readTokenFile())?.expires_at).toBeGreaterThan(Date.now());
  expect(existsSync(join(homedir(), '.config/vextal/run/tarrowind.sock'))).toBe(false);
});

test('without a browser that works the app runs, serves and says why a window did not open', async () => {
  await (await startStandIn()).signIn();
  const programs = temporaryFolder();
  // This folder is the whole `PATH`, so no real browser is found. The script gets by with an
  // absolute interpreter and shell builtins, and its complaint must turn up in the log.
  writeFileSync(join(programs, 'chromium'), '#!/bin/sh\necho No sandbox >&2\nexit 1\n', { mode: 0o755 });
  const app = launch({ env: { PATH: programs } });
  await app.started();
  // The output is cumulative: one box for the window at start-up, a second for the tray click, a
  // third for the menu entry.
  const box = `Could not open Tarrowind\n${desktopFailures.browserFails}\n`;
  await expect.poll(() => app.output).toBe(box);
  await app.desktop.clickTray();
  await expect.poll(() => app.output).toBe(box + box);
  expect(app.log()).toContain('primary window request failed');
  await app.desktop.clickTray('Remember something…');
  await expect.poll(() => app.output).toBe(box + box + box);
  await expect.poll(() => app.log()).toMatch(/window transition failed: .*chromium said: No sandbox/);
  expect(await app.status()).toMatchObject({ pid: app.process.pid });
});

test('an installed app takes no stand-in, and starts at login from its first run', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  const app = launch({ ...AT_LOGIN, installation: { packaged: true } });
  await expect.poll(() => existsSync(join(homedir(), '.config/autostart/vextal-tarrowind.desktop'))).toBe(true);
  await app.stop();
  expect(app.log()).toContain('VEXTAL_STAND_IN is ignored');
  expect(await standIn.requests()).toEqual([]);
});

test('a failed start says so once, names the log and ends with code 1', async () => {
  const app = launchApp({ home: homedir(), env: { VEXTAL_AUTH0_DOMAIN: 'https://auth.example' }, installation: {} });
  onTestFinished(() => app.stop());
  expect(await app.exited).toBe(1);
  // Without the `m` flag the anchors stand for the whole output, so nothing may come before the
  // title or after the log's path. The `s` flag lets the message run over several lines.
  expect(app.output).toMatch(
    /^Vextal Tarrowind could not start\nError: VEXTAL_AUTH0_DOMAIN must.*\n\nDetails were written to:\n\S+tarrowind\.log\n$/s,
  );
  expect(app.log()).toContain('fatal startup failed: Error: VEXTAL_AUTH0_DOMAIN must be a hostname');
});

test('requests during start-up open the window once at its end, also after a launch at login', () => {
  const open = vi.fn();
  const gate = new PrimaryWindowGate(open);
  // Elements are evaluated from left to right, so the last one counts the calls after the others
  // have run. Below, `markReady(false)` still opens because two requests are queued, and
  // `markReady(true)` comes too late: true, false, one call.
  expect([gate.request(), gate.request(), open.mock.calls.length]).toEqual(['queued', 'queued', 0]);
  expect([gate.markReady(false), gate.markReady(true), open.mock.calls.length]).toEqual([true, false, 1]);
});

// The arguments name a launch at login in both cases, so a check that heeded them on macOS would
// fail for `false`.
test.each([true, false])('macOS itself tells of a launch at login (%s)', async (openedAtLogin) => {
  const loginItem = { read: async () => ({ openAtLogin: true, openedAtLogin, launchItems: [] }) };
  expect(await launchedByUser(AT_LOGIN.args, 'darwin', loginItem)).toBe(!openedAtLogin);
});
