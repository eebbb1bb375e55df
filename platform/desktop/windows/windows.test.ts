/*
 * Drives a real Chromium through the desktop's windows and checks what the program, the page and
 * the user get to see. A test builds its own desktop with `drivenDesktop`, opens sample pages
 * through `openSample`, and reaches the same browser from outside through `driver`, which plays
 * the user or runs code in a page. The browser follows late, so outcomes are mostly polled for
 * instead of read once. Where a test has to skip seconds or minutes, it fakes `setTimeout` and
 * `clearTimeout` alone, so that pipes and processes go on in real time.
 */
import { once } from 'node:events';
import { existsSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { DesktopWindow, Sender } from '../desktop-platform.ts';
import { browserProcesses } from '../testing/browser-processes.ts';
import { canSetPolicy, startBrowserBy, startBrowserUnder } from '../testing/browser-start.ts';
import { drivenDesktop } from '../testing/driven-desktop.ts';
import { openSample, SAMPLE_BOUNDS, SAMPLE_BRIDGE } from '../testing/sample-desktop.ts';
import { ProtocolPipe } from './protocol-pipe.ts';

/** The sample bridge, as code that runs in a page sees it. */
declare const sample: {
  /**
   * Settles with what the window's request handler returns, or rejects with the message of what it
   * throws.
   */
  ask(...values: unknown[]): Promise<unknown>;
  /**
   * The function it returns ends this one registration, even if the same callback was registered
   * twice.
   */
  onNews(callback: (...values: unknown[]) => void): () => void;
  /**
   * What a callback of `onFlush` returns travels back to the program as a request named
   * "drafts.onFlush", which `onNews` has no need of.
   */
  drafts: { ask(...values: unknown[]): Promise<unknown>; onFlush(callback: () => unknown): () => void };
};

/**
 * The list it returns goes on growing after the return, so a test can poll it and compare the
 * whole history, order included. The listeners must be in place before the event is caused, since
 * nothing earlier is recorded.
 */
function eventsOf(window: DesktopWindow): string[] {
  const heard: string[] = [];
  window.on('close-requested', () => heard.push('close-requested'));
  window.on('page-gone', (reason) => heard.push(`page-gone: ${reason}`));
  window.on('closed', () => heard.push('closed'));
  return heard;
}

/**
 * Waits for both traces to go, the profile's folder and the processes that run with it, as they
 * may vanish some time after the last window.
 */
async function expectBrowserGone(profile: string): Promise<void> {
  await expect.poll(() => existsSync(profile)).toBe(false);
  await expect.poll(() => browserProcesses(profile)).toEqual([]);
}

describe('the life of windows', () => {
  test('a cancelled close, a crashed page and a killed browser are each heard, and the next window is fresh', async () => {
    const { desktop, driver } = drivenDesktop();
    const windows = await Promise.all(['one.html', 'two.html', 'three.html'].map((page) => openSample(desktop, page)));
    const [one, two] = windows as [DesktopWindow, DesktopWindow];
    // The lists stand in the order of the windows, so `heard[1]` is that of "two.html".
    const heard = windows.map(eventsOf);
    await Promise.all(windows.map((window) => window.show()));

    // `eventsOf` has its own listener on this window, so the request is still recorded though it
    // is cancelled here.
    one.on('close-requested', (event) => event.preventDefault());
    // With `runBeforeUnload` Playwright asks the page to close as a user would, and does not wait
    // until it has closed. That is why the outcome is polled for.
    await (await driver.page('one.html')).close({ runBeforeUnload: true });
    await expect.poll(() => heard[0]).toEqual(['close-requested']);
    expect(await (await driver.page('one.html')).evaluate(() => document.title)).toBe('Window one');

    const doomed = await driver.page('two.html');
    // The page that should answer is the one that crashes, so the command is not awaited, and its
    // likely failure is caught lest it count as an unhandled rejection.
    (await doomed.context().newCDPSession(doomed)).send('Page.crash').catch(() => {});
    await expect.poll(() => heard[1]).toEqual([expect.stringMatching(/^page-gone: (crashed|killed)/)]);
    // A window outlives its page: the second is no longer alive but not destroyed either, and the
    // first is untouched by the crash of its neighbour.
    expect([two.isAlive(), two.isDestroyed(), one.isAlive()]).toEqual([false, false, true]);

    const profile = driver.browserProfile();
    process.kill(browserProcesses(profile)[0]!, 'SIGKILL');
    // SIGKILL leaves the browser no time to say goodbye, so the loss must be noticed from outside.
    // The third window, to which nothing had happened, tells first that its page is gone and then
    // that it is closed.
    await expect.poll(() => heard[2]).toEqual(['page-gone: browser-exited', 'closed']);
    expect(heard[0]).toEqual(['close-requested', 'page-gone: browser-exited', 'closed']);
    // The first entry is the crash from before. A page that is gone already is not reported gone a
    // second time, so "closed" is all that follows.
    expect(heard[1]?.slice(1)).toEqual(['closed']);

    const fresh = eventsOf(await openSample(desktop, 'one.html'));
    // Just the new page is open: the windows lost with the killed browser do not come back with
    // the next one.
    await expect.poll(() => driver.openFiles()).toEqual(['one.html']);
    await (await driver.page('one.html')).close({ runBeforeUnload: true });
    // The same request as for the first window, but nobody cancels it, so here the close goes
    // through.
    await expect.poll(() => fresh).toEqual(['close-requested', 'closed']);
    await expectBrowserGone(profile);
  });

  test('the browser starts with the first window, and ends ten seconds after the last', async () => {
    const { desktop, driver } = drivenDesktop();
    expect(driver.browserProfile()).toBe('');
    // Must come before the window closes, or the ten seconds would be counted by the real clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    (await openSample(desktop, 'one.html')).close();
    const profile = driver.browserProfile();

    // One millisecond short of the ten seconds, so the second window still finds the first browser
    // running.
    await vi.advanceTimersByTimeAsync(9999);
    const second = await openSample(desktop, 'two.html');
    // Had the second window not called off the pending end, it would come due within this minute.
    // The unchanged profile below shows that the browser is still the same one.
    await vi.advanceTimersByTimeAsync(60_000);
    await second.show();
    expect([driver.browserProfile(), second.isAlive()]).toEqual([profile, true]);

    second.close();
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    await expectBrowserGone(profile);
  });

  test('loading fails for a missing page, and for a window that is destroyed or led elsewhere first', async () => {
    const { desktop } = drivenDesktop();
    // The spy lets the real method run and keeps what it returned, which gives the test a way to
    // the session of a window it opened.
    const sessions = vi.spyOn(ProtocolPipe.prototype, 'openSession');
    const options = { bounds: SAMPLE_BOUNDS, bridge: SAMPLE_BRIDGE, onRequest: () => {} };
    await expect((await desktop.windows.open({ ...options, page: 'lost.html' })).load()).rejects.toThrow('is missing');

    const window = await desktop.windows.open({ ...options, page: 'one.html' });
    window.destroy();
    await expect(window.load()).rejects.toThrow('was closed');
    // Showing a destroyed window is no error: the promise resolves and nothing happens.
    await window.show();

    const led = await desktop.windows.open({ ...options, page: 'one.html' });
    // The last session opened is taken for that of the window above. A command posted on it leads
    // the page away behind the window's back, before `load` is called.
    sessions.mock.results.at(-1)?.value.post('Page.navigate', { url: 'about:blank' });
    await expect(led.load()).rejects.toThrow('was closed');
  });

  test('a browser that cannot start is reported, to the log with its last words, and tried again for the next window', async () => {
    const { desktop } = drivenDesktop();
    const path = process.env.PATH;
    // The folder holds nothing but the script written below, so a search of the path finds that in
    // place of the real browser.
    process.env.PATH = temporaryFolder();
    const program = join(process.env.PATH, 'chromium');
    // Two lines in the form of Chromium's log. The expected report leaves out the bracketed
    // prefixes and puts the later line first: "No usable sandbox!" is written last and stands
    // before "No bus!".
    const noise = `[7:7:0105/091244.031000:ERROR:dbus/bus.cc:405] ${'No bus! '.repeat(40)}`;
    const script = `printf '%s\\n' '${noise}' '[7:7:0105/091244.032000:FATAL:zygote.cc:130] No usable sandbox!' >&2`;
    writeFileSync(program, `#!/bin/sh\n${script}\nexit 1\n`, { mode: 0o755 });
    const failure = await openSample(desktop, 'one.html').catch((error) => error);
    // The user gets the general sentence, while the program's path and its words go to the log.
    expect(sentenceOf(failure)).toBe(desktopFailures.browserFails);
    expect(redactForLog(failure)).toContain(`${program} said: No usable sandbox! < No bus!`);
    // The path belongs to the whole process, so it has to be put back before a window can find the
    // real browser again.
    process.env.PATH = path;
    expect((await openSample(desktop, 'one.html')).isAlive()).toBe(true);
  });

  test('a browser that a busy disk needs a minute to read is waited for', async () => {
    const { desktop } = drivenDesktop();
    const folder = temporaryFolder();
    // Two files serve as signals: the script creates `asked` once it runs, and waits until the
    // test creates `read`.
    const [asked, read] = [join(folder, 'asked'), join(folder, 'read')];
    // `exec` puts the browser in the place of the shell, so it keeps the process and the open
    // pipes that the desktop is waiting on. The shell's `sleep` runs on real time, whatever the
    // test does to its clock.
    await startBrowserBy(`touch ${asked}; while [ ! -e ${read} ]; do sleep 0.05; done; exec "$browser" "$@"`);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });

    const opening = openSample(desktop, 'one.html');
    // The clock may move on only after the script has begun, so that the minute falls into the
    // browser's start.
    await expect.poll(() => existsSync(asked)).toBe(true);
    await vi.advanceTimersByTimeAsync(60_000);
    writeFileSync(read, '');
    expect((await opening).isAlive()).toBe(true);
  });

  // Runs where the machine lets the test set a browser policy. The last column is what the log
  // must say, so that a refusal can be told from a slow start.
  test.runIf(canSetPolicy()).each([
    ['to drive the pages', { DeveloperToolsAvailability: 2 }, /Not allowed \(\S+chromium said: /],
    ['all but a list of sites', { URLBlocklist: ['*'] }, /blocks \S+one\.html/],
  ])('a company that forbids %s is told at once, not taken for slowness', async (_, policy, why) => {
    const { desktop } = drivenDesktop();
    await startBrowserUnder(policy);
    const failure = await openSample(desktop, 'one.html').catch((error) => error);
    expect(sentenceOf(failure)).toBe(desktopFailures.browserFails);
    expect(redactForLog(failure)).toMatch(why);
  });

  test('a window appears as it was placed, follows the user and keeps its minimum', async () => {
    const { desktop, driver } = drivenDesktop();
    const window = await openSample(desktop, 'one.html');
    expect(desktop.screens.primary().workArea).toEqual({ x: 0, y: 0, width: 1600, height: 1000 });
    // Before the first `show`, `WindowFrame` just notes the state. It places the window at its
    // normal bounds first and applies the state after that, which is why the bounds below are
    // still those of the sample.
    await window.setState('maximized');
    await window.show();
    expect([window.state(), window.normalBounds()]).toEqual(['maximized', SAMPLE_BOUNDS]);

    const states: string[] = [];
    window.on('state-changed', () => states.push(window.state()));
    // From maximised to fullscreen the window passes through "normal", but that step is not told:
    // the state is adopted once, when the wanted one is reached. So three calls add three entries.
    for (const state of ['fullscreen', 'normal', 'minimized'] as const) await window.setState(state);
    // Brings the window back from minimised. It was normal before, which makes "normal" the fourth
    // entry.
    await window.show();
    expect([states, window.normalBounds()]).toEqual([['fullscreen', 'normal', 'minimized', 'normal'], SAMPLE_BOUNDS]);

    const moved = vi.fn();
    window.on('moved', moved).setMinimum({ width: 760, height: 560 });
    const page = await driver.page('one.html');
    const user = await page.context().newCDPSession(page);
    const { windowId } = await user.send('Browser.getWindowForTarget');
    // A second session plays the user's hand, so the desktop has to find out by itself. The width
    // of 600 lies below the minimum of 760, the height of 700 above that of 560.
    await user.send('Browser.setWindowBounds', { windowId, bounds: { left: 200, top: 100, width: 600, height: 700 } });
    // Grown to the larger of each pair, 760 by 700, with the corner left where the user put it.
    await expect.poll(() => window.normalBounds()).toEqual({ x: 200, y: 100, width: 760, height: 700 });
    expect(moved).toHaveBeenCalled();
    await expect.poll(() => page.evaluate(() => [innerWidth, innerHeight])).toEqual([760, 700]);
  });
});

describe('the bridge', () => {
  test('carries requests, answers, failures, pushes and replies', async () => {
    const { desktop, driver } = drivenDesktop();
    const requests: unknown[][] = [];
    const window = await openSample(desktop, 'one.html', async (member, values) => {
      requests.push([member, values]);
      if (values[0] === 'fail') throw new Error('It’s no use.');
      // `globalThis` refers to itself and cannot be written as JSON, so the answer itself fails.
      // The page must then get an error instead of waiting for ever.
      return values[0] === 'cycle' ? globalThis : values[0];
    });
    const page = await driver.page('one.html');

    // Characters of several bytes, a surrogate pair, a null character and a quote that needs
    // escaping: 5 code units, repeated to 500,000, so the text is also too long for one small
    // read.
    const long = 'é😀\0"'.repeat(100_000);
    // Compared inside the expression, so that a failure prints `false` and not half a million
    // characters.
    expect((await page.evaluate((text) => sample.ask(text), long)) === long).toBe(true);
    expect(await page.evaluate(() => sample.drafts.ask(undefined, null, { a: [1] }, undefined))).toBeUndefined();
    // The undefined value at the end is dropped, and the one at the start keeps its place.
    // `toStrictEqual` is needed to tell an undefined entry from a missing one.
    expect(requests[1]).toStrictEqual(['drafts.ask', [undefined, null, { a: [1] }]]);
    const failure = (value: string) => page.evaluate((it) => sample.ask(it).catch((error) => error.message), value);
    expect(await failure('fail')).toBe('It’s no use.');
    expect(await failure('cycle')).toMatch(/circular/);

    // A handle leaves the list in the page, where later pushes still add to it. It is read at the
    // end with `jsonValue`.
    const heard = await page.evaluateHandle(() => {
      const heard: unknown[] = [];
      const note = (...values: unknown[]) => heard.push(values);
      // Throws on the push and is called first, to show that the listeners after it are still
      // served.
      sample.onNews(() => JSON.parse('throws'));
      const unsubscribe = sample.onNews(note);
      sample.onNews(note);
      unsubscribe();
      // The second call must do nothing. If it removed the other registration of `note`, "home"
      // would not be heard at all.
      unsubscribe();
      sample.drafts.onFlush(async (...values) => ({ saved: true, values }));
      sample.drafts.onFlush(() => JSON.parse('throws'));
      return heard;
    });
    // Drops the four requests made so far, so that the count below is that of the replies.
    requests.length = 0;
    window.push('onNews', 'home', undefined);
    window.push('drafts.onFlush', 'ticket');
    await expect.poll(() => requests.length).toBe(2);
    // The ticket ties a reply to its push. It stays with the bridge: the callback gets no values,
    // as the empty list shows.
    expect(requests).toContainEqual(['drafts.onFlush', ['ticket', { saved: true, values: [] }]]);
    // A callback that throws is answered for with the bare ticket, so the program learns that no
    // result will come.
    expect(requests).toContainEqual(['drafts.onFlush', ['ticket']]);
    expect(await heard.jsonValue()).toEqual([['home']]);
  });

  test('tells which window, frame and address asked, and cannot be changed or bypassed', async () => {
    const { desktop, driver } = drivenDesktop();
    const senderOf = (_member: string, _values: unknown[], sender: Sender) => sender;
    const [one, two] = await Promise.all(
      [1, 2].map((n) => openSample(desktop, n === 1 ? 'one.html' : 'two.html', senderOf)),
    );
    const page = await driver.page('one.html');
    const address = desktop.windows.pageAddress('one.html');

    // `Reflect` answers a refused change with `false` where an assignment could throw, so one list
    // can hold all attempts. Its last entry looks for a raw channel left among the page's globals.
    const tampering = await page.evaluate(() => [
      Reflect.set(globalThis, 'sample', {}),
      Reflect.deleteProperty(globalThis, 'sample'),
      Reflect.set(sample, 'ask', () => {}),
      Reflect.set(sample, 'more', () => {}),
      Reflect.deleteProperty(sample.drafts, 'ask'),
      Object.getOwnPropertyNames(globalThis).some((name) => /tarrowind|^receive_/i.test(name)),
    ]);
    expect(tampering).not.toContain(true);

    expect(await page.evaluate(() => sample.ask())).toEqual({ windowId: one!.id, address, mainFrame: true });
    expect(await (await driver.page('two.html')).evaluate(() => sample.ask())).toMatchObject({ windowId: two!.id });
    // A frame without an address of its own has the bridge too, but its requests are marked as not
    // from the main frame, and carry another address than the page's.
    const fromFrame = await page.evaluate(async () => {
      const frame = document.body.appendChild(document.createElement('iframe')).contentWindow!;
      const raw = Object.getOwnPropertyNames(frame).filter((name) => /tarrowind/i.test(name));
      return { raw, sender: await Reflect.get(frame, 'sample').ask() };
    });
    expect(fromFrame).toMatchObject({ raw: [], sender: { windowId: one!.id, mainFrame: false } });
    expect(fromFrame.sender.address).not.toBe(address);

    // Swaps `JSON.stringify` during the call, to send a member that the bridge does not offer. The
    // refusal shows that the name is checked where the request arrives, not just in the page.
    const forged = await page.evaluate(() => {
      const { stringify } = JSON;
      JSON.stringify = (request) => stringify({ ...request, member: 'secret' });
      const answer = sample.ask().catch((error) => error.message);
      JSON.stringify = stringify;
      return answer;
    });
    expect(forged).toBe('This window has no such request.');

    // Changes the address without loading anything, so the sender's address must follow the page
    // as it stands when it asks.
    await page.evaluate(() => history.pushState(null, '', 'two.html#x'));
    expect(await page.evaluate(() => sample.ask())).toMatchObject({
      address: address.replace('one.html', 'two.html#x'),
    });
  });
});

test('a page gets nowhere: no new window, no other site, no request, no question of its own', async () => {
  const reached: unknown[] = [];
  // Whatever connects leaves an entry in `reached`, even if nothing is sent. Port 0 lets the
  // system choose a free one.
  const server = createServer((socket) => reached.push(socket.destroy())).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { desktop, driver } = drivenDesktop();
  const window = await openSample(desktop, 'one.html', () => 'still here');
  const heard = eventsOf(window);
  const page = await driver.page('one.html');

  const outcomes = await page.evaluate(async (outside) => {
    // "no-cors" lets a request to another site succeed without that site's consent, so a failure
    // means that it was stopped on this side.
    const refused = (address: string) =>
      fetch(address, { mode: 'no-cors' }).then(
        () => false,
        () => true,
      );
    const image = Object.assign(new Image(), { src: outside });
    // None of these attempts to leave is awaited. If one got through, the page would be replaced
    // and the evaluation lost with it.
    document.querySelector('a')!.click();
    location.href = outside;
    location.href = 'two.html';
    location.reload();
    document.body.appendChild(Object.assign(document.createElement('iframe'), { src: outside }));
    const call = new RTCPeerConnection();
    // Settles with the first candidate. A null one means that the search ended without finding any
    // route, so a call could not leak past the page's limits.
    const callRoute = new Promise<unknown>((resolve) => {
      call.addEventListener('icecandidate', ({ candidate }) => resolve(candidate));
    });
    // Without a channel or a track there would be nothing to connect, and no search for routes
    // would start.
    call.createDataChannel('');
    await call.setLocalDescription();
    return {
      callRoute: await callRoute,
      opened: open(outside),
      fetches: await Promise.all(
        [outside, 'https://elsewhere.example/', 'sample.js', 'file:///etc/passwd'].map(refused),
      ),
      image: await image.decode().catch(() => 'refused'),
      confirmed: Reflect.get(globalThis, 'confirm')('Sure?'),
    };
  }, outside);
  const fetches = [true, true, true, true];
  expect(outcomes).toEqual({ callRoute: null, opened: null, fetches, image: 'refused', confirmed: false });

  // As with Ctrl+N: the browser itself opens a window.
  const browser = await page.context().browser()!.newBrowserCDPSession();
  await browser.send('Target.createTarget', { url: outside, newWindow: true });
  const pageCount = async () =>
    (await browser.send('Target.getTargets', { filter: [{ type: 'page' }] })).targetInfos.length;
  // The foreign page may exist for a moment, so the count is polled until our own page is the one
  // left.
  await expect.poll(pageCount).toBe(1);

  expect(await page.evaluate(() => sample.ask())).toBe('still here');
  // The page stayed at its address, the window told of nothing, and no connection reached the
  // server.
  expect([window.address(), heard, reached]).toEqual([desktop.windows.pageAddress('one.html'), [], []]);

  // As with a click on the browser's icon, which asks for our window only where there is none.
  const onMissed = vi.fn();
  desktop.windows.onMissed(onMissed);
  const openOwn = () => browser.send('Target.createTarget', { url: 'chrome://newtab/', newWindow: true });
  await openOwn();
  await expect.poll(pageCount).toBe(1);
  expect(onMissed).not.toHaveBeenCalled();
  window.destroy();
  // The browser outlives its last window for a while, so it can still be asked for a new one here.
  await expect.poll(pageCount).toBe(0);
  await openOwn();
  await expect.poll(() => onMissed).toHaveBeenCalledOnce();
});

test('text is copied through a window', async () => {
  const { desktop, driver } = drivenDesktop();
  await expect(desktop.opener.copyText('early')).rejects.toThrow('only while a window is open');
  await (await openSample(desktop, 'one.html')).show();
  // Quotes, a backslash and an accented letter would come out changed if the text were put into
  // code unescaped.
  await desktop.opener.copyText('"quoted" \\ é');
  const page = await driver.page('one.html');
  // Pasting as a user does reads the text back from the clipboard itself.
  await page.getByLabel('Note').press('ControlOrMeta+v');
  expect(await page.getByLabel('Note').inputValue()).toBe('"quoted" \\ é');
});

test('a page can start a worker from its own files, which reaches no other site', async () => {
  const { desktop } = drivenDesktop();
  // Resolved by the page's request, so a worker that does not start leaves the test waiting until
  // its time is up.
  const told = Promise.withResolvers<unknown[]>();
  await openSample(desktop, 'worker.html', (_, values) => told.resolve(values));
  expect(await told.promise).toEqual(['refused']);
});
