/*
 * Runs the manager window against scripted answers and checks that the segment on Home, the banner
 * and the list in Settings agree about the mode. The tests replace an answer, cause a new read by
 * a focus signal or a change, and poll what the page shows. The clock is set by the test, so end
 * times and expiry can be checked exactly.
 */
import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import { expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import type { PageAnswers } from '../../../windows/testing/show-page.ts';
import { openWindow } from '../../testing/open-window.ts';
import { normalMode } from '../../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../../testing/usual-answers.ts';

/**
 * Later end times are counted from this moment: 19:00 is one hour away, and 19:05 is already too
 * far for "for 1 hour".
 */
const MONDAY_EVENING = new Date('2027-03-01T18:00:00Z');
const PRIVATE: PrivateModeState = { ...normalMode, until: 'infinity', level: 'private' };

/**
 * Opens the window at the fixed time and adds helpers that read the mode controls. A test can pass
 * its own answers to replace the usual ones.
 */
async function openModes(answers: PageAnswers<'manager'> = {}) {
  const window = await openWindow(answers, { clock: MONDAY_EVENING });
  const { page } = window;
  const select = page.locator('select');
  // Formatted times may hold a special space before "PM", so whitespace is made plain before
  // comparing. A control that is not there gives an empty string.
  const plain = (texts: string[]) => texts.join().replace(/\s/g, ' ');
  return {
    ...window,
    select,
    mode: (name: string) => page.getByRole('radio', { name }),
    /** What the segment, the banner, the list and its line show, on whichever view they stand. */
    seen: async () => ({
      segment: plain(await page.locator('[role=radio][aria-checked=true]').allTextContents()),
      banner: plain(await page.locator('.pane-notices .banner-message').allTextContents()),
      choice: plain(await select.locator('option:checked').allTextContents()),
      line: plain(await page.locator('[aria-live]').allTextContents()),
    }),
  };
}

test('every state reads the same on Home, in the banner and in Settings', async () => {
  const { page, answers, show, signal, seen, select } = await openModes();
  await show('settings');
  const off = { segment: 'Normal', banner: '', choice: 'Off', line: expect.stringMatching(/^Read-only: agents get/) };
  // Each case holds the changes to a normal state, the texts expected, and whether the list is
  // usable and Private is offered. The first ends in 65 minutes, so it reads as "until end of
  // day". The second ended a minute ago and so counts as off. The third is no longer allowed but
  // is on, so Private must stay on offer. The last is signed out, which hides the segment.
  const cases: [Partial<PrivateModeState>, object, { usable: boolean; privateOffered: boolean }][] = [
    [
      { until: '2027-03-01T19:05:00Z', level: 'read_only' },
      {
        segment: 'Read-only',
        banner: 'Default login account: Read-only mode is on until 7:05 PM. Project account settings still apply.',
        choice: 'Read-only until end of day',
        line: 'Default login account: Read-only until Mon 7:05 PM. Nothing changes team memory.',
      },
      { usable: true, privateOffered: true },
    ],
    [{ until: '2027-03-01T17:59:00Z', level: 'private' }, off, { usable: true, privateOffered: true }],
    [
      { until: 'infinity', allowed: false },
      {
        segment: 'Private',
        banner: 'Default login account: Private mode is on. Project account settings still apply.',
        choice: 'Private until I turn it off',
        line: 'Default login account: Private until you turn it off. Nothing from your sessions is saved.',
      },
      { usable: true, privateOffered: true },
    ],
    [
      { allowed: false },
      { ...off, line: expect.stringContaining('ask an owner or admin (Settings → Private mode on vextal.example).') },
      { usable: true, privateOffered: false },
    ],
    [
      { ...PRIVATE, signedIn: false, allowed: false },
      { ...off, segment: '', line: 'Sign in to use private or read-only mode.' },
      { usable: false, privateOffered: false },
    ],
  ];
  for (const [state, texts, { usable, privateOffered }] of cases) {
    // The answer is replaced first, and the focus signal then makes the page read it.
    answers.getPrivateMode = () => ({ ...normalMode, ...state });
    await signal('focus');
    await expect.poll(seen).toEqual(texts);
    expect(await select.isEnabled()).toBe(usable);
    // Matches the group in the list and the radio on Home, so the count is 2 when both offer
    // Private and 0 when neither does.
    const offers = page.locator('optgroup[label=Private]:enabled:not([hidden]), [role=radio]:enabled:text("Private")');
    expect(await offers.count()).toBe(privateOffered ? 2 : 0);
  }
});

test('each of the three controls asks for its change, and keeps the keyboard in its place', async () => {
  const { mode, select, button, heading, show, seen, callsOf } = await openModes();
  // Both modes can interrupt work, so their titles must say so before the click.
  for (const name of ['Read-only', 'Private']) {
    expect(await mode(name).getAttribute('title')).toMatch(/stops? running tasks/i);
  }
  await mode('Read-only').press('Space');
  await expect.poll(seen).toMatchObject({ segment: 'Read-only' });
  await expectFocusOn(mode('Read-only'));

  // The banner disappears with its button once the mode is off, so the focus has to land on the
  // heading and not get lost.
  await button('Turn off for default account').press('Enter');
  await expect.poll(seen).toMatchObject({ segment: 'Normal', banner: '' });
  await expectFocusOn(heading);

  await show('settings');
  await select.selectOption('private:forever');
  await expect.poll(seen).toMatchObject({ segment: 'Private' });
  // Arguments are the duration and then the level. Turning off sends "private" as its level
  // although read-only was on, because requestOf uses one fixed pair for "off".
  expect(callsOf('setPrivateMode')).toEqual([
    ['forever', 'read_only'],
    ['off', 'private'],
    ['forever', 'private'],
  ]);
});

// Each row gives the keys pressed and the requests they may cause. The first arrow only opens the
// list and the second moves to "Read-only for 1 hour", so Escape leaves nothing behind and Enter
// asks once. Typing "pri" must find Private although its first letter is also what opens the list.
// Space must not choose in the middle of typing.
test.each([
  ['ArrowDown ArrowDown Escape', []],
  ['End Tab', []],
  ['p Escape', []],
  ['r Space Escape', []],
  ['Control+-', []],
  ['ArrowDown ArrowDown Enter', [['1h', 'read_only']]],
  ['p r i Enter', [['1h', 'private']]],
])('in Settings, %s puts on only what Enter chooses', async (keys, asked) => {
  const { page, select, show, callsOf } = await openModes();
  await show('settings');
  await select.focus();
  for (const key of keys.split(' ')) await page.keyboard.press(key);
  // Waiting for the list to close lets the last key take effect. Rows that expect no request could
  // otherwise pass too early.
  await expect.poll(() => select.evaluate((list) => list.matches(':open'))).toBe(false);
  await expect.poll(() => callsOf('setPrivateMode')).toEqual(asked);
});

test('what is read back is shown, and an hour is never taken for the rest of the day', async () => {
  const { page, answers, select, show, seen, signal } = await openModes();
  await show('settings');
  await expect.poll(seen).toMatchObject({ choice: 'Off' });
  // Set before the choice is made, because the page reads the mode back right after asking for the
  // change.
  answers.getPrivateMode = () => ({ ...PRIVATE, until: '2027-03-01T19:00:00Z' });
  await select.selectOption('private:1h');
  await expect.poll(seen).toMatchObject({ choice: 'Private for 1 hour' });
  // The service answers with a private mode ending at 6:20 although read-only was asked for. The
  // page must show the answer and not the request.
  answers.getPrivateMode = () => ({ ...PRIVATE, until: '2027-03-01T18:20:00Z' });
  await select.selectOption('read_only:1h');
  await expect.poll(seen).toMatchObject({ choice: 'Private for 1 hour', line: expect.stringContaining('6:20 PM') });

  // Half an hour is left, which would fit "for 1 hour", but an end at midnight is read as the end
  // of the day. Setting the system time does not fire timers, so only the focus signal brings the
  // new state in.
  await page.clock.setSystemTime('2027-03-01T23:30:00Z');
  answers.getPrivateMode = () => ({ ...PRIVATE, until: '2027-03-02T00:00:00Z' });
  await signal('focus');
  await expect.poll(seen).toMatchObject({ choice: 'Private until end of day', segment: 'Private' });
});

test('a read that was under way cannot undo a later change', async () => {
  const { answers, mode, signal, seen, callsOf, button } = await openModes();
  await mode('Normal').waitFor();
  // Holds one read open, so that a later one can overtake it.
  const stale = Promise.withResolvers<PrivateModeState>();
  answers.getPrivateMode = () => stale.promise;
  await signal('focus');
  // Makes sure that the held read has really started, after the one made on opening, before the
  // answer is replaced.
  await expect.poll(() => callsOf('getPrivateMode')).toHaveLength(2);
  answers.getPrivateMode = () => PRIVATE;
  await mode('Private').click();
  await expect.poll(seen).toMatchObject({ segment: 'Private' });

  // The older read now answers "normal". Its turn was taken by the read after the click, so
  // loadPrivateMode must drop it.
  stale.resolve(normalMode);
  // Going to another view gives the late answer time to arrive. The check after it is made once,
  // since polling could succeed before the damage showed.
  await button('Settings').click();
  expect(await seen()).toMatchObject({ segment: 'Private' });
});

// Browser timers hold at most 2^31 − 1 ms, about 24.8 days, so a mode of 30 days needs more than
// one.
test('a timed mode ends on time, however far off, even when the service does not answer', async () => {
  const day = 24 * 3_600_000;
  const state = { ...PRIVATE, until: new Date(MONDAY_EVENING.getTime() + 30 * day).toISOString() };
  const { page, answers, seen, callsOf } = await openModes({ getPrivateMode: () => state });
  await expect.poll(seen).toMatchObject({ segment: 'Private' });
  // Reads from here on neither succeed nor fail, so only the page's own clock can end the mode.
  answers.getPrivateMode = () => new Promise(() => {});

  await page.clock.runFor(20 * day);
  expect(callsOf('getPrivateMode')).toHaveLength(1);
  // The capped timer has fired between day 20 and this point. It asked the service once more and
  // set a new timer for the rest, and a millisecond before the end the mode is still on.
  await page.clock.runFor(10 * day - 1);
  await expect.poll(() => callsOf('getPrivateMode')).toHaveLength(2);
  expect(await seen()).toMatchObject({ segment: 'Private' });
  // The last millisecond ends the mode without an answer, and a third read is started as well.
  await page.clock.runFor(1);
  await expect.poll(seen).toMatchObject({ segment: 'Normal', banner: '' });
  await expect.poll(() => callsOf('getPrivateMode')).toHaveLength(3);
});

// The request fails but reading still works, so the controls return to the unchanged mode while
// the error appears on the view where the choice was made.
test('a change that fails is told of where it was made', async () => {
  const { mode, select, show, seen, alerts } = await openModes({ setPrivateMode: offline });
  await mode('Private').click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  await show('settings');
  // The error from Home must not follow the user to Settings.
  expect(await alerts()).toEqual([]);
  await select.selectOption('private:1h');
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  expect(await seen()).toMatchObject({ segment: 'Normal', choice: 'Off' });
});

test('a mode that can be neither turned off nor read does not look turned off', async () => {
  const { answers, button, select, show, seen } = await openModes({
    getPrivateMode: () => PRIVATE,
    setPrivateMode: offline,
  });
  await show('settings');
  await expect.poll(seen).toMatchObject({ segment: 'Private' });
  // From here both the change and the read after it fail, so the page no longer knows the mode.
  answers.getPrivateMode = offline;
  await button('Turn off for default account').click();
  // The segment is gone, the banner keeps its place with the failure, and the list says "Not
  // confirmed" where "Off" would be a claim.
  await expect.poll(seen).toEqual({
    segment: '',
    banner: `Couldn’t switch back to normal. ${OFFLINE_TEXT}`,
    choice: 'Not confirmed',
    line: 'Could not read private mode. Try Refresh.',
  });
  expect(await select.isEnabled()).toBe(false);

  // A successful read clears the banner's error, so the ordinary text for a mode that is on comes
  // back.
  answers.getPrivateMode = () => PRIVATE;
  await button('Refresh').click();
  await expect.poll(seen).toMatchObject({ banner: expect.stringContaining('Private mode is on') });
});
