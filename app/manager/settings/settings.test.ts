/*
 * Drives the manager page with faked bridge answers and checks what the settings view shows when
 * calls succeed, fail or come back late. Each test opens its own window, then swaps entries of
 * `answers` midway to decide what the next call gets, and reads `callsOf` to see what the page
 * really asked for. Steps within a test build on each other, because the page keeps its state from
 * one to the next.
 */
import { desktopFailures } from '@tarrowind/shared/failures/desktop.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { expect, test } from 'vitest';
import { buttonsOf } from '../../windows/testing/open-page.ts';
import type { PageAnswers, PageOptions } from '../../windows/testing/show-page.ts';
import { EVERY_VIEW, openWindow } from '../testing/open-window.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';

/**
 * The signature has to be a string, since loadStartAtLogin drops a nudge without one and no notice
 * would appear.
 */
const NUDGE = { signature: 'intent-1', message: settingsFailures.startTurnedOffByDesktop };
const turnedOffBySystem = { getAutostart: () => false, getAutostartRegression: () => NUDGE };

async function openSettings(answers: PageAnswers<'manager'>, options?: PageOptions) {
  const window = await openWindow(answers, options);
  await window.show('settings');
  // Locators look their element up at each use, so these stay valid after a test leaves the
  // settings view and comes back.
  return {
    ...window,
    startAtLogin: window.page.getByRole('switch', { name: 'Start Tarrowind' }),
    doneGate: window.page.getByRole('switch', { name: 'Enforce workspace-wide' }),
    notice: window.page.getByText(NUDGE.message),
  };
}

test('start at login shows what the system answers, and only a change that works ends the notice', async () => {
  const { answers, startAtLogin, notice, button, alerts, callsOf, show } = await openSettings({
    ...turnedOffBySystem,
    setAutostart: offline,
  });
  await show('integrations');
  await button('Turn back on').click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  await show('settings');
  // The rejected call leaves setStartAtLogin before it touches a signal, so both the switch and
  // the notice stay as they were.
  expect([await startAtLogin.isChecked(), await notice.count()]).toEqual([false, 1]);

  // This call works but answers false. The switch follows the answer and not the click, while the
  // notice ends because the call did not fail.
  answers.setAutostart = () => false;
  await startAtLogin.click();
  await notice.waitFor({ state: 'detached' });
  expect([await startAtLogin.isChecked(), await alerts()]).toEqual([false, []]);

  answers.setAutostart = (enabled) => enabled;
  await startAtLogin.click();
  await expect.poll(() => startAtLogin.isChecked()).toBe(true);
  // One call came from the notice's button and two from the switch. The last is true again because
  // the switch still stood at off when it was clicked.
  expect(callsOf('setAutostart')).toEqual([[true], [true], [true]]);
});

test('Settings says why there is no tray icon', async () => {
  const { page } = await openSettings({ getTrayProblem: () => desktopFailures.noTray });
  await page.getByText('This desktop shows no tray icons').waitFor();
});

test('the notice is dismissed by its signature, even when that cannot be stored', async () => {
  const { notice, button, alerts, callsOf, show } = await openSettings({
    ...turnedOffBySystem,
    dismissAutostartRegression: offline,
  });
  await show('integrations');
  await button('Dismiss start-at-login notice').click();
  await expect.poll(() => callsOf('dismissAutostartRegression')).toEqual([['intent-1']]);
  // dismissNudge clears the notice before it calls the bridge and swallows the rejection, so the
  // failure raises no alert.
  expect([await notice.isVisible(), await alerts()]).toEqual([false, []]);
});

test('the done gate cannot be changed before it was read, and stays as it was when the service refuses', async () => {
  const { page, answers, doneGate, startAtLogin, button, alerts } = await openSettings({
    getDoneGate: offline,
    setDoneGate: offline,
  });
  await page.getByText('Could not read this setting.').waitFor();
  expect(await doneGate.isEnabled()).toBe(false);
  // The settings load independently, so start at login is known although the done gate could not
  // be read.
  await expect.poll(() => startAtLogin.isChecked()).toBe(true);

  answers.getDoneGate = () => ({ enabled: true, canWrite: true });
  await button('Refresh').click();
  // The click waits for the switch to become enabled, which happens once the refreshed read brings
  // canWrite.
  await doneGate.click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  expect(await doneGate.isChecked()).toBe(true);

  answers.setDoneGate = (enabled) => ({ enabled });
  await doneGate.click();
  await expect.poll(() => doneGate.isChecked()).toBe(false);
});

test('after an outage the done gate reads itself again, but no read undoes a later switch', async () => {
  const { page, answers, doneGate, button, show, callsOf } = await openSettings(
    { getDoneGate: offline, setDoneGate: (enabled) => ({ enabled }) },
    { clock: new Date(0) },
  );
  const failure = page.getByText('Could not read this setting.');
  const reads = () => callsOf('getDoneGate').length;
  await failure.waitFor();
  // The retry is due 15,000 ms after the failed read: at 14,999 there is still one read, and the
  // next millisecond brings the second.
  await page.clock.runFor(14_999);
  expect(reads()).toBe(1);
  answers.getDoneGate = () => ({ enabled: true, canWrite: true });
  await page.clock.runFor(1);
  await expect.poll(() => doneGate.isChecked()).toBe(true);
  expect(await failure.count()).toBe(0);

  // Holds the third read open, so that the switch can be changed while it is still under way.
  const late = Promise.withResolvers<never>();
  answers.getDoneGate = () => late.promise;
  await show('dashboard');
  await button('Refresh').click();
  await expect.poll(reads).toBe(3);
  await show('settings');
  await doneGate.click();
  await expect.poll(() => doneGate.isChecked()).toBe(false);
  late.reject(new Error('ECONNRESET'));
  // Another round trip over the bridge gives the page time to handle the rejection before the
  // clock moves on.
  await page.evaluate('tarrowind.getAutostart()');
  await page.clock.runFor(60_000);
  // The switch made the held read stale, so its failure neither marks the setting unreadable nor
  // plans a retry. A minute is four times the retry delay, so a planned one would show up as a
  // fourth read.
  expect([reads(), await doneGate.isEnabled(), await failure.count()]).toEqual([3, true, 0]);
});

test('with every view there, Settings leads to App updates and Memory, and leaves the notice to Connections', async () => {
  const { page, push, show, button, title } = await openWindow(turnedOffBySystem, EVERY_VIEW);
  await show('settings');
  await page.getByText('Open Memory to check the current mode.').waitFor();
  await push('onMemoryState', { managed: false });
  await page.getByText('Claude Code currently manages its own memory.').waitFor();
  // The list is exact, so it also proves that none of the notice's buttons appear here.
  expect(await buttonsOf(page.getByRole('main'))).toEqual(['App updates', 'Open Memory']);
  await button('App updates').click();
  expect(await title()).toBe('updates');
});
