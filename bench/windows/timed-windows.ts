/** Times the windows of an all but empty page, and opens them by bare protocol calls: the least that a window costs. */
import { setTimeout as sleep } from 'node:timers/promises';
import { BrowserProcess } from '@tarrowind/platform/desktop/windows/browser-process.ts';
import { median } from '../measuring/samples.ts';

const CALLS = 1000;

/** The page calls as often as it is answered "again". Its first call says that it is ready. */
export const PAGE_FILES: Record<string, string> = {
  'page.html': '<!doctype html><script type="module" src="page.js"></script>',
  'page.js': 'while (await bench.call());',
};

const BARE_BRIDGE = `globalThis.bench = { call: () => new Promise((resolve) => { globalThis.answer = resolve; send(''); }) }`;

/** Opens the page in a window, and answers each of its calls with what `onCall` says. */
export interface Opener {
  open(onCall: () => boolean): Promise<void>;
  end(): Promise<void>;
}

export interface Timings {
  first: number;
  next: number;
  call: number;
}

export async function timeWindows(start: () => Opener | Promise<Opener>): Promise<Timings> {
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

export async function throughBareCalls(): Promise<Opener> {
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
