/**
 * The whole app as its launcher starts it, signed in and with a warm compile cache. It runs headless and in test mode,
 * so a window manager's time and the memory of a real tray's connection are not in these figures.
 */
import { execFileSync, spawn } from 'node:child_process';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { browserProcesses } from '@tarrowind/platform/desktop/testing/browser-processes.ts';
import { spawnStandIn } from '@tarrowind/stand-ins/service/testing/spawn-stand-in.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Page } from 'playwright-core';
import { thisInstallation } from '../../app/shell/life/installation.ts';
import { AUTOSTART_ARGUMENT } from '../../app/shell/start-at-login/registration.ts';
import { type LaunchedApp, launchApp } from '../../app/testing/launch-app.ts';
import { closeWindow, goTo, linkFolder, press } from '../../app/testing/user-steps.ts';
import { buildPages } from '../../scripts/build-pages.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import { ensureDemoCheckouts } from '../../scripts/trial/demo-checkouts.ts';
import { type Figure, median } from '../figure.ts';
import { type Timings, throughBareCalls, timeWindows } from '../windows/timed-windows.ts';

const RUNS = 5;
/** For the work that follows a start or a closed window. */
const PAUSE_MS = 1000;
/** Node gives back the memory of a start only after some seconds of quiet. */
const SETTLE_MS = 20_000;

export async function measure(): Promise<Figure[]> {
  const home = await mkdtemp(join(tmpdir(), 'tw-bench-'));
  process.env.HOME = home;
  const [{ standIn, close }] = await Promise.all([spawnStandIn(join(home, 'service')), buildPages(), packRuntime()]);
  try {
    await standIn.signIn();
    // This first run also installs the runtime and fills the compile cache.
    await withApp(home, [], (app) => passSetup(app, home, standIn));
    return [
      ...(await openingFigures(home)),
      await scriptFigure(),
      ...(await withApp(home, [AUTOSTART_ARGUMENT], (app) => requestFigures(app, standIn))),
      ...(await withApp(home, [AUTOSTART_ARGUMENT], memoryFigures)),
    ];
  } finally {
    await close();
    await rm(home, { recursive: true, maxRetries: 5 });
  }
}

async function withApp<T>(home: string, args: string[], work: (app: LaunchedApp) => Promise<T>): Promise<T> {
  const app = launchApp({ home, args });
  try {
    await app.started();
    await sleep(PAUSE_MS);
    return await work(app);
  } finally {
    await app.stop();
  }
}

async function passSetup({ desktop }: LaunchedApp, home: string, { demo }: StandInControl): Promise<void> {
  const [checkout] = await ensureDemoCheckouts(home);
  await press(await desktop.page('onboarding.html'), 'Continue setup');
  const setup = await desktop.page('setup.html');
  await press(setup, 'Continue →');
  await linkFolder(desktop, demo.projects[0].name, checkout!);
  await press(setup, 'Open Tarrowind');
  await (await desktop.page('manager.html')).getByText(demo.projects[0].name).waitFor();
}

async function openingFigures(home: string): Promise<Figure[]> {
  const ours: Pick<Timings, 'first' | 'next'>[] = [];
  const bare: Timings[] = [];
  const twoOpenings = async (app: LaunchedApp) => ({ first: await openAndClose(app), next: await openAndClose(app) });
  for (let run = 0; run < RUNS; run++) {
    ours.push(await withApp(home, [AUTOSTART_ARGUMENT], twoOpenings));
    bare.push(await timeWindows(throughBareCalls));
  }
  const figure = (browser: string, step: 'first' | 'next', limit: number): Figure => {
    const value = median(ours.map((timings) => timings[step]));
    return {
      name: `click to a usable manager, browser ${browser}`,
      unit: 'ms',
      value,
      reference: { name: 'an empty page by bare calls', value: median(bare.map((timings) => timings[step])) },
      aim: { text: `at most ${limit} ms`, met: value <= limit },
    };
  };
  return [figure('not running', 'first', 500), figure('running', 'next', 200)];
}

/**
 * Answers the time from a click on the tray until the manager is shown and has painted Home. Both moments are read
 * afterwards, from the log and from the page, because an attached Playwright slows a new window down.
 */
async function openAndClose(app: LaunchedApp): Promise<number> {
  const showings = () => app.log().match(/^\S+(?= debug manager window shown$)/gm) ?? [];
  const before = showings().length;
  const clicked = Date.now();
  await app.desktop.clickTray();
  await until('the manager to be shown', () => showings().length > before);
  await sleep(PAUSE_MS);

  const page = await app.desktop.page('manager.html');
  const painted = await paintedAt(page);
  const browser = page.context().browser();
  await closeWindow(page);
  // This ends only Playwright's connection.
  await browser?.close();
  await sleep(PAUSE_MS);
  return Math.max(Date.parse(showings()[before]!), painted) - clicked;
}

async function paintedAt(page: Page): Promise<number> {
  const moment = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint');
    return paint ? performance.timeOrigin + paint.startTime : 0;
  });
  return moment.jsonValue();
}

async function scriptFigure(): Promise<Figure> {
  const value = await compressedScript('manager');
  return {
    name: 'the manager’s script, gzipped',
    unit: 'KB',
    value,
    reference: { name: 'quick capture’s script', value: await compressedScript('remember') },
    aim: { text: 'at most 150 KB', met: value <= 150 },
  };
}

async function compressedScript(page: string): Promise<number> {
  const { pages } = thisInstallation();
  const scripts = (await readdir(pages)).filter((file) => file.startsWith(page) && file.endsWith('.js'));
  const contents = await Promise.all(scripts.map((file) => readFile(join(pages, file))));
  return contents.reduce((sum, content) => sum + gzipSync(content).length, 0) / 1024;
}

/** Counts what reaches the service. Account has a figure of its own, since each showing is meant to check anew. */
async function requestFigures({ desktop }: LaunchedApp, standIn: StandInControl): Promise<Figure[]> {
  const requestsDuring = async (work: () => Promise<unknown>) => {
    await standIn.clearRequests();
    await work();
    await sleep(PAUSE_MS);
    return (await standIn.requests()).length;
  };
  const show = async (...views: Parameters<typeof goTo>[1][]) => {
    for (const view of views) await goTo(await desktop.page('manager.html'), view);
  };
  const first = await requestsDuring(() => desktop.clickTray().then(() => show('Settings', 'Help & guides')));
  const again = await requestsDuring(() => show('Home', 'Settings', 'Help & guides'));
  const accountFirst = await requestsDuring(() => show('Account'));
  const accountAgain = await requestsDuring(() => show('Home', 'Account'));
  return [
    {
      name: 'Home, Settings and Help shown again',
      unit: 'requests',
      value: again,
      reference: { name: 'their first showing', value: first },
      aim: { text: 'none', met: again === 0 },
    },
    {
      name: 'Account shown again',
      unit: 'requests',
      value: accountAgain,
      reference: { name: 'its first showing', value: accountFirst },
    },
  ];
}

async function memoryFigures(app: LaunchedApp): Promise<Figure[]> {
  const bare = spawn(process.execPath, ['-e', 'setInterval(() => {}, 2 ** 30)'], { stdio: 'ignore' });
  const figure = async (when: string): Promise<Figure> => {
    await sleep(SETTLE_MS);
    const [value, reference] = [residentMegabytes(app.process.pid!), residentMegabytes(bare.pid!)];
    return {
      name: `resident memory ${when}`,
      unit: 'MB',
      value,
      reference: { name: 'bare Node process', value: reference },
      aim: { text: 'at most 1.5 times', met: value <= 1.5 * reference },
    };
  };
  try {
    const before = await figure('before any window');
    await openAndClose(app);
    await until('the browser to end', () => browserProcesses(app.desktop.browserProfile()).length === 0);
    return [before, await figure('after a window, browser ended')];
  } finally {
    bare.kill();
  }
}

function residentMegabytes(pid: number): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}

async function until(what: string, hasHappened: () => boolean): Promise<void> {
  for (const end = performance.now() + 60_000; !hasHappened(); await sleep(200)) {
    if (performance.now() > end) throw new Error(`Waited in vain for ${what}.`);
  }
}
