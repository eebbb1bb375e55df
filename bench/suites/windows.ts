/** What a window costs through the desktop layer, beside the same steps done by bare protocol calls. All headless. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SAMPLE_BOUNDS, sampleDesktop } from '@tarrowind/platform/desktop/testing/sample-desktop.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median } from '../measuring/samples.ts';
import { type Opener, PAGE_FILES, type Timings, throughBareCalls, timeWindows } from '../windows/timed-windows.ts';

/** Longer than the browser is kept after the last window. */
const SETTLE_MS = 13_000;
/**
 * The figure's name takes its seconds from this, 5000 / 1000 giving "5 s", so a change here
 * renames the figure too.
 */
const IDLE_MS = 5000;

/**
 * Both display variables go before anything is started, since child processes inherit this
 * environment. The idle figures are read from `/proc`, hence Linux only, and run after the speed
 * figures are done.
 */
export async function measure(): Promise<Figure[]> {
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY']) delete process.env[name];
  const folder = join(homedir(), 'pages');
  writeFiles(folder, PAGE_FILES);
  return [...(await speedFigures(folder)), ...(process.platform === 'linux' ? await idleFigures(folder) : [])];
}

async function speedFigures(pages: string): Promise<Figure[]> {
  // The two sides are awaited in turn within a run, so that neither browser takes processor time
  // from the other.
  const runs = await fiveRuns(async () => ({
    ours: await timeWindows(() => throughDesktop(pages)),
    bare: await timeWindows(throughBareCalls),
  }));
  // Each side's median is taken by itself, so the two values may stem from different runs. Of 300,
  // 310, 290, 500 and 305 ms it takes 305, and the one slow run does not count.
  const figure = (name: string, step: keyof Timings): Figure => ({
    name,
    unit: 'ms',
    value: median(runs.map(({ ours }) => ours[step])),
    reference: { name: 'bare protocol calls', value: median(runs.map(({ bare }) => bare[step])) },
  });
  return [
    figure('browser start to the first page’s ready', 'first'),
    figure('next window to its ready', 'next'),
    figure('a bridge call’s round trip', 'call'),
  ];
}

/**
 * `timeWindows` reads its clock before it calls this, so building the desktop is part of `first`.
 */
function throughDesktop(pages: string): Opener {
  const desktop = sampleDesktop({ pages });
  const bridge = { name: 'bench', members: { call: 'call' } } as const;
  return {
    async open(onRequest) {
      await (await desktop.windows.open({ page: 'page.html', bounds: SAMPLE_BOUNDS, bridge, onRequest })).load();
    },
    end: () => desktop.dispose(),
  };
}

/** A process that has had a window and closed it, started as the app is, beside one that never did anything. */
async function idleFigures(folder: string): Promise<Figure[]> {
  // The script lies in the home, where the package's bare name would not resolve. So its import is
  // resolved here and written in as a full URL.
  const script = join(folder, 'desktop.mts');
  const afterWindow = `
    import { openSample, sampleDesktop } from '${import.meta.resolve('@tarrowind/platform/desktop/testing/sample-desktop.ts')}';
    const desktop = sampleDesktop();
    (await openSample(desktop, 'one.html')).close();
    console.log('idle');
    if (process.argv.includes('once')) await desktop.dispose();`;
  writeFileSync(script, afterWindow);
  // A first run fills the cache: the app is built, and has no types to strip either.
  process.env.NODE_COMPILE_CACHE = join(homedir(), 'compile-cache');
  // With "once" the script disposes of its desktop and so can exit, which this blocking call waits
  // for. The cache variable set above reaches this child and the measured ones alike.
  execFileSync(process.execPath, [script, 'once'], { timeout: 60_000 });
  // The bare process needs a timer to stay alive. 2 ** 30 ms is about 12 days, so it does not fire
  // here, and is still below Node's limit of 2 ** 31 - 1, past which a delay becomes 1 ms.
  const [ours, bare] = await Promise.all([
    idleCost([script]),
    idleCost(['-e', `console.log('idle'); setInterval(() => {}, 2 ** 30);`]),
  ]);
  return [
    {
      name: 'resident memory with no window',
      unit: 'MB',
      value: ours.megabytes,
      reference: { name: 'bare Node', value: bare.megabytes },
    },
    {
      name: `wake-ups in ${IDLE_MS / 1000} s with no window`,
      unit: 'wakes',
      value: ours.wakes,
      reference: { name: 'bare Node', value: bare.wakes },
    },
  ];
}

async function idleCost(nodeArguments: string[]): Promise<{ megabytes: number; wakes: number }> {
  const child = spawn(process.execPath, nodeArguments, { stdio: ['ignore', 'pipe', 'inherit'] });
  // Without a task it reads the main thread, whose id is the process id. That is enough for
  // `VmRSS`, which all threads share and which is in kB: 61440 / 1024 gives 60. The `^` keeps
  // `nonvoluntary_ctxt_switches` from matching.
  const status = (name: string, task = child.pid) =>
    Number(
      new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(readFileSync(`/proc/${child.pid}/task/${task}/status`, 'utf8'))![1],
    );
  // The kernel counts switches per thread, so they are summed over the threads.
  const wakes = () =>
    readdirSync(`/proc/${child.pid}/task`).reduce(
      (sum, task) => sum + status('voluntary_ctxt_switches', Number(task)),
      0,
    );
  try {
    await once(child.stdout, 'data', { signal: AbortSignal.timeout(60_000) });
    await sleep(SETTLE_MS);
    const before = wakes();
    await sleep(IDLE_MS);
    return { megabytes: status('VmRSS') / 1024, wakes: wakes() - before };
  } finally {
    // Neither child ends by itself when measured, so it is killed on failure too.
    child.kill();
  }
}
