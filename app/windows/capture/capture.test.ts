/*
 * Drives the capture page through Playwright with answers given by the test, and checks what the
 * page shows, what it asks of the bridge and when it asks to close. openCapture opens the page
 * with a usual set of answers, which a test can override at the start or replace midway. The
 * helpers that it returns read the page anew at each call, so expect.poll can repeat them until
 * the page has caught up.
 */
import type { Size } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import { noteRefusals } from '@tarrowind/shared/failures/memory.ts';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import type { RememberCatalog } from '../bridge/records/capture.ts';
import { expectFocusOn, openPage } from '../testing/open-page.ts';
import type { PageAnswers } from '../testing/show-page.ts';

/**
 * The default account stands second, so a first choice of "team|" cannot come from falling back to
 * the first scope. The project's name holds markup, which the list must show as plain text.
 */
const catalog: RememberCatalog = {
  defaultAccountId: 'team',
  defaultAccountFeryl: false,
  ferylNotice: null,
  accounts: [
    { id: 'own', name: 'Ada', projects: [] },
    { id: 'team', name: 'Northwind', projects: [{ id: 'portal', name: '<b>Portal</b>' }] },
  ],
};
const DEFAULT = 'Team-wide (default account)';
/**
 * In the order in which scopesOf makes them: each account, followed by its projects. DEFAULT
 * stands before them unless the default account refuses notes.
 */
const NAMED = ['Ada — team-wide', 'Northwind — team-wide', 'Northwind / <b>Portal</b>'];

async function openCapture(answers: PageAnswers<'remember'> = {}, size?: Size) {
  const ok = () => ({ ok: true as const });
  const usual = { getCatalog: () => catalog, save: ok, close: ok };
  const shown = await openPage('remember', { ...usual, ...answers }, { clock: new Date(0), ...(size && { size }) });
  const { page } = shown;
  const field = page.getByRole('textbox');
  return {
    ...shown,
    field,
    list: page.getByRole('combobox'),
    options: () => page.getByRole('option').allTextContents(),
    status: () => page.getByRole('status').textContent(),
    async enter(note: string) {
      await field.fill(note);
      await field.press('Enter');
    },
    /** How often the page has asked to close after so much more time. Requests arrive in order: one more flushes them. */
    async closesAfter(ms: number) {
      await page.clock.runFor(ms);
      // Asking for the catalog again serves as the flush because it adds nothing to the "close"
      // calls that are counted.
      await page.evaluate('rememberCapture.getCatalog()');
      return shown.callsOf('close').length;
    },
  };
}

test('saves the trimmed note to the chosen project, and closes a moment later', async () => {
  const window = await openCapture();
  await expectFocusOn(window.field);
  await expect.poll(window.options).toEqual([DEFAULT, ...NAMED]);
  expect(await window.list.inputValue()).toBe('team|');

  // A note of spaces alone is dropped before the status changes, so the status is still empty and
  // no request is made.
  await window.enter('   ');
  expect(await window.status()).toBe('');
  await window.list.selectOption('team|portal');
  await window.field.pressSequentially('a');
  await window.field.press('Shift+Enter');
  await window.field.pressSequentially('b ');
  await window.field.press('Enter');

  await expect.poll(window.status).toBe('Remembered ✓');
  // The line break from Shift+Enter stays inside the note, while the space after "b" is trimmed.
  // The single entry also shows that the blank note was not sent.
  expect(window.callsOf('save')).toEqual([[{ accountId: 'team', projectId: 'portal', text: 'a\nb' }]]);
  expect(await window.field.inputValue()).toBe('');
  // The two waits run one after the other and add up to the closing delay: 1399 ms is one too few,
  // and 1 ms more makes 1400.
  expect([await window.closesAfter(1399), await window.closesAfter(1)]).toEqual([0, 1]);
});

// A reason of "raw" stands for text that must not reach the person; only the feryl_gated reason is
// shown as it came.
test('tells each outcome in its own words, and keeps a note that was not saved', async () => {
  // Without a catalog the page keeps its built-in default scope, whose empty value is sent as null
  // for both ids, as the last check shows.
  const window = await openCapture({ getCatalog: () => Promise.reject(new Error('offline')) });
  const outcomes: [RememberResult | Error, string][] = [
    [
      { ok: true, queued: true, outcome: 'corroborated' },
      'Saved locally — will sync when you’re signed in and online ✓',
    ],
    [{ ok: true, outcome: 'corroborated' }, 'Merged into existing memory ✓'],
    [{ ok: false, outcome: 'feryl_gated', reason: 'Not in this edition.' }, 'Not in this edition.'],
    [{ ok: false, outcome: 'suppressed_tombstone', reason: 'raw' }, 'Matches a previously rejected memory'],
    [{ ok: false, outcome: 'private_mode', reason: 'raw' }, noteRefusals.private_mode],
    [{ ok: false, reason: 'ai_access_blocked' }, noteRefusals.ai_access_blocked],
    [{ ok: false, outcome: 'other', reason: 'raw' }, 'Your note wasn’t saved. Try again, or open Tarrowind for help.'],
    [new Error('raw'), 'Your note wasn’t saved. Try again.'],
  ];
  for (const [outcome, sentence] of outcomes) {
    window.answers.save = () => (outcome instanceof Error ? Promise.reject(outcome) : outcome);
    await window.enter('note');
    await expect.poll(window.status).toBe(sentence);
    // The check mark at the end of a sentence tells a saved note, which empties the field, from
    // one that was not saved and stays.
    expect(await window.field.inputValue()).toBe(sentence.endsWith('✓') ? '' : 'note');
  }
  expect(window.callsOf('save')[0]).toEqual([{ accountId: null, projectId: null, text: 'note' }]);
});

test('magnified to 250 %, shows what is typed, then why it was not saved, and stays where one types on', async () => {
  const refused = { ok: false, outcome: 'private_mode' } as const;
  const { page, field } = await openCapture({ save: () => refused }, { width: 184, height: 94 });
  // The part of the element's height that lies inside the window. In a window 94 high, an element
  // from 80 to 120 has 94 - 80 = 14 in sight; one that lies wholly outside gives zero or less.
  const heightInSight = (shown: Locator) =>
    shown.evaluate((element) => {
      const { top, bottom } = element.getBoundingClientRect();
      return Math.min(bottom, innerHeight) - Math.max(top, 0);
    });
  const oneLine = 22;
  await page.keyboard.type('note');
  expect(await heightInSight(field)).toBeGreaterThan(oneLine);
  await page.keyboard.press('Enter');
  await expect.poll(() => heightInSight(page.getByText(noteRefusals.private_mode))).toBeGreaterThan(oneLine);
  // Typing leaves a refusal's status as it is, and the page scrolls to the status only when that
  // changes. So the next letter must not move the page away from the top.
  await page.evaluate('scrollTo(0, 0)');
  await page.keyboard.type('s');
  expect(await page.evaluate('scrollY')).toBe(0);
});

test('loses nothing that is typed after a save, or during one', async () => {
  const window = await openCapture();
  await window.enter('first');
  await expect.poll(window.status).toBe('Remembered ✓');
  // Typing before the delay is over stops the closing timer and takes the "Remembered" line away,
  // so even 5000 ms later nothing has closed.
  await window.field.fill('second');
  expect([await window.closesAfter(5000), await window.status()]).toEqual([0, '']);

  // An answer that the test holds back keeps the save of "second" running while "third" is typed.
  // When it arrives, the note no longer equals the text that was sent, so it is neither emptied
  // nor followed by closing.
  const answer = Promise.withResolvers<RememberResult>();
  window.answers.save = () => answer.promise;
  await window.field.press('Enter');
  await window.field.fill('third');
  answer.resolve({ ok: true });
  await expect.poll(window.status).toBe('Remembered ✓');
  expect([await window.closesAfter(5000), await window.field.inputValue()]).toEqual([0, 'third']);
});

test('saves once at a time, and Escape closes even then', async () => {
  // This answer never comes, so the save stays under way and the second Enter has to be ignored.
  const window = await openCapture({ save: () => new Promise(() => {}) });
  await window.enter('note');
  await window.field.press('Enter');
  expect(await window.status()).toBe('Saving…');
  await window.page.getByRole('button', { name: 'Save' }).press('Escape');
  expect([await window.closesAfter(0), window.callsOf('save').length]).toEqual([1, 1]);
});

test('leaves Enter and Escape to an input method that is composing', async () => {
  const window = await openCapture();
  await window.field.fill('にほん');
  // The events are made by hand so that they can carry isComposing, which a plain key press would
  // not set.
  for (const key of ['Enter', 'Escape']) {
    await window.field.dispatchEvent('keydown', { key, isComposing: true });
  }
  expect([await window.closesAfter(0), window.callsOf('save')]).toEqual([0, []]);
});

test('does not offer a default account that cannot take notes', async () => {
  // With a notice and a default account that refuses, the default scope is left out. No listed
  // account has the id "feryl" either, so the choice falls on the first scope, "own|".
  const feryl = { defaultAccountId: 'feryl', defaultAccountFeryl: true, ferylNotice: 'Not in this edition.' };
  const window = await openCapture({ getCatalog: () => ({ ...catalog, ...feryl }) });
  await expect.poll(window.options).toEqual(NAMED);
  await window.enter('note');
  await expect.poll(() => window.callsOf('save')).toEqual([[{ accountId: 'own', projectId: null, text: 'note' }]]);
});

test('takes no note when no account can', async () => {
  const window = await openCapture({
    // Without accounts the notice alone rules out the default scope. No scope is left to choose,
    // and the page turns itself off.
    getCatalog: () => ({ ...catalog, accounts: [], ferylNotice: 'Not in this edition.' }),
  });
  await expect.poll(window.status).toBe('Not in this edition.');
  expect(await window.field.isDisabled()).toBe(true);
  expect(await window.page.getByRole('button', { name: 'Save' }).isDisabled()).toBe(true);
});
