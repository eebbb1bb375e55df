/**
 * The whole app as its launcher starts it, signed in. It runs headless and in test mode,
 * so a window manager's time and the memory of a real tray's connection are not in these figures.
 * Nor is the page process that a user's browser keeps ready: it opens the next window some 40 ms sooner.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cp, readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';
import { callSocket } from '@tarrowind/core/engine/testing/call-socket.ts';
import { browserProcesses } from '@tarrowind/platform/desktop/testing/browser-processes.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Page } from 'playwright-core';
import { AUTOSTART_ARGUMENT } from '../../app/shell/start-at-login/registration.ts';
import { type LaunchedApp, launchApp } from '../../app/testing/launch-app.ts';
import { closeWindow, goTo, linkFolder, press } from '../../app/testing/user-steps.ts';
import { buildApp } from '../../scripts/build-app.ts';
import { buildPage, buildPages } from '../../scripts/build-pages.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import { ensureDemoCheckouts } from '../../scripts/trial/demo-checkouts.ts';
import type { Figure } from '../figure.ts';
import { bareNodeAfterOneRequest, residentMegabytes } from '../measuring/memory.ts';
import { fiveRuns, median, mediansInTurns, timed } from '../measuring/samples.ts';
import { bridge } from '../whole-app/equipped-app.ts';
import { throughBareCalls, timeWindows } from '../windows/timed-windows.ts';
import { withStandIn } from '../with-stand-in.ts';

/** For the work that follows a start or a closed window. */
const PAUSE_MS = 1000;
/** Node gives back the memory of a start only after some seconds of quiet. */
const SETTLE_MS = 45_000;
const MANAGER = join(import.meta.dirname, '../../app/pages/manager.html');
const VIEW_LIBRARIES = ['preact', 'preact/hooks', '@preact/signals', '@preact/signals-core'];

export async function measure(): Promise<Figure[]> {
  await Promise.all([buildApp(), buildPages(), packRuntime()]);
  return withStandIn(async (standIn) => {
    // This first run also installs the runtime.
    await withApp([], (app) => passSetup(app, standIn));
    return [
      await startFigure(),
      ...(await openingFigures()),
      await scriptFigure(),
      ...(await withApp([AUTOSTART_ARGUMENT], (app) => requestFigures(app, standIn))),
      ...(await withApp([AUTOSTART_ARGUMENT], memoryFigures)),
    ];
  });
}

async function withApp<T>(args: string[], work: (app: LaunchedApp) => Promise<T>): Promise<T> {
  const app = launchApp({ home: homedir(), args });
  try {
    await app.started();
    await sleep(PAUSE_MS);
    return await work(app);
  } finally {
    await app.stop();
  }
}

async function passSetup({ desktop }: LaunchedApp, { demo }: StandInControl): Promise<void> {
  const [checkout] = await ensureDemoCheckouts(homedir());
  await press(await desktop.page('onboarding.html'), 'Continue setup');
  const setup = await desktop.page('setup.html');
  await press(setup, 'Set up remaining later');
  await linkFolder(desktop, demo.projects[0].name, checkout!);
  await press(setup, 'Open Tarrowind');
  const manager = await desktop.page('manager.html');
  await manager.getByText(demo.projects[0].name).waitFor();
  for (const copy of ['second', 'third']) {
    await cp(checkout!, `${checkout}-${copy}`, { recursive: true });
    await bridge(manager, 'linkProject', `${checkout}-${copy}`, demo.accountId, demo.projects[0].id);
  }
}

async function startFigure(): Promise<Figure> {
  const start = async () => {
    const began = performance.now();
    const app = launchApp({ home: homedir(), args: [AUTOSTART_ARGUMENT] });
    try {
      for (;;) {
        const answered = await callSocket('status.get').catch(() => undefined);
        if (answered) return performance.now() - began;
        await sleep(2);
      }
    } finally {
      await app.started();
      await app.stop();
    }
  };
  const startBare = () => timed(() => once(spawn(process.execPath, ['-e', '']), 'exit'));
  const [value, bare] = await mediansInTurns(9, start, startBare);
  return {
    name: 'start to the first answer of the socket',
    unit: 'ms',
    value,
    reference: { name: 'bare Node process', value: bare },
    // A fifth more than when the app had no plugins, memory, agents or devices.
    aim: { times: 5.4 },
  };
}

async function openingFigures(): Promise<Figure[]> {
  const twoOpenings = async (app: LaunchedApp) => ({ first: await openAndClose(app), next: await openAndClose(app) });
  const runs = await fiveRuns(async () => ({
    ours: await withApp([AUTOSTART_ARGUMENT], twoOpenings),
    bare: await timeWindows(throughBareCalls),
  }));
  const figure = (browser: string, step: 'first' | 'next', times: number): Figure => ({
    name: `click to a usable manager, browser ${browser}`,
    unit: 'ms',
    value: median(runs.map(({ ours }) => ours[step])),
    reference: { name: 'an empty page by bare calls', value: median(runs.map(({ bare }) => bare[step])) },
    aim: { times },
  });
  // A fifth more than when the manager had four screens. The browser's start makes the first reference five times longer.
  return [figure('not running', 'first', 1.47), figure('running', 'next', 2.35)];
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
  // The app's own folder may hold parts of earlier builds too.
  const folder = join(homedir(), 'manager');
  await buildPage(MANAGER, folder);
  const scripts = (await readdir(folder)).filter((file) => file.endsWith('.js'));
  const libraries = VIEW_LIBRARIES.map((name) => fileURLToPath(import.meta.resolve(name)));
  return {
    name: 'the manager’s script, gzipped',
    unit: 'KB',
    value: await gzippedKilobytes(scripts.map((file) => join(folder, file))),
    reference: { name: 'Preact and its signals alone', value: await gzippedKilobytes(libraries) },
    aim: { times: 15 },
  };
}

async function gzippedKilobytes(paths: string[]): Promise<number> {
  const contents = await Promise.all(paths.map((path) => readFile(path)));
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
      aim: { times: 0 },
    },
    {
      name: 'Account shown again',
      unit: 'requests',
      value: accountAgain,
      reference: { name: 'its first showing', value: accountFirst },
    },
  ];
}

/**
 * Some 7 MB of the difference are V8's optimising compilers, which any start loads for the first functions that get hot, and
 * these are Node's own. Code counts for less: 400 KB of it take 0.6 MB.
 */
async function memoryFigures(app: LaunchedApp): Promise<Figure[]> {
  const bare = await bareNodeAfterOneRequest();
  const figure = async (when: string): Promise<Figure> => {
    await sleep(SETTLE_MS);
    return {
      name: `resident memory ${when}`,
      unit: 'MB',
      value: residentMegabytes(app.process.pid!),
      reference: { name: 'bare Node after one HTTPS request', value: residentMegabytes(bare.pid) },
      aim: { times: 1.5 },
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

async function until(what: string, hasHappened: () => boolean): Promise<void> {
  for (const end = performance.now() + 60_000; !hasHappened(); await sleep(200)) {
    if (performance.now() > end) throw new Error(`Waited in vain for ${what}.`);
  }
}
