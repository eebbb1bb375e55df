/*
 * Drives the memory sync screen in a real page against a faked shell. Each test opens the window
 * with a view and fake answers, acts as a user would, and then checks what is shown, where the
 * focus is and which calls reached the shell. The fakes often replace shell.view before they
 * answer, so that the screen finds the new state when it reads the view again. Waiting is done by
 * polling, because calls and redrawing are asynchronous.
 */
import type { FerylSyncReport, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { noteRow, PASS_AT, reportOf, suggestionOf } from '@tarrowind/shared/testing/memory-sync-reports.ts';
import { expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../windows/testing/open-page.ts';
import { openWindow } from '../testing/open-window.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';
import { openScreen } from './testing/open-screen.ts';
import { capEntry, planItem, previewItem, previewOf, skillOf, viewOf } from './testing/records.ts';

const NOT_SET_UP = viewOf({ mode: 'not_configured', lastReport: null, prefs: null });
/**
 * The headings in the order they are drawn, for a view in its usual state.
 */
const USUAL_CARDS = [
  'Add a note',
  'Sync',
  'Agents',
  'Usage',
  'Notes',
  'Where agents read shared memory',
  'Plans',
  'Skills',
];
const NOT_SHARED = { project_id: 'p', host: 'codex', content_hash: 'x', reason: 'stop_sharing' };
const FORGOTTEN = { suppressed: 1, archived: false, deleted: true };

test('the screen is offered from the first report on, and left when the sync ends', async () => {
  // The fake reads this variable at each call, so assigning to it changes what the next read of
  // the view finds.
  let view = NOT_SET_UP;
  const { button, push, title, signal, callsOf } = await openWindow({ feryl: { view: () => view } });
  // Waits until the view was asked for. Without this, the missing button would prove nothing.
  await expect.poll(() => callsOf('feryl.view').length).toBe(1);
  expect(await button('Vextal Feryl').count()).toBe(0);

  view = viewOf();
  await push('feryl.onReport', reportOf());
  await button('Vextal Feryl').waitFor();
  // The screen is offered but not open yet, so its lists must not have been fetched.
  expect(callsOf('feryl.listPlans')).toEqual([]);
  await button('Vextal Feryl').click();
  await expect.poll(() => callsOf('feryl.listPlans').length).toBe(1);

  view = NOT_SET_UP;
  // No report is pushed this time; the return of the focus makes the window look at the view
  // again.
  await signal('focus');
  await expect.poll(title).not.toBe('Vextal Feryl');
  expect(await button('Vextal Feryl').count()).toBe(0);
});

test('while the edition is unknown there is only "Try again", and a paid plan has no AGENTS.md', async () => {
  const { page, shell, feryl, button, cards, title, callsOf } = await openScreen(
    viewOf({ mode: 'unknown', lastReport: null }),
  );
  await expect.poll(() => buttonsOf(page.getByRole('main'))).toEqual(['Try again']);

  // Changes the view before answering, so that the screen turns to the paid mode after "Try
  // again".
  feryl.refresh = () => {
    shell.view = viewOf({ mode: 'paid', lastReport: reportOf({ mode: 'paid' }) });
    return shell.view.lastReport;
  };
  feryl.openWeb = () => ({ ok: true });
  await button('Try again').click();
  // This button exists only in the paid mode, so the click also waits for the new cards before
  // they are compared.
  await button('Approve on vextal.example to deliver').click();
  expect([await title(), await cards()]).toEqual([
    'Memory sync',
    ['Add a note', 'Memory sync on your paid plan', 'Sync', 'Agents', 'Usage', 'Notes', 'Plans', 'Skills'],
  ]);
  await expect.poll(() => callsOf('feryl.openWeb')).toEqual([['skills']]);
});

test('during a sync nothing else can start, and one that came to nothing says so', async () => {
  // Kept open by the test, so that the screen can be examined in the middle of a sync.
  const sync = Promise.withResolvers<FerylSyncReport | null>();
  const { page, feryl, shell, button, cards, alerts, calls } = await openScreen(viewOf(), {
    syncNow: () => sync.promise,
  });
  await expect.poll(cards).toEqual(USUAL_CARDS);
  await button('Sync now').click();
  await button('Syncing…').waitFor();
  // Names of buttons that cannot be used come in parentheses, like "(Add note)" further down.
  // Nothing may remain once they are filtered out.
  expect((await buttonsOf(page.getByRole('main'))).filter((name) => !name.startsWith('('))).toEqual([]);
  // A dispatched event skips Playwright's wait for an enabled control, so the click reaches the
  // switch even while it is busy.
  await page.getByRole('switch', { name: 'Sync plans' }).dispatchEvent('click');

  // The view names no failure here, so the general text is expected.
  sync.resolve(null);
  await expect.poll(alerts).toEqual(['Some memories couldn’t sync. Try Sync now again.']);
  await expectFocusOn(button('Sync now'));
  // Checked after the sync has ended, so a click that was merely put off would be found too.
  expect(calls.map(({ member }) => member)).not.toContain('feryl.setKinds');

  // Now the view has a reason of its own, which must take the place of the general text.
  shell.view = { ...viewOf(), failure: memoryFailures.ownFilesBlocked };
  await button('Sync now').click();
  await expect.poll(alerts).toEqual([memoryFailures.ownFilesBlocked]);

  // A report does come this time, but a blocked one. Its reason is shown and the cards stay as
  // they were.
  feryl.syncNow = () => reportOf({ mode: 'unknown', blocked: 'status_unavailable', notes: [] });
  await button('Sync now').click();
  await expect.poll(alerts).toEqual([expect.stringContaining("Couldn't reach Vextal, so nothing was uploaded")]);
  expect(await cards()).toEqual(USUAL_CARDS);
});

test('"Syncing…" ends even when the pass that was under way sends no report', async () => {
  // The view says that a pass runs although this window started none. The clock is faked so that
  // the test can move it on.
  const { page, shell, button, callsOf } = await openScreen(
    viewOf({ running: true }),
    {},
    { clock: new Date(PASS_AT) },
  );
  await expect.poll(() => callsOf('feryl.listPlans').length).toBe(1);
  await button('Syncing…').waitFor();
  shell.view = viewOf();
  // Only time passes here, with no report and no focus, so the screen has to notice the end by
  // itself.
  await page.clock.runFor(15_000);
  await button('Sync now').waitFor();
});

test('a note outlasts reports and a refusal, and is sent tidied', async () => {
  const { page, feryl, button, push, alerts, callsOf } = await openScreen(viewOf(), {
    addNote: () => Promise.reject(new Error(memoryFailures.paused)),
  });
  const [title, text] = [page.getByLabel('Title'), page.getByRole('textbox', { name: 'Note' })];
  await title.fill('  Deploy   days ');
  await page.getByLabel('From which agent?').selectOption('codex');
  // Each "é" takes two bytes in UTF-8, which makes 16386 bytes against 16384 in 16 KiB. The limit
  // counts bytes, as 8193 characters alone would fit.
  await text.fill('é'.repeat(8193));
  await page.getByText('16 KiB of 16 KiB — too long').waitFor();
  expect(await buttonsOf(page.locator('form'))).toEqual(['(Add note)']);
  await text.fill(' Never on <b>Fridays</b>\n');
  // A report redraws the screen while the user is writing; the field must keep both its text and
  // the focus.
  await push('feryl.onReport', reportOf({ notes: [] }));
  await expectFocusOn(text);

  await button('Add note').click();
  await expect.poll(alerts).toEqual([memoryFailures.paused]);
  // The second try is made without typing anything again, which shows that the refusal left the
  // draft alone.
  feryl.addNote = () => ({ document_id: 'd', version: 1, noop: false, path: 'memory/deploy-days.md' });
  await button('Add note').click();
  await page.getByText('Added. Your agents see it after the sync that follows.').waitFor();
  // Index 1 is the second call, since the refused one was recorded as well. Spaces are trimmed and
  // runs of them joined in the title, while the markup in the body stays plain text.
  expect(callsOf('feryl.addNote')[1]).toEqual([
    { title: 'Deploy days', body: 'Never on <b>Fridays</b>', host: 'codex' },
  ]);
  expect([await title.inputValue(), await text.inputValue(), await alerts()]).toEqual(['', '', []]);
});

test('only a confirmed "Delete" deletes, and the keyboard goes on from the card’s heading', async () => {
  // A title that looks like markup has to appear literally, in the row as well as in the question.
  const notes = [noteRow('<img src=x>'), noteRow('Staging')];
  const { page, shell, feryl, button, rowButton, callsOf } = await openScreen(
    viewOf({ lastReport: reportOf({ notes }) }),
  );
  // Only the first note remains, so the row of "Staging" goes away together with the button that
  // was pressed.
  feryl.forget = () => {
    shell.view = viewOf({ lastReport: reportOf({ notes: notes.slice(0, 1) }) });
    return { ...FORGOTTEN, report: shell.view.lastReport };
  };
  await rowButton('<img src=x>', 'Forget').click();
  await page.getByRole('alertdialog', { name: 'Forget "<img src=x>"?' }).waitFor();
  await button('Cancel').click();
  await rowButton('Staging', 'Delete').click();
  // Looked up inside the dialog, because rows have a "Delete" of their own.
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete', exact: true }).click();
  await expectFocusOn(page.getByRole('heading', { name: 'Notes' }));
  // A single call also proves that the cancelled "Forget" sent nothing.
  expect(callsOf('feryl.forget')).toEqual([
    [{ kind: 'memory', key: 'staging', reason: 'delete', deleteDocument: true }],
  ]);
});

test('a note that was archived by a wrong click is included again from the same place', async () => {
  // "Fares" stays the same throughout, while the changes apply to "Tides" alone.
  const reportWith = (changes: Partial<MemorySyncRow>) =>
    reportOf({ notes: [noteRow('Tides', changes), noteRow('Fares')] });
  const { page, shell, rowButton, callsOf } = await openScreen(viewOf({ lastReport: reportWith({}) }), {
    forget: () => {
      shell.view = viewOf({ lastReport: reportWith({ state: 'archived', reason: 'archived_in_vextal' }) });
      return { suppressed: 0, archived: true, deleted: false, report: shell.view.lastReport };
    },
    resume: () => {
      shell.view = viewOf({ lastReport: reportWith({ state: 'created' }) });
      return shell.view.lastReport;
    },
  });
  await rowButton('Tides', 'Archive').click();
  // The button that had the focus now has another label. Enter can therefore undo the step without
  // moving the focus.
  await expectFocusOn(rowButton('Tides', 'Include again'));
  await page.keyboard.press('Enter');
  await expectFocusOn(rowButton('Tides', 'Archive'));
  expect(callsOf('feryl.resume')).toEqual([[{ key: 'tides' }]]);
});

test('a note over the cap stands in its own card, and all its sources are included together', async () => {
  // One more than fits in a request, to force a second one.
  const item_keys = Array.from({ length: 101 }, (_, index) => `claude:memory:${index}`);
  const overflow = [capEntry('Small', { item_keys: item_keys.slice(0, 3) }), capEntry('Large', { item_keys })];
  const lastReport = reportOf({
    notes: [noteRow('Small', { state: 'quota_files', reason: 'over_cap' })],
    overCap: { cap: 1, total: 3, fits: [capEntry('Fitting')], overflow, picked: 0, overPicked: false },
  });
  const { page, rowButton, callsOf } = await openScreen(viewOf({ lastReport }), { setItemPick: () => lastReport });
  // The report does have a row for "Small", but a note over the cap must not count as synced.
  await page.getByText('No notes synced yet.').waitFor();
  await rowButton('Small', 'Include').click();
  await rowButton('Large', 'Include').click();
  // The 3 keys of "Small" go in one request, and the 101 of "Large" in two, of 100 and 1.
  await expect
    .poll(() => callsOf('feryl.setItemPick'))
    .toEqual(
      [item_keys.slice(0, 3), item_keys.slice(0, 100), item_keys.slice(100)].map((itemKeys) => [
        { itemKeys, pick: 'include' },
      ]),
    );
});

test('what has a forgotten text in it says why it waits, until all its copies are included', async () => {
  const copies = ['claude', 'agents'].map((host) => ({
    item_key: `${host}:skill:release`,
    displayPath: `~/.${host}/skills/release/SKILL.md`,
    locationId: host,
  }));
  const waits = { state: 'waiting', reason: 'quotes_held_back' } as const;
  const item_keys = ['cursor:plan:move', 'claude:plan:move'];
  const lastReport = reportOf({
    plans: [noteRow('Move', { kind: 'plan', item_keys, ...waits }), noteRow('Tides', { kind: 'plan' })],
    skills: [skillOf('release', { copies, ...waits }), skillOf('notes')],
  });
  const { page, shell, feryl, rowButton, callsOf } = await openScreen(viewOf({ lastReport }));
  // The new report holds nothing back any more, neither the plan nor the skill.
  feryl.setItemPick = () => {
    shell.view = viewOf({ lastReport: reportOf({ skills: [skillOf('release'), skillOf('notes')] }) });
    return shell.view.lastReport;
  };
  // Skills are listed by a call of their own, so this answer has to follow the current view.
  feryl.listSkills = () => ({ skills: shell.view.lastReport?.skills ?? [], locations: [] });
  const [plans, skills] = ['Plans', 'Skills'].map((name) => page.getByRole('list', { name, exact: true }));
  for (const list of [plans, skills]) {
    await list!.getByText('Waiting · has text you left out or forgot').waitFor();
    // Each list has two rows, and only the one that waits may offer the button.
    expect(await buttonsOf(list!)).toEqual(['Include']);
  }
  await rowButton('Move', 'Include').click();
  // Including the plan releases the skill as well, so its button must go without having been
  // pressed.
  await expect.poll(() => buttonsOf(skills!)).toEqual([]);
  expect(callsOf('feryl.setItemPick')).toEqual([[{ itemKeys: item_keys, pick: 'include' }]]);
});

test('a preview follows each pick, stays when it can’t be renewed, and goes with its checkout', async () => {
  const { page, shell, feryl, button, rowButton, alerts, callsOf, push } = await openScreen(viewOf(), {
    previewHost: () => previewOf(),
    setHostIncluded: () => reportOf(),
    setItemPick: () => reportOf(),
  });
  await rowButton('Codex', 'Preview and include').click();
  await rowButton('Flaky test', 'Leave out').waitFor();
  // From here on the shell reports the pick as made, which only a newly loaded preview can show.
  feryl.previewHost = () => previewOf({ items: [previewItem('Flaky test', { pick: 'exclude' })] });
  await rowButton('Flaky test', 'Leave out').click();
  await expectFocusOn(rowButton('Flaky test', 'Clear pick'));

  // Only loading the preview fails. The change itself still succeeds, as the recorded call shows.
  feryl.previewHost = offline;
  await page.getByRole('switch', { name: "Also include Codex's global" }).click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  expect(callsOf('feryl.setHostIncluded')).toEqual([[{ host: 'codex', included: true, includeGlobal: true }]]);
  // The button is part of the preview, so being able to press it shows that the earlier preview
  // stayed.
  await button('Close preview').click();
  await expectFocusOn(rowButton('Codex', 'Preview and include'));
  expect(await alerts()).toEqual([]);

  feryl.previewHost = () => previewOf();
  // The focus returned to the preview button, so Enter opens the preview again.
  await page.keyboard.press('Enter');
  await rowButton('Flaky test', 'Leave out').waitFor();
  // With another checkout in the view, the preview of the former one must disappear.
  shell.view = viewOf({ ferylRoot: '/work/harbor-shop-2' });
  await push('feryl.onReport', reportOf());
  await rowButton('Flaky test', 'Leave out').waitFor({ state: 'hidden' });
});

test('a screen reader hears which memory each button is for', async () => {
  const lastReport = reportOf({
    suggestions: [suggestionOf('Edited', { reason: 'source_drift' })],
    overCap: {
      cap: 1,
      total: 2,
      fits: [capEntry('Small')],
      overflow: [capEntry('Large')],
      picked: 0,
      overPicked: false,
    },
    plans: [noteRow('Move', { kind: 'plan', state: 'waiting', reason: 'quotes_held_back' })],
    planItems: [planItem('Baskets')],
    skills: [skillOf('release', { reason: 'left_out' })],
  });
  const { page, rowButton, button } = await openScreen(viewOf({ lastReport }), {
    previewHost: () => previewOf(),
    listSuppressions: () => [{ ...NOT_SHARED, id: 'gone', item_key: 'codex:memory:x' }],
  });
  await button('Preview and include').first().click();
  await rowButton('Flaky test', 'Leave out').waitFor();
  // Suppressions come from a separate call, so the test waits for them before collecting buttons.
  await button('Remove').waitFor();
  const buttons = page.getByRole('main').getByRole('listitem').getByRole('button');
  // Keeps the buttons whose description does not occur in the text of their row. One without a
  // description counts as well, because null turns into the word "null".
  const ofNoMemory = await buttons.evaluateAll((all) =>
    all
      .filter((one) => !one.closest('li')!.textContent.includes(String(one.ariaDescription)))
      .map((one) => one.textContent),
  );
  // These three concern an agent as a whole and not one memory.
  expect(ofNoMemory).toEqual(['Include Codex', 'Close preview', 'Import Cursor memories export…']);
});

test('each answer to a question reaches the shell with the question as it came', async () => {
  const suggestions = [suggestionOf('Forgotten', { id: 'one' }), suggestionOf('Edited', { reason: 'source_drift' })];
  const view = viewOf({ lastReport: reportOf({ suggestions }) }, { agentsMdPrompt: 'pending' });
  // The fakes leave the view as it is, so the rows stay and "Edited" can be answered twice.
  const { page, button, rowButton, callsOf } = await openScreen(view, {
    resolveSuggestion: () => ({ server: true, report: null }),
    setAgentsMdDelivery: () => null,
    listSuppressions: () => [
      { ...NOT_SHARED, id: 'gone', item_key: 'codex:memory:x' },
      { ...NOT_SHARED, id: 'also gone', item_key: 'web:memory:~/x.md' },
    ],
    removeSuppression: () => ({ removed: true }),
  });
  await button('Keep private').click();
  await button('Include again').click();
  await button('Resume automatic updates').click();
  await rowButton('Edited', 'Dismiss').click();
  await page.getByText('Removing one shares it again.').waitFor();
  // Two suppressions are listed, and only the id of the chosen row may be sent.
  await rowButton('Not shared · Codex', 'Remove').click();
  // Polls for the last action, so that the earlier calls are in when they are compared below.
  await expect.poll(() => callsOf('feryl.removeSuppression')).toEqual([['gone']]);
  expect(callsOf('feryl.setAgentsMdDelivery')).toEqual([[false]]);
  // The suggestions must come back whole, and "Edited" appears once for each of its two answers.
  expect(callsOf('feryl.resolveSuggestion').flat()).toEqual([
    { action: 'include_again', suggestion: suggestions[0] },
    { action: 'resume', suggestion: suggestions[1] },
    { action: 'dismiss', suggestion: suggestions[1] },
  ]);
});
