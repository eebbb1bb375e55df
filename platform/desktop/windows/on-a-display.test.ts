/*
 * Checks the windows on real display servers, with a real browser and real key presses. A test
 * first starts a server of its own, Xvfb with openbox for X or weston for Wayland, and its name
 * goes into the environment. Programs started later inherit that, so this has to come before the
 * desktop is used. Then the test opens sample pages and looks from both sides: xdotool or the
 * debugging protocol tells what became of the window, the driver what the page sees. Results come
 * from other processes at their own pace, hence the polling. Where the needed programs are not
 * installed, the tests are skipped.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { canSetPolicy, startBrowserUnder } from '../testing/browser-start.ts';
import { drivenDesktop } from '../testing/driven-desktop.ts';
import { lacksPrograms } from '../testing/private-session.ts';
import { openSample, SAMPLE_BOUNDS } from '../testing/sample-desktop.ts';

const hasTools = !lacksPrograms('Xvfb', 'openbox', 'xdotool');

/**
 * A failed command does not throw: it yields what was printed, which may be nothing, and so
 * callers can poll until there is an answer.
 */
function xdotool(...args: string[]): string {
  return spawnSync('xdotool', args, { encoding: 'utf8' }).stdout.trim();
}

async function startDisplay(): Promise<void> {
  // Xvfb picks a free display number itself and writes it to its output once it is ready, so "99"
  // and a line break become ":99" below. Without -noreset it would start over whenever its last
  // client leaves, and xdotool is a client that comes and goes.
  const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1400x900x24']);
  onTestFinished(() => void server.kill());
  process.env.DISPLAY = `:${String(await once(server.stdout, 'data')).trim()}`;
  // It ends with its display.
  spawn('openbox', { stdio: 'ignore' });
  // The window manager announces the number of desktops, so an answer means that openbox is at
  // work.
  await expect.poll(() => xdotool('get_num_desktops')).not.toBe('');
}

async function startWayland(): Promise<void> {
  const folder = temporaryFolder();
  Object.assign(process.env, { XDG_RUNTIME_DIR: folder, WAYLAND_DISPLAY: 'wayland-1' });
  const compositor = spawn('weston', ['--backend=headless-backend.so', '--socket=wayland-1', '--no-config']);
  onTestFinished(() => void compositor.kill());
  await expect.poll(() => existsSync(join(folder, 'wayland-1'))).toBe(true);
}

test.runIf(hasTools)('on a display a window waits out of sight, is all page, and asks before it closes', async () => {
  await startDisplay();
  const { desktop, driver } = drivenDesktop();
  const window = await openSample(desktop, 'one.html');
  // This is the width given to Xvfb, whereas the display assumed before any reading has 1366.
  expect(desktop.screens.primary().bounds.width).toBe(1400);
  await expect.poll(() => xdotool('search', '--onlyvisible', '--name', 'Window one')).toBe('');

  await window.show();
  const page = await driver.page('one.html');
  await expect.poll(() => xdotool('getactivewindow', 'getwindowname')).toBe('Window one');
  await expect.poll(() => window.normalBounds()).toEqual(SAMPLE_BOUNDS);
  await expect.poll(() => page.evaluate(() => [innerWidth, innerHeight])).toEqual([800, 600]);

  let asked = 0;
  // Refuses the first request only: the first Alt+F4 makes the count 1 and the window stays, the
  // second makes it 2 and the window closes.
  window.on('close-requested', (event) => ++asked === 1 && event.preventDefault());
  xdotool('key', 'alt+F4');
  await expect.poll(() => asked).toBe(1);
  expect(await page.evaluate(() => document.title)).toBe('Window one');
  xdotool('key', 'alt+F4');
  await expect.poll(() => driver.openFiles()).toEqual([]);
});

test.runIf(hasTools && canSetPolicy())('a page that a company blocks on a display is told at once, too', async () => {
  await startDisplay();
  const { desktop } = drivenDesktop();
  await startBrowserUnder({ URLBlocklist: ['*'] });
  // Turns the rejection into a value. Had the window opened, it would arrive here itself, and the
  // check below would not find the sentence.
  const failure = await openSample(desktop, 'one.html').catch((error) => error);
  expect(sentenceOf(failure)).toBe(desktopFailures.browserFails);
});

test.runIf(!lacksPrograms('weston'))(
  'on Wayland, where none could bring it back, a window is not minimised, and gets its size but no more than its tile has',
  async () => {
    await startWayland();
    const { desktop, driver } = drivenDesktop();
    const window = await openSample(desktop, 'one.html');
    const page = await driver.page('one.html');
    const browser = await page.context().newCDPSession(page);
    const { width, height } = SAMPLE_BOUNDS;
    const frame = () => browser.send('Browser.getWindowForTarget');
    await expect.poll(frame).toMatchObject({ bounds: { windowState: 'normal', width, height } });
    // As a desktop does that arranges its windows side by side.
    const { windowId } = await frame();
    await browser.send('Browser.setWindowBounds', { windowId, bounds: { width: 700 } });
    // As a question does that needs less room than it was opened with.
    await window.setBounds({ ...SAMPLE_BOUNDS, height: 200 });
    await window.show();
    // Asked for 800 by 200 in a space of 700 by 600, the window gets the smaller of each.
    expect(window.normalBounds()).toMatchObject({ width: 700, height: 200 });
  },
);

test.runIf(hasTools && !lacksPrograms('weston')).each([
  ['X', startDisplay],
  ['Wayland', startWayland],
])('on %s a question is as high as its text and buttons, whoever draws the title bar', async (_, start) => {
  await start();
  const { desktop, driver } = drivenDesktop();
  // Its last line just fits: beside a scroll bar it would be two.
  const detail =
    'Your tasks and credentials will be sent to http://127.0.0.1:11434/v1.\n\nChanging this connection requires a new approval.';
  const question = { type: 'question', title: 'Connect', message: 'Connect?', detail, buttons: ['No'] } as const;
  // Nobody answers the question here, so its promise must not be awaited.
  void desktop.dialogs.ask(undefined, question);
  const box = await driver.page('message-box.html');
  await box.locator('main.readable').waitFor();
  const room = () => {
    const [text, buttons] = ['#detail', '#buttons'].map((part) =>
      document.querySelector(part)!.getBoundingClientRect(),
    );
    // Rounding down allows a gap of less than a pixel: 0.4 gives 0, while 1.2 gives 1 and an
    // overlap of 0.2 gives -1.
    return Math.floor(buttons!.top - text!.bottom);
  };
  expect(await box.evaluate(room)).toBe(0);
});

test.runIf(hasTools)('a window stays magnified when it is opened again later, until its size is set back', async () => {
  await startDisplay();
  const { desktop, driver } = drivenDesktop();
  // Asks for the page anew each time, since each pass of the loop opens another window.
  const scale = async () => (await driver.page('one.html')).evaluate(() => devicePixelRatio);
  // Each row has the scale at opening, the key, and the scale after it. The second row starts from
  // the 1.1 that the first left behind, and the third presses nothing, to see that the reset is
  // kept as well.
  for (const [before, key, after] of [
    [1, 'ctrl+plus', 1.1],
    [1.1, 'ctrl+0', 1],
    [1, '', 1],
  ] as const) {
    const window = await openSample(desktop, 'one.html');
    await window.show();
    await expect.poll(() => xdotool('getactivewindow', 'getwindowname')).toBe('Window one');
    expect(await scale()).toBeCloseTo(before);
    if (key) xdotool('key', key);
    await expect.poll(scale).toBeCloseTo(after);

    // So long that the browser ends.
    const profile = driver.browserProfile();
    // These must be faked before the window closes, or a timer started by the closing would run in
    // real time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    await new Promise<void>((resolve) => window.on('closed', resolve).close());
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    // With this folder gone, the scale that the next pass finds must have been kept elsewhere.
    await expect.poll(() => existsSync(profile)).toBe(false);
  }
});

test.runIf(hasTools && !lacksPrograms('setxkbmap'))(
  "a page keeps the browser's own shortcuts out, whatever letters the keyboard writes",
  async () => {
    await startDisplay();
    const { desktop, driver } = drivenDesktop();
    await (await openSample(desktop, 'one.html')).show();
    await expect.poll(() => xdotool('getactivewindow', 'getwindowname')).toBe('Window one');
    const page = await driver.page('one.html');
    // Adds to the title the keys whose default was already prevented when they got here: "KeyR"
    // adds "R". Preventing the others as well keeps the browser from acting on them.
    await page.evaluate(() =>
      addEventListener('keydown', (event) => {
        if (event.defaultPrevented) document.title += event.code.replace('Key', '');
        event.preventDefault();
      }),
    );
    // The ten keys of each row that begin with an English keyboard's "Q", "A" and "Z".
    const rows = [24, 38, 52].flatMap((first) => Array.from({ length: 10 }, (_, place) => `${first + place}`));
    const [press, altGr] = [['key', '--delay', '1', ...rows], 'ISO_Level3_Shift'];
    // Keys by their place on an English keyboard, whatever they write: up to the first N those
    // kept with Ctrl, then those kept with Ctrl and Shift.
    const usual = 'RTUOPSDHJNRTIOPJCBN';
    const layouts = { fr: usual, 'tr(f)': 'TYUIOPAHZMRTUIPHZVComma', ru: usual, gr: usual, il: usual };
    for (const [layout, kept] of Object.entries(layouts)) {
      await page.evaluate(() => (document.title = ''));
      spawnSync('setxkbmap', [layout]);
      // With AltGr held down too, none is a shortcut.
      xdotool('keydown', 'ctrl', 'keydown', altGr, ...press, 'keyup', altGr, ...press);
      // Ctrl is still down from the call before, and is released here so that the next layout
      // starts without it.
      xdotool('keydown', 'shift', ...press, 'keyup', 'shift', 'keyup', 'ctrl');
      await expect.poll(() => page.title(), { message: layout }).toBe(kept);
    }
  },
);

test.runIf(hasTools)('a reload that no page hears of leaves the window and what is typed there alone', async () => {
  await startDisplay();
  const { desktop, driver } = drivenDesktop();
  const window = await openSample(desktop, 'one.html');
  await window.show();
  const page = await driver.page('one.html');
  const field = page.getByRole('textbox');
  await field.fill('half a note');
  await expect.poll(() => xdotool('getactivewindow', 'getwindowname')).toBe('Window one');
  await page.evaluate(() => addEventListener('beforeunload', () => (document.title += '.')));
  // Each dot stands for one reload that got as far as asking the document to leave. The second
  // round shows that the first did not use up the protection.
  for (const asked of ['Window one.', 'Window one..']) {
    xdotool('key', 'XF86Reload');
    await expect.poll(() => page.title()).toBe(asked);
  }
  expect(await field.inputValue()).toBe('half a note');
  xdotool('key', 'ctrl+w');
  await expect.poll(() => window.isAlive()).toBe(false);
});

test.runIf(hasTools)('with a window open for weeks, another one opens', async () => {
  await startDisplay();
  const { desktop, driver } = drivenDesktop();
  await (await openSample(desktop, 'one.html')).show();
  await driver.page('one.html');
  // As a system does that clears its temporary folder of what was not used for days. It leaves sockets in use.
  for (const entry of readdirSync(driver.browserProfile(), { recursive: true, withFileTypes: true }))
    if (entry.isFile() || entry.isSymbolicLink()) rmSync(join(entry.parentPath, entry.name), { force: true });
  await openSample(desktop, 'two.html');
  // The first window must still be there: a fresh browser with the second one alone would not do.
  expect(await driver.openFiles()).toEqual(['one.html', 'two.html']);
});

test.runIf(hasTools)('a question that has got behind its window comes forward at the next close or quit', async () => {
  await startDisplay();
  const { desktop } = drivenDesktop();
  const expectInFront = (title: string) => expect.poll(() => xdotool('getactivewindow', 'getwindowname')).toBe(title);
  const window = await openSample(desktop, 'one.html');
  // The two refusals keep the window and the application there for the second way to be tried.
  window.on('close-requested', (event) => event.preventDefault());
  desktop.application.onQuitRequested((event) => event.preventDefault());
  await window.show();
  void desktop.dialogs.ask(window, { type: 'warning', title: 'Keep it?', message: 'Unsaved.', buttons: ['Keep'] });
  await expectInFront('Keep it?');

  for (const tryAgain of [() => xdotool('key', 'alt+F4'), () => desktop.application.quit()]) {
    // Again and again, since the box may still be on its way to the front.
    await expect.poll(() => window.show().then(() => xdotool('getactivewindow', 'getwindowname'))).toBe('Window one');
    // The window is in front now, so Alt+F4 goes to it and not to the box.
    tryAgain();
    await expectInFront('Keep it?');
  }
});
