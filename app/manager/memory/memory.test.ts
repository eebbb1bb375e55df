/*
 * Drives the memory screen in a real page against scripted bridge answers. openMemory opens the
 * window with a given state and shows the view; a test then swaps entries in answers, pushes
 * states as the main process would, and reads alerts, focus and recorded calls. The states come
 * from memoryStateOf, so drift and rows agree with the projects named. Later steps in a test build
 * on the screen left by earlier ones, so their order matters.
 */
import type { NativeMemoryState, TakeoverResult } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { reportOf } from '@tarrowind/shared/testing/memory-sync-reports.ts';
import { expect, test } from 'vitest';
import { buttonsOf } from '../../windows/testing/open-page.ts';
import type { PageAnswers } from '../../windows/testing/show-page.ts';
import { viewOf } from '../memory-sync/testing/records.ts';
import { openWindow } from '../testing/open-window.ts';
import { dirOf, memoryStateOf } from './testing/memory-records.ts';

/**
 * Throws a raw system error with a path in it. The tests expect fixed sentences in the alerts,
 * which shows that this text does not reach the screen.
 */
function fail(): never {
  throw new Error('EIO: /home/robin/secret');
}

/**
 * The answers are spread after the default getMemoryState, so a test can replace even the first
 * load, which happens as soon as the view is shown.
 */
async function openMemory(state: NativeMemoryState, answers: PageAnswers<'manager'> = {}) {
  const shown = await openWindow({ getMemoryState: () => state, ...answers });
  await shown.show('memory');
  const { page } = shown;
  return {
    ...shown,
    // Looks inside the alert dialog, because its confirming button can have the same name as the
    // button on the page that opened it.
    confirm: (name: string) => page.getByRole('alertdialog').getByRole('button', { name, exact: true }).click(),
    // If focus were lost, the active element would be the body and this would give the text of the
    // whole page, so an exact match proves that one element holds focus.
    focused: () => page.evaluate(() => document.activeElement?.textContent),
  };
}

test('a failed load is told and tried again; a report that fails or hangs holds nothing up', async () => {
  const state = memoryStateOf({ live: ['a'] });
  // The state load throws and the report promise never settles. The alert must still appear, so
  // the screen cannot be waiting for both.
  const { page, answers, alerts, button, push, show, callsOf } = await openMemory(state, {
    getMemoryState: fail,
    getMemoryReport: () => new Promise(() => {}),
  });
  await expect.poll(alerts).toEqual(['Tarrowind couldn’t load your memory settings. Try Refresh.']);
  await push('onMemoryState', state);
  // The pushed state has arrived but the report is still pending, so there is no figure to show.
  expect(await page.getByText('Tokens saved').count()).toBe(0);

  // Answers can be swapped while the window is open; the next call uses the new one. Showing the
  // view again after a failed load retries it and clears the alert.
  answers.getMemoryState = () => state;
  await show('memory');
  await page.getByText('—', { exact: true }).waitFor();
  expect(await alerts()).toEqual([]);
  // After a load that worked, showing the view again must not ask the bridge a second time.
  const loads = callsOf('getMemoryState').length;
  await show('memory');
  expect(callsOf('getMemoryState')).toHaveLength(loads);

  // Now the reverse: the state fails and the report succeeds. 12,345 is shown as 12.3k, one alert
  // tells of the failure, and the takeover button stays because the earlier state is kept.
  answers.getMemoryState = fail;
  answers.getMemoryReport = () => ({ tokens_saved_estimate: 12_345 });
  await button('Refresh').click();
  await page.getByText('Saved ≈12.3k tokens in the last 7 days').waitFor();
  expect(await alerts()).toHaveLength(1);
  expect(await button('Let Vextal manage memory').isVisible()).toBe(true);
});

test('a takeover is asked about first, stays busy through a push, and leaves the keyboard a place', async () => {
  // The takeover stays pending until the test resolves it, which leaves time to look at the busy
  // screen.
  const work = Promise.withResolvers<TakeoverResult>();
  const { page, button, confirm, callsOf, push, focused } = await openMemory(memoryStateOf({ live: ['a', 'b'] }), {
    takeoverMemory: () => work.promise,
  });
  await page.getByText('Advanced memory details').click();
  await button('Let Vextal manage memory').click();
  await page.getByText('what was imported stays in Vextal for everyone in your account').waitFor();
  await confirm('Cancel');
  // Cancelling the question must not have reached the bridge.
  expect(callsOf('takeoverMemory')).toEqual([]);

  // Enter reopens the question only if focus went back to the takeover button when the dialog
  // closed.
  await page.keyboard.press('Enter');
  await confirm('Let Vextal manage memory');
  await page.getByText('Moving memory into Vextal…').waitFor();
  // A state from halfway: a is archived and b still live. Its restore button appears at once, but
  // must be disabled like the others while the takeover runs.
  await push('onMemoryState', memoryStateOf({ live: ['b'], archived: ['a'] }));
  await button('Restore a').waitFor();
  for (const name of ['Let Vextal manage memory', 'Turn native memory off', 'Restore a']) {
    expect(await button(name).isDisabled(), name).toBe(true);
  }

  const state = memoryStateOf({ managed: true, archived: ['a', 'b'] });
  // Because disabled is true there is no problem to tell, even though completed is empty.
  work.resolve({ status: 'done', completed: [], disabled: true, state });
  await page.getByText('Claude Code’s own memory is off.').waitFor();
  // The takeover button that had been used is no longer on offer, so focus has to land on the
  // element that reads Memory instead of being lost.
  expect(await focused()).toBe('Memory');
  expect(await button('Restore b').isEnabled()).toBe(true);
});

test('the switch goes off with a question and on without; a refusal is told even with no takeover on offer', async () => {
  // Neither state has live projects, so no takeover is offered and the refusal needs a place of
  // its own.
  const [on, off] = [memoryStateOf(), memoryStateOf({ managed: true })];
  const { answers, button, confirm, alerts, focused, push } = await openMemory(on, {
    // A refusal is an ordinary answer with changed set to false, not a thrown error, and must be
    // told all the same.
    disableMemoryOnly: () => ({ changed: false, refused: UNEXPLAINED, state: on }),
    enableMemoryOnly: () => ({ changed: true, state: on }),
  });
  await button('Turn native memory off').click();
  await confirm('Turn off');
  await expect.poll(alerts).toEqual(['Tarrowind couldn’t change this memory setting. Try again.']);
  // A push of the same state must not wipe out the refusal before the user has read it.
  await push('onMemoryState', on);
  expect(await alerts()).toHaveLength(1);

  answers.disableMemoryOnly = () => ({ changed: true, state: off });
  await button('Turn native memory off').click();
  await confirm('Turn off');
  // The button that was pressed is replaced by its opposite, and focus follows to that one. The
  // success also clears the old alert.
  await expect.poll(focused).toBe('Turn native memory back on');
  expect(await alerts()).toEqual([]);
  // Turning memory back on is not confirmed: the click alone must bring the other button back.
  await button('Turn native memory back on').click();
  await button('Turn native memory off').waitFor();
});

test('a restore that fails, or leaves files behind, says so on its own row', async () => {
  const state = memoryStateOf({ managed: true, archived: ['a', 'b'] });
  const { page, answers, button, confirm, callsOf } = await openMemory(state, { restoreMemory: fail });
  // Finds a row by its full directory, since a bare "a" or "b" would match text in other rows too.
  const alertOf = (project: string) =>
    page
      .getByRole('listitem')
      .filter({ hasText: dirOf(project) })
      .getByRole('alert');
  await page.getByText('Advanced memory details').click();
  await button('Restore b').click();
  await confirm('Restore');
  expect(await alertOf('b').textContent()).toBe('Tarrowind couldn’t restore these memories. Try again.');
  expect(await alertOf('a').count()).toBe(0);

  // One kept file makes keptFilesLine speak, although the call itself succeeded.
  const report = { restored: [], kept: [{ name: 'MEMORY.md', at: '' }], archiveDirs: [] };
  answers.restoreMemory = () => ({ report, state });
  await button('Restore a').click();
  await confirm('Restore');
  expect(await alertOf('a').textContent()).toMatch(/^1 file stayed in the archive/);
  // One call for each confirmed restore, in click order, with the directory as its single
  // argument.
  expect(callsOf('restoreMemory')).toEqual([[dirOf('b')], [dirOf('a')]]);
});

test('a dismissed drift stays away until it is another', async () => {
  // Archives without management give a drift of kind unmanaged-with-archives for one directory.
  const state = memoryStateOf({ archived: ['a'] });
  const { page, button, push } = await openMemory(state);
  await page.getByText('Vextal archived 1 project earlier').waitFor();
  await button('Dismiss memory notice').click();
  await push('onMemoryState', state);
  expect(await button('Dismiss memory notice').count()).toBe(0);
  // Managed with two live directories is another drift, so the earlier dismissal must not hide it.
  await push('onMemoryState', memoryStateOf({ managed: true, live: ['a', 'b'] }));
  await page.getByText('2 projects still keep native memory on disk — import and back up them below').waitFor();
});

test('the edition is offered no takeover, but the way to its own screen once that is there', async () => {
  // The bridge answer reads this variable at each call, so assigning to it later changes what the
  // screen is told.
  let view = viewOf({ mode: 'not_configured', lastReport: null, prefs: null });
  const state = { ...memoryStateOf({ live: ['a'] }), feryl: true };
  const { page, button, push, title } = await openMemory(state, { feryl: { view: () => view } });
  await page.getByText(memoryFailures.notSetUp).waitFor();
  // The project a is live, yet Refresh must be the one button in the main area: no takeover and no
  // link to a screen that is not set up.
  expect(await buttonsOf(page.getByRole('main'))).toEqual(['Refresh']);

  view = viewOf();
  // The changed view is not noticed by itself; this event makes the window look again.
  await push('feryl.onReport', reportOf());
  await button('Open Vextal Feryl').click();
  await expect.poll(title).toBe('Vextal Feryl');
});

test('files and settings of other tools stand as code, and all else as it came', async () => {
  const facts = { native: '', storedAt: '`~/m`', hasToggle: false, verifiedAt: '2026-07-20' };
  // Holds two closed pairs of backticks, one backtick without a partner, and tags both inside and
  // outside the pairs. Pairs must become code elements, while the lone backtick and the tags stay
  // as literal text.
  const steps = 'Set `on = "<b>"` in `<img src=x>`, not <i>`here</i>.';
  const foreignHosts = [{ hostId: 'codex', exists: false, approxTokens: 0, fileCount: 0, facts: { ...facts, steps } }];
  const { page } = await openMemory(memoryStateOf({ foreignHosts }));
  await page.getByText('Advanced memory details').click();
  const row = page.getByRole('listitem').filter({ hasText: 'Codex' });
  expect(await row.locator('code').allTextContents()).toEqual(['~/m', 'on = "<b>"', '<img src=x>']);
  expect(await row.getByText('Set').textContent()).toBe(
    'Set on = "<b>" in <img src=x>, not <i>`here</i>. (facts verified 2026-07-20)',
  );
});
