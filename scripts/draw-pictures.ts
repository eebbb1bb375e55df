/** `npm run pictures`: walks through the real app with the demo account, and saves its windows in `docs/images`. */
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopDriver } from '@tarrowind/platform/desktop/testing/desktop-driver.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Page } from 'playwright-core';
import { addCliAgent, enablePreview, sendTask, taskIs } from '../app/testing/agent-steps.ts';
import { launchApp } from '../app/testing/launch-app.ts';
import { goTo, installInSetup, linkFolder, press } from '../app/testing/user-steps.ts';
import { buildPages } from './build-pages.ts';
import { packRuntime } from './pack-runtime.ts';
import { ensureDemoCheckouts } from './trial/demo-checkouts.ts';

const IMAGES = join(import.meta.dirname, '..', 'docs', 'images');
/** Twice the width at which the README shows a window, so that it is sharp on a dense display. */
const SCALE = 1.5;

const TASKS = ['Explain how refunds are approved', 'Find the slowest test of the checkout'];

/**
 * Resolved, because the system's temporary folder can itself be a link, as on macOS. The service,
 * the checkouts and the app all get folders in or under this one, so that one removal at the end
 * takes everything.
 */
const home = await realpath(await mkdtemp(join(tmpdir(), 'tw-')));
/**
 * These run side by side, as none takes another's result, but all must be done before the app is
 * launched. Only the first two results are kept.
 */
const [service, checkouts] = await Promise.all([
  spawnStandIn(join(home, 'service')),
  ensureDemoCheckouts(home),
  buildPages(),
  packRuntime(),
  enablePreview(home),
]);
// With an installation of its own it keeps its storage key in the home, and needs no keyring.
const app = launchApp({ home, installation: {} });
// The order matters: sign-in comes before setup, setup links the two projects and opens the app,
// and the later steps draw what that has made.
try {
  await drawSignIn(app.desktop, service.standIn);
  await drawSetup(app.desktop, service.standIn);
  await drawManager(app.desktop);
  await drawTask(app.desktop);
  await drawCapture(app.desktop);
} finally {
  // The app stops before the service that it talks to, and the folder goes last because both used
  // it. The retries help where a file is still busy or a folder is not yet empty.
  await app.stop();
  await service.close();
  await rm(home, { recursive: true, maxRetries: 5 });
}

async function drawSignIn(desktop: DesktopDriver, standIn: StandInControl): Promise<void> {
  const page = await desktop.page('onboarding.html');
  await page.getByText('Sign in to start setup.').waitFor();
  await save(page, 'sign-in');
  // Set before the button starts the sign-in: at 0.05 seconds between polls, about 20 a second,
  // the approval below is noticed almost at once.
  await standIn.switches({ pollIntervalSeconds: 0.05 });
  await press(page, 'Sign in with your browser');
  // Stands in for the person in the browser: the code that the window shows is read from it and
  // approved at the service.
  await standIn.approve(await page.getByRole('code').first().innerText());
}

/** Of setup's steps, the one is drawn that shows no path of this run's folders. */
async function drawSetup(desktop: DesktopDriver, { demo }: StandInControl): Promise<void> {
  const page = await desktop.page('setup.html');
  await installInSetup(page, 'Claude Code');
  await press(page, 'Set up remaining later');
  await page.getByText('Choose existing project').waitFor();
  await save(page, 'setup');
  // Checkouts and demo projects pair by position: the first folder goes to project 0, the second
  // to project 1.
  const [shop = '', tides = ''] = checkouts;
  await linkFolder(desktop, demo.projects[0].name, shop);
  await press(page, 'Back');
  await linkFolder(desktop, demo.projects[1].name, tides);
  await press(page, 'Open Tarrowind');
}

/**
 * Waits for texts from several parts of the window before the first picture. The check in save
 * covers only animations and busy marks, and would not notice content that has yet to arrive.
 */
async function drawManager(desktop: DesktopDriver): Promise<void> {
  const page = await desktop.page('manager.html');
  await page.getByText('Tide Tables').waitFor();
  await page.getByRole('radio', { name: 'Normal' }).waitFor();
  await page.getByText('1 with Vextal').waitFor();
  await save(page, 'home-light');
  // The same view again, with only the colour scheme changed. The saves after it pass none, and so
  // go back to light.
  await save(page, 'home-dark', 'dark');
  await goTo(page, 'Connections');
  await page.getByText('Up to date').waitFor();
  await save(page, 'connections');
  await goTo(page, 'Settings');
  // Each of the two comes by itself.
  for (const button of ['Manage models', 'Manage devices']) await page.getByRole('button', { name: button }).waitFor();
  await save(page, 'settings');
}

/**
 * The tasks run one after the other, each awaited until it is completed, so the picture is taken
 * with both of them done.
 */
async function drawTask(desktop: DesktopDriver): Promise<void> {
  const page = await desktop.page('manager.html');
  await press(page, 'Agents');
  await addCliAgent(desktop, 'Shop builder', 'Claude Code');
  for (const task of TASKS) {
    await press(page, 'New task');
    await sendTask(page, task);
    await taskIs(page, 'Completed');
  }
  await save(page, 'task');
}

/**
 * The window is opened from the tray, so the click comes before its page is asked for. The note is
 * filled in but not sent.
 */
async function drawCapture(desktop: DesktopDriver): Promise<void> {
  await desktop.clickTray('Remember something…');
  const page = await desktop.page('remember.html');
  await page.getByLabel('Scope').selectOption({ label: 'Robin Vale / Harbor Shop' });
  await page.getByLabel('Note').fill('Refunds over 500 euros need a second approval from support.');
  await save(page, 'capture');
}

/**
 * Saves the window at its present size through a DevTools session. With a scale of 1.5, a window
 * of 800 by 600 gives an image of 1200 by 900 pixels.
 */
async function save(page: Page, name: string, colorScheme: 'light' | 'dark' = 'light'): Promise<void> {
  // Playwright's own screenshot cannot scale a page whose size it did not set.
  const session = await page.context().newCDPSession(page);
  // Measured first and passed back unchanged, so that the override alters the pixel density and
  // not the layout.
  const size = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  await session.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: SCALE, mobile: false });
  await page.emulateMedia({ colorScheme });
  // Takes the pointer off whatever was pressed last, which could otherwise be drawn in its hover
  // style.
  await page.mouse.move(0, 0);
  // Comes after the changes of scale, scheme and pointer, since those can start transitions
  // themselves.
  await page.waitForFunction(isAtRest);
  const png = Buffer.from((await session.send('Page.captureScreenshot')).data, 'base64');
  await replaceFile(join(IMAGES, `${name}.png`), png, { mode: 0o644 });
  console.log(`docs/images/${name}.png  ${Math.round(png.length / 1024)} KB`);
}

/** Runs in the page. */
function isAtRest(): boolean {
  // Finished and paused animations do not count. One that runs without end would hold the picture
  // back until the wait times out.
  const isMoving = document.getAnimations().some(({ playState }) => playState === 'running');
  return !isMoving && !document.querySelector('[aria-busy=true]');
}
