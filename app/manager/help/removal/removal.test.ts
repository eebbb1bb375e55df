/*
 * Drives the uninstall dialog in a page against made-up answers of the bridge, and in one test
 * against the shell's own code. `openDialog` opens the window, goes to Help and presses the
 * uninstall button. The tests then swap single answers or hold them back with promises, and
 * compare the buttons, lists, alerts and discarded plan ids. They poll where a result arrives only
 * after an answer.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { cacheVersion, writeLegacyWiring } from '@tarrowind/core/integrations/codex/testing/codex-files.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { removalFailures } from '@tarrowind/shared/failures/removal.ts';
import { expect, test } from 'vitest';
import { appImageOf } from '../../../shell/removal/testing/app-image.ts';
import { pretendWindow } from '../../../shell/testing/pretend-window.ts';
import { startShell } from '../../../shell/testing/start-shell.ts';
import type { UninstallPlanPreview, UninstallResult } from '../../../windows/bridge/records/removal.ts';
import { buttonsOf, expectFocusOn } from '../../../windows/testing/open-page.ts';
import { openWindow } from '../../testing/open-window.ts';

/**
 * The previews built on `READY` share this id, so two plans given up show as the same id twice.
 */
const PLAN_ID = 'the-plan-id';
/**
 * The dialog does not read `app`, so an empty object will do. `mode` stays the same whatever was
 * asked for, because the dialog goes by its own signal.
 */
const READY: UninstallPlanPreview = {
  planId: PLAN_ID,
  mode: 'tarrowind-and-integrations',
  status: 'ready',
  integrations: [{ hostId: 'codex', displayName: 'Codex', version: '1.0.0', status: 'remove', steps: [] }],
  preserves: ['Vextal sign-in and account settings'],
  warning: 'Only verified Vextal-owned integrations will be removed.',
  expiresAt: '2030-01-01T00:00:00.000Z',
  app: {} as UninstallPlanPreview['app'],
};
/**
 * Without an argument `error` is undefined, and `uninstall` falls back to its own sentence.
 */
const failure = (error?: string) => ({ ok: false, error }) as UninstallResult;

/**
 * Answers only what previewing and discarding need; a test that goes on to remove sets
 * `applyTarrowindUninstall` itself.
 */
async function openDialog() {
  const shown = await openWindow({
    prepareTarrowindUninstall: () => READY,
    discardTarrowindUninstall: () => ({ ok: true }),
  });
  await shown.show('help');
  const open = () => shown.button('Uninstall Tarrowind').click();
  await open();
  const dialog = shown.page.getByRole('dialog');
  return {
    ...shown,
    open,
    dialog,
    // Without `exact`, 'Preview' would also match 'Preview again'.
    press: (name: string) => dialog.getByRole('button', { name, exact: true }).click(),
    // Busy buttons stand in parentheses in this text, so one comparison covers labels, order and
    // state.
    buttons: async () => (await buttonsOf(dialog)).join(' | '),
    lines: (name: string) => dialog.getByRole('list', { name }).getByRole('listitem').allTextContents(),
    // Flattens the argument lists of the calls into one list of plan ids.
    discarded: () => shown.callsOf('discardTarrowindUninstall').flat(),
  };
}

test('only a ready preview of the chosen mode allows the removal; another mode or a close gives it up', async () => {
  const { dialog, open, press, buttons, lines, discarded, callsOf } = await openDialog();
  await expectFocusOn(dialog.getByRole('heading', { name: 'Uninstall Tarrowind' }));
  expect(await buttons()).toBe('Cancel | Preview | (Uninstall Tarrowind)');
  await press('Preview');
  await expect.poll(buttons).toBe('Cancel | Preview | Uninstall Tarrowind');
  expect(await lines('Agents')).toEqual(['Codex 1.0.0: Vextal will be disconnected from this agent.']);
  expect(await lines('Kept on this device')).toEqual(READY.preserves);

  await dialog.getByRole('radio', { name: 'Remove Tarrowind and agents' }).check();
  // Another mode goes through `startOver`, which discards the ready plan and empties the preview.
  // That is why the 'App' list is gone as well.
  await expect.poll(discarded).toEqual([PLAN_ID]);
  expect([await buttons(), await lines('App')]).toEqual(['Cancel | Preview | (Uninstall Tarrowind)', []]);
  await press('Preview');
  await press('Cancel');
  // Closing gives up the second plan the same way, so the id now appears twice.
  await expect.poll(discarded).toEqual([PLAN_ID, PLAN_ID]);
  // A new opening starts at 'tarrowind-only' again instead of the mode chosen last, as the third
  // request below shows.
  await open();
  await press('Preview');
  await expect
    .poll(() => callsOf('prepareTarrowindUninstall').flat())
    .toEqual(['tarrowind-only', 'tarrowind-and-integrations', 'tarrowind-only']);
});

test('Escape during a preview closes the dialog, and the late preview is given up', async () => {
  const { page, answers, dialog, open, press, buttons, discarded } = await openDialog();
  // Held back so that the dialog can be closed and opened again before the answer arrives.
  const late = Promise.withResolvers<UninstallPlanPreview>();
  answers.prepareTarrowindUninstall = () => late.promise;
  await press('Preview');
  await expect.poll(buttons).toBe('(Cancel) | (Reviewing…) | (Uninstall Tarrowind)');
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await open();
  late.resolve(READY);
  // The reopening has made the first request outdated, so its plan is discarded on arrival and
  // neither shown nor left pending in the new dialog.
  await expect.poll(discarded).toEqual([PLAN_ID]);
  expect(await buttons()).toBe('Cancel | Preview | (Uninstall Tarrowind)');
});

test('a blocked preview tells each agent’s reason, names the file in its way and allows nothing', async () => {
  const { answers, press, buttons, lines, alerts } = await openDialog();
  // Codex comes without a sentence of its own and so gets the fallback; Cursor below has both a
  // sentence and a path.
  const codex = { ...READY.integrations[0]!, version: null, status: 'blocked' } as const;
  const sentence = agentFailures.cursor.heldUp;
  const cursor = { ...codex, hostId: 'cursor', displayName: 'Cursor', sentence, attentionPath: '/a/lock' } as const;
  answers.prepareTarrowindUninstall = () => ({
    ...READY,
    status: 'blocked',
    integrations: [codex, cursor],
    blockedReason: 'Codex: Removal is blocked.',
  });
  await press('Preview');
  // The reasons are joined by a space, in the order of the agents. The plan's `blockedReason` does
  // not appear, because it is used only when no agent is blocked.
  const reasons = `Codex: Tarrowind couldn’t prepare this removal. Try again. Cursor: ${sentence} Needs attention: /a/lock`;
  await expect.poll(alerts).toEqual([reasons]);
  const fate = 'Tarrowind couldn’t prepare removal. Try again, or contact support from Help.';
  expect(await lines('Agents')).toEqual([`Codex: ${fate}`, `Cursor: ${fate}`]);
  expect(await lines('App')).toEqual([]);
  expect(await buttons()).toBe('Cancel | Preview | (Uninstall Tarrowind)');
});

test('an app that cannot be removed says why, whatever its home is called', async () => {
  const home = join(homedir(), 'network lock catalog');
  mkdirSync(home);
  // Set before the shell starts, so that it finds this home from the beginning.
  process.env.HOME = home;
  const { shell } = await startShell();
  // From here on the preview comes from the shell, asked as the manager window would ask, so the
  // sentence is checked on its whole way to the alert.
  const ask = pretendWindow(shell, 'manager');
  const { answers, press, alerts } = await openDialog();
  answers.prepareTarrowindUninstall = () =>
    ask('prepareTarrowindUninstall', 'tarrowind-and-integrations') as Promise<UninstallPlanPreview>;
  await press('Preview');
  await expect.poll(alerts).toEqual([removalFailures.developmentBuild]);

  // With the app made to look packaged, its own reason falls away. The old Codex wiring written
  // next is then what blocks the removal, so the alert names that agent.
  const { application } = shell.desktop;
  Object.assign(application, { packaged: true });
  Object.assign(process.env, appImageOf(application.executable));
  writeLegacyWiring(home);
  cacheVersion(home, '0.9.0');
  await press('Preview');
  await expect.poll(alerts).toEqual([`Codex: ${removalFailures.codexUnmigrated}`]);
});

// Each row gives the outcome, the sentence shown and the plan ids given up. Only a rejected
// request discards its plan: an answer that is not ok sets the stage to 'failed' and leaves the
// plan id alone.
test.each([
  [failure('Codex could not be removed.'), 'Codex could not be removed.', []],
  [failure(), 'Tarrowind stayed installed because an integration could not be removed.', []],
  [new Error('The preview is expired'), 'This preview has expired. Try again to prepare a fresh preview.', [PLAN_ID]],
])('a removal cannot be left, and after a failure needs a new preview: %#', async (outcome, sentence, givenUp) => {
  const { page, answers, press, buttons, alerts, discarded, callsOf } = await openDialog();
  // Keeps the removal under way for as long as the test tries to leave the dialog.
  const removal = Promise.withResolvers<UninstallResult>();
  answers.applyTarrowindUninstall = () => removal.promise;
  await press('Preview');
  await press('Uninstall Tarrowind');
  await expect.poll(() => callsOf('applyTarrowindUninstall')).toEqual([[PLAN_ID]]);
  // A browser may let a second Escape close a modal dialog even if the first was refused, so it is
  // pressed twice.
  for (const key of ['Escape', 'Escape', 'Enter']) await page.keyboard.press(key);
  expect(await buttons()).toBe('(Cancel) | (Preview) | (Uninstalling…)');

  if (outcome instanceof Error) removal.reject(outcome);
  else removal.resolve(outcome);
  await expect.poll(alerts).toEqual([sentence]);
  // The plan id was cleared when the removal began, so a failure leaves the uninstall button busy
  // until a new preview is ready.
  expect(await buttons()).toBe('Cancel | Preview again | (Uninstall Tarrowind)');
  await expect.poll(discarded).toEqual(givenUp);
});

test('in a small window each outcome comes into sight, and a press alone moves nothing', async () => {
  const { page, dialog, answers, press, alerts } = await openDialog();
  const removal = Promise.withResolvers<UninstallResult>();
  answers.applyTarrowindUninstall = () => removal.promise;
  // Low enough that the outcome lies below the fold and has to be scrolled to.
  await page.setViewportSize({ width: 700, height: 400 });
  const body = page.locator('.dialog-body');
  const scrolled = () => body.evaluate((element) => element.scrollTop);
  await press('Preview');
  await expect.poll(scrolled).toBeGreaterThan(0);
  // Back to the top, so that any later movement can be told from the one the preview caused.
  await body.evaluate((element) => element.scrollTo(0, 0));
  await press('Uninstall Tarrowind');
  await dialog.getByRole('progressbar', { name: 'Uninstalling' }).waitFor();
  // The press changes the stage and the pending id, but neither the preview nor the error text, on
  // which the scrolling depends.
  expect(await scrolled()).toBe(0);
  // The failure sets the error text, and that brings the outcome into sight again.
  removal.resolve(failure());
  await expect.poll(alerts).toHaveLength(1);
  await expect.poll(scrolled).toBeGreaterThan(0);
});
