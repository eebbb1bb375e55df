/** What a window costs through the desktop layer, beside the same steps done by bare protocol calls. All headless. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { SAMPLE_BOUNDS, sampleDesktop } from '@tarrowind/platform/desktop/testing/sample-desktop.ts';
import { BrowserProcess } from '@tarrowind/platform/desktop/windows/browser-process.ts';
import { type Figure, median } from '../figure.ts';

const RUNS = 5;
const CALLS = 1000;
/** Longer than the browser is kept after the last window. */
const SETTLE_MS = 13_000;
const IDLE_MS = 5000;

/** The page calls as often as it is answered "again". Its first call says that it is ready. */
const PAGE_FILES: Record<string, string> = {
  'page.html': '<!doctype html><script type="module" src="page.js"></script>',
  'page.js': 'while (await bench.call());',
};

const BARE_BRIDGE = `globalThis.bench = { call: () => new Promise((resolve) => { globalThis.answer = resolve; send(''); }) }`;

/** Opens the page in a window, and answers each of its calls with what `onCall` says. */
interface Opener {
  open(onCall: () => boolean): Promise<void>;
  end(): Promise<void>;
}

interface Timings {
  first: number;
  next: number;
  call: number;
}

export async function measure(): Promise<Figure[]> {
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY']) delete process.env[name];
  const folder = mkdtempSync(join(tmpdir(), 'tw-bench-'));
  try {
    for (const [name, text] of Object.entries(PAGE_FILES)) writeFileSync(join(folder, name), text);
    return [...(await speedFigures(folder)), ...(process.platform === 'linux' ? await idleFigures(folder) : [])];
  } finally {
    rmSync(folder, { recursive: true });
  }
}

async function speedFigures(pages: string): Promise<Figure[]> {
  const ours: Timings[] = [];
  const bare: Timings[] = [];
  for (let run = 0; run < RUNS; run++) {
    ours.push(await time(() => throughDesktop(pages)));
    bare.push(await time(throughBareCalls));
  }
  const figure = (name: string, step: keyof Timings): Figure => ({
    name,
    unit: 'ms',
    value: median(ours.map((timings) => timings[step])),
    reference: { name: 'bare protocol calls', value: median(bare.map((timings) => timings[step])) },
  });
  return [
    figure('browser start to the first page’s ready', 'first'),
    figure('next window to its ready', 'next'),
    figure('a bridge call’s round trip', 'call'),
  ];
}

async function time(start: () => Opener | Promise<Opener>): Promise<Timings> {
  const started = performance.now();
  const opener = await start();
  const [first] = await callTimes(opener, 1);
  // A second window follows the first by seconds, not while the browser is still starting.
  await sleep(1000);
  const asked = performance.now();
  const calls = await callTimes(opener, CALLS);
  await opener.end();
  const trips = calls.slice(1).map((at, index) => at - calls[index]!);
  return { first: first! - started, next: calls[0]! - asked, call: median(trips) };
}

/** Opens a window and resolves to the times at which its page's calls arrived. */
function callTimes(opener: Opener, count: number): Promise<number[]> {
  const times: number[] = [];
  return new Promise((resolve, reject) => {
    const onCall = () => {
      if (times.push(performance.now()) === count) resolve(times);
      return times.length < count;
    };
    opener.open(onCall).catch(reject);
  });
}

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

async function throughBareCalls(): Promise<Opener> {
  const running = await BrowserProcess.start({ headless: true, debuggingPort: false });
  const { browser } = running.pipe;
  browser.on<{ requestId: string; request: { url: string } }>('Fetch.requestPaused', ({ requestId, request }) => {
    const name = new URL(request.url).pathname.slice(1);
    const responseHeaders = [{ name: 'Content-Type', value: name.endsWith('.js') ? 'text/javascript' : 'text/html' }];
    const body = btoa(PAGE_FILES[name] ?? '');
    browser.post('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
  });
  let onCall = () => false;
  browser.on<{ sessionId: string }>('Target.attachedToTarget', ({ sessionId }) => {
    const page = running.pipe.openSession(sessionId);
    page.on('Runtime.bindingCalled', () => page.post('Runtime.evaluate', { expression: `answer(${onCall()})` }));
    page.post('Page.enable');
    page.post('Runtime.enable');
    page.post('Runtime.addBinding', { name: 'send' });
    page.post('Page.addScriptToEvaluateOnNewDocument', { source: BARE_BRIDGE });
    page.post('Runtime.runIfWaitingForDebugger');
  });
  const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: [{ type: 'page' }] };
  await Promise.all([browser.send('Fetch.enable'), browser.send('Target.setAutoAttach', attach)]);
  return {
    open(handler) {
      onCall = handler;
      return browser.send('Target.createTarget', { url: 'https://bench.invalid/page.html', newWindow: true });
    },
    end: () => running.end(),
  };
}

/** A process that has had a window and closed it, beside processes that never did anything. */
async function idleFigures(folder: string): Promise<Figure[]> {
  const wait = `console.log('idle'); setInterval(() => {}, 2 ** 30);`;
  const afterWindow = `
    import { openSample, sampleDesktop } from '${import.meta.resolve('@tarrowind/platform/desktop/testing/sample-desktop.ts')}';
    (await openSample(sampleDesktop(), 'one.html')).close();
    console.log('idle');`;
  const [ours, bare, typed] = await Promise.all([
    idleCost(join(folder, 'desktop.mts'), afterWindow),
    idleCost(join(folder, 'bare.mjs'), wait),
    idleCost(join(folder, 'bare.mts'), wait),
  ]);
  const memory = { name: 'resident memory with no window', unit: 'MB', value: ours.megabytes } as const;
  return [
    { ...memory, reference: { name: 'bare Node', value: bare.megabytes } },
    { ...memory, reference: { name: 'bare Node on a TypeScript file', value: typed.megabytes } },
    {
      name: `wake-ups in ${IDLE_MS / 1000} s with no window`,
      unit: 'wakes',
      value: ours.wakes,
      reference: { name: 'bare Node', value: bare.wakes },
    },
  ];
}

async function idleCost(file: string, script: string): Promise<{ megabytes: number; wakes: number }> {
  writeFileSync(file, script);
  const child = spawn(process.execPath, [file], { stdio: ['ignore', 'pipe', 'inherit'] });
  const status = (name: string, task = child.pid) =>
    Number(
      new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(readFileSync(`/proc/${child.pid}/task/${task}/status`, 'utf8'))![1],
    );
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
    child.kill();
  }
}
