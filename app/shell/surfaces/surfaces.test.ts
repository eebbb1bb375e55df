/*
 * Runs window transitions, closing, the choice of the primary window and the return of saved
 * places against a real shell whose pages are fixtures. Tests start a shell, open windows through
 * the openers and then look from two sides: the files the driver has open, and what a page
 * receives or gets as an answer. Closing can finish after the opener has resolved, so lists of
 * open files are polled rather than read once.
 */
import { describe, expect, test, vi } from 'vitest';
import { ask, failToSaveDrafts, navigations } from '../../testing/fixture-pages.ts';
import { setupIdentity } from '../setup/identity.ts';
import { startShell } from '../testing/start-shell.ts';
import { openRememberWindow } from './capture-window.ts';
import { openManagerWindow, openOnboardingWindow } from './open-surface.ts';
import { openPrimaryWindow } from './primary-window.ts';

/**
 * The user gets this general sentence for either failure below, while the precise reason goes only
 * to the log.
 */
const LOAD_FAILED = 'The next screen could not open. Your progress is saved. Please try again.';

describe('a transition', () => {
  test('is joined by a request for the same window, waited for by another, and not needed again', async () => {
    const { shell, driver } = await startShell();
    // Sign-in starts at once and both manager requests wait for it. When it ends, 'help' becomes
    // the pending transition and 'memory' finds its own key under way, so it shares that result
    // and its navigation is dropped.
    await Promise.all([
      openOnboardingWindow(shell),
      openManagerWindow(shell, 'help'),
      openManagerWindow(shell, 'memory'),
    ]);
    await expect.poll(() => driver.openFiles()).toEqual(['manager.html']);
    const page = await driver.page('manager.html');
    // The manager is already open, so this only brings it forward and navigates it. That gives
    // 'help' from the first opening and 'settings' from here.
    await openManagerWindow(shell, 'settings');
    await expect.poll(() => navigations(page)).toEqual(['help', 'settings']);
  });

  test('serves the new page before it is ready, and closes the old window only afterwards', async () => {
    // A silent page does not report ready by itself, which leaves the transition open until the
    // test asks 'ready' in its name.
    const { shell, driver, open } = await startShell({ silent: ['manager'] });
    const setup = await open('setup');
    const opening = openManagerWindow(shell);
    const manager = await driver.page('manager.html');
    expect(await ask(manager, 'getAutostart')).toBe(false);

    // The hash changes the sender's address, so it no longer equals the one being waited for.
    // Further down, replaceState restores the address without reloading the page.
    await manager.evaluate('location.hash = "elsewhere"');
    expect(await ask(manager, 'ready')).toEqual({ refused: 'Unknown setup window.' });
    expect(await ask(setup, 'getAccountStatus')).toMatchObject({ accountReady: true });

    await manager.evaluate('history.replaceState(null, "", "manager.html")');
    await ask(manager, 'ready');
    await opening;
    await expect.poll(() => driver.openFiles()).toEqual(['manager.html']);
    // On Home it begins by itself; its user may have pressed something since.
    expect(await navigations(manager)).toEqual([]);
  });

  test.each([
    ['Renderer readiness timed out', () => vi.advanceTimersByTime(15_000)],
    ['Destination closed before it was ready', (window: { close(): void }) => window.close()],
  ])('leaves the old window in service when: %s', async (reason, fail) => {
    const { shell, driver, open, log } = await startShell({ silent: ['manager'] });
    const setup = await open('setup');
    // Switched on after setup has opened and before the manager is asked for, so the readiness
    // timeout falls under the fake clock. It still advances with real time, so other timeouts in
    // the process do not hang.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    const failure = openManagerWindow(shell).catch((error: Error) => error.message);
    // The page has to be loaded first, so that only its report is missing when the failure
    // strikes.
    await (await driver.page('manager.html')).waitForLoadState();
    // The slot of the window being opened answers here, although the manager is not yet in
    // service.
    fail(shell.slots.surfaceWindow('manager')!);
    vi.useRealTimers();

    expect(await failure).toBe(LOAD_FAILED);
    expect(log.lines).toContain(`error Tarrowind manager window failed to become ready: ${reason}`);
    await expect.poll(() => driver.openFiles()).toEqual(['setup.html']);
    expect(await ask(setup, 'getAccountStatus')).toMatchObject({ accountReady: true });
  });

  test('counts as done when the user keeps an unsaved draft, and the manager stays', async () => {
    const { driver, open } = await startShell();
    const manager = await open('manager');
    await failToSaveDrafts(manager);
    const signedOut = ask(manager, 'signOut');
    await driver.answer('Keep window open');
    // Keeping the window is no failure: the transition destroys the new sign-in window and ends
    // normally, and the account is signed out all the same.
    expect(await signedOut).toEqual({ ok: true });
    await expect.poll(() => driver.openFiles()).toEqual(['manager.html']);
    expect(await ask(manager, 'getAccountStatus')).toMatchObject({ state: 'signed-out', identity: { ready: false } });
  });
});

test('the manager closes unasked with its draft saved, and otherwise only with consent', async () => {
  const { shell, driver, open } = await startShell();
  await (await open('manager')).close({ runBeforeUnload: true });
  await expect.poll(() => driver.openFiles()).toEqual([]);

  const page = await open('manager');
  await failToSaveDrafts(page);
  await page.close({ runBeforeUnload: true });
  expect(await driver.answer('Close with unsaved draft')).toContain(
    'Your latest draft could not be confirmed as saved.',
  );
  await expect.poll(() => driver.openFiles()).toEqual([]);
  // A guard left behind would keep an entry for a window that no longer exists.
  expect(shell.draftCloseGuards.size).toBe(0);
});

test('the primary window follows how far the user has come, but an open sign-in window goes first', async () => {
  const { shell, engine, driver, open } = await startShell();
  const identity = await setupIdentity(engine);
  const expectPrimaryAfter = async (actions: string[], file: string) => {
    for (const action of actions) await shell.setupProgress.update(identity, { action });
    await openPrimaryWindow(shell);
    await expect.poll(() => driver.openFiles()).toEqual([file]);
  };
  await expectPrimaryAfter([], 'onboarding.html');
  // 'start' moves the progress past the welcome step, yet the sign-in window from the previous
  // line is still open and is simply shown again.
  await expectPrimaryAfter(['start'], 'onboarding.html');
  // Opening the manager closes the sign-in window. Without this the next call would show sign-in
  // once more instead of reading the progress.
  await open('manager');
  await expectPrimaryAfter([], 'setup.html');
  await expectPrimaryAfter(['defer-project', 'complete'], 'manager.html');
  await engine.account.signOut();
  await expectPrimaryAfter([], 'onboarding.html');
});

test('asking twice for quick capture shows one window, beside the others', async () => {
  const { shell, driver, open } = await startShell();
  await open('manager');
  await Promise.all([openRememberWindow(shell), openRememberWindow(shell)]);
  await openRememberWindow(shell);
  await expect.poll(() => driver.openFiles()).toEqual(['manager.html', 'remember.html']);
});

test('a window comes back as it was left, and follows a display that shrinks', async () => {
  const { shell, open } = await startShell();
  const bounds = { x: 600, y: 300, width: 900, height: 600 };
  await open('setup');
  await shell.slots.main!.window.setBounds(bounds);
  await shell.slots.main!.window.setState('maximized');
  shell.slots.main!.window.close();

  const { screens } = shell.desktop;
  // Spied on before the window opens, so that the listener registered during the opening can be
  // called by hand below.
  const onChange = vi.spyOn(screens, 'onChange');
  await open('setup');
  const { window } = shell.slots.main!;
  expect([window.normalBounds(), window.state()]).toEqual([bounds, 'maximized']);

  const area = { x: 0, y: 0, width: 1000, height: 700 };
  vi.spyOn(screens, 'displays').mockReturnValue([{ id: 5, bounds: area, workArea: area }]);
  onChange.mock.lastCall![0]();
  // The right edge would be 600 + 900 = 1500 on a display 1000 wide, so x becomes 1000 - 900 =
  // 100. Likewise 300 + 600 = 900 exceeds 700, so y becomes 700 - 600 = 100. The size still fits
  // and stays.
  const moved = { ...bounds, x: 100, y: 100 };
  await expect
    .poll(() => shell.windowStates.read('setup'))
    .toEqual({ bounds: moved, maximized: true, fullscreen: false, displayId: 5 });
  expect([window.normalBounds(), window.state()]).toEqual([moved, 'maximized']);
});
