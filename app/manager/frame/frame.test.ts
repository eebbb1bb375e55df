/*
 * Drives the manager window as a user and the shell would, through buttons, keys, pushed events
 * and replaced bridge answers, and checks what is shown, focused and called. The tests cover
 * startup and closing, navigation, a strongly magnified window, the help menu and the setup
 * reminder. Because the bridge calls are recorded, a test can also prove that something was not
 * requested. Much of the window reacts asynchronously, so many checks poll instead of reading
 * once.
 */
import { describe, expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../windows/testing/open-page.ts';
import { EVERY_VIEW, openWindow } from '../testing/open-window.ts';
import { finishedSetup } from '../testing/records.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';

/**
 * A promise that never settles: code that waited for such a load would hang, so reaching `ready`
 * proves that nothing does.
 */
const never = () => new Promise<never>(() => {});

describe('opening and closing', () => {
  test('it says that it is ready last, without waiting for a load, and asks for nothing that it cannot show', async () => {
    const { calls, title } = await openWindow({
      getProjectCatalog: never,
      getPrivateMode: never,
      getIntegrations: never,
    });
    const asked = () => calls.map((call) => call.member);
    await expect.poll(() => asked().at(-1)).toBe('ready');
    // Sorting leaves the order of the loads open, but the exact list still fails on an extra,
    // missing or repeated call.
    expect(asked().toSorted()).toEqual([
      'feryl.view',
      'getAppUpdateState',
      'getAutoUpdateState',
      'getAutostart',
      'getAutostartRegression',
      'getDoneGate',
      'getIntegrations',
      'getLocalSourceStatus',
      'getMemoryReport',
      'getMemoryState',
      'getPrivateMode',
      'getProjectCatalog',
      'getRemoteControlSettings',
      'getSetupProgress',
      'getTrayProblem',
      'nativeAgent.hasActiveTasks',
      'ready',
    ]);
    expect(await title()).toBe('Home');
  });

  test('with no draft it may close at once', async () => {
    const { push, callsOf } = await openWindow();
    await push('nativeAgent.onFlushLocalView', 'ticket');
    await expect.poll(() => callsOf('nativeAgent.onFlushLocalView')).toEqual([['ticket', { saved: true }]]);
  });

  // The draft's view is only hidden when Help is shown, so its field keeps the text. Every section
  // must answer true for the window to count as saved, so one unsaved draft is enough for `saved:
  // false`.
  test('a draft outlasts a change of view, and one that is not saved holds the window', async () => {
    const { page, push, show, callsOf } = await openWindow({}, EVERY_VIEW);
    await show('activeTask');
    await page.getByLabel('Draft').fill('Half a thought');
    await show('help');
    await push('nativeAgent.onFlushLocalView', 'ticket');
    await expect.poll(() => callsOf('nativeAgent.onFlushLocalView')).toEqual([['ticket', { saved: false }]]);
    expect(await page.getByLabel('Draft').inputValue()).toBe('Half a thought');
  });
});

describe('navigation', () => {
  test('the sidebar and Home lead to every view, and the shell can ask for one', async () => {
    const { page, show, title } = await openWindow();
    await page.getByText('Storefront').waitFor();
    // Only the start of each tile's text is matched, so the rest of the tile may vary.
    const tiles = [/^Linked folders/, /^App connections/, /^Memory management/].map((tile) =>
      expect.stringMatching(tile),
    );
    expect(await buttonsOf(page)).toEqual([
      'Home',
      'Agents',
      'Projects',
      'Memory',
      'Connections',
      'Settings',
      'Account & help',
      'Refresh',
      'Open agents →',
      'Add project',
      'View projects',
      ...tiles,
    ]);

    await show('updates');
    expect(await title()).toBe('App updates');
  });

  test('each view marks its item, and only what the shell may name is followed', async () => {
    const { page, push, show, title, button } = await openWindow({}, EVERY_VIEW);
    const sections = page.getByRole('navigation', { name: 'Sections' });
    const marked = () => sections.locator('[aria-current="page"]').allTextContents();
    expect(await buttonsOf(sections)).toEqual(['Home', 'Agents', 'Projects', 'Memory', 'Connections', 'Settings']);
    // The six items listed above don't include this one; the test clicks it only after a report
    // has been pushed.
    await push('feryl.onReport', {});
    await button('Vextal Feryl').click();
    expect([await title(), await marked()]).toEqual(['feryl', ['Vextal Feryl']]);

    await show('updates');
    // None of these is in the list of views open to the shell, so the updates view must stay.
    // "constructor" is also a name that a lookup in a plain object would find by inheritance.
    for (const ignored of ['nativeModels', 'nativeAgent', 'constructor']) await show(ignored);
    expect([await title(), await marked()]).toEqual(['updates', ['Settings']]);

    await show('nativeAgents');
    // A target that is an object is passed on with its run. The bare string that follows is not an
    // object, so it is replaced by null and shows below as empty brackets.
    await push('onNavigate', 'activeTask', { runId: 'r1' });
    await push('onNavigate', 'activeTask', 'r2');
    expect([await title(), await marked()]).toEqual(['nativeAgent', ['Agents']]);
    expect(await page.locator('output').textContent()).toBe(
      'vextal:agents-opened() vextal:open-active-task(r1) vextal:open-active-task()',
    );
  });

  test('every showing starts at the top with the focus on the heading, and reloads nothing', async () => {
    const { page, button, heading, calls, callsOf } = await openWindow({}, { size: { width: 760, height: 300 } });
    await page.getByText('Storefront').waitFor();
    // Settings holds the first entries of the agent panels, which load then.
    await button('Settings').click();
    await page.getByText('Vextal Agent preview').waitFor();
    await expect.poll(() => callsOf('nativeDevices.available')).toHaveLength(1);
    // Counted only after the late calls of the agent panels have come in, as they would otherwise
    // look like reloads.
    const before = calls.length;
    // Settings is already shown when the loop begins, and Home comes twice, so repeated showings
    // are tested as well as real changes.
    for (const item of ['Settings', 'Home', 'Home']) {
      // Scrolls down first, so that the zero checked below can only come from a reset.
      await page.getByRole('main').evaluate((pane) => pane.scrollTo(0, 200));
      await button(item).press('Enter');
      await expectFocusOn(heading.filter({ hasText: item }));
      expect(await page.getByRole('main').evaluate((pane) => pane.scrollTop)).toBe(0);
    }
    expect(calls).toHaveLength(before);
  });
});

test('in a window magnified to 300 % a view has most of the room, and the sections keep their names', async () => {
  const { page, button, title } = await openWindow({}, { size: { width: 373, height: 260 } });
  const { width } = (await page.locator('.view:not([hidden])').boundingBox())!;
  expect(width).toBeGreaterThan(250);
  await button('Settings').click();
  await expect.poll(title).toBe('Settings');
  await button('Account & help').click();
  const words = button('Help & guides').locator('span');
  // The text fits when its scroll width is no larger than its visible width. The minimum of 50
  // rules out a label squeezed to nothing, which could pass the first test.
  expect(await words.evaluate((text) => text.clientWidth >= text.scrollWidth && text.clientWidth > 50)).toBe(true);
});

describe('the menu "Account & help"', () => {
  test('the keyboard opens it, moves in it and leaves it without losing its place', async () => {
    const { page, button, heading, title } = await openWindow({ openWebsite: () => ({ ok: true }) });
    const toggle = button('Account & help');
    await toggle.press('Enter');
    await expectFocusOn(button('Account'));
    await page.keyboard.press('Escape');
    await expectFocusOn(toggle);

    // Enter opens the menu, End moves to its last entry and Enter chooses that. No new view takes
    // over, so the focus must return to the toggle.
    for (const key of ['Enter', 'End', 'Enter']) await page.keyboard.press(key);
    await expectFocusOn(toggle);
    expect(await toggle.getAttribute('aria-expanded')).toBe('false');

    // One step down from Account is the help entry. It shows another view, so here the focus
    // belongs on that view's heading and not on the toggle.
    for (const key of ['Enter', 'ArrowDown', 'Enter']) await page.keyboard.press(key);
    await expectFocusOn(heading);
    expect(await title()).toBe('Help & support');
  });

  test('it follows its toggle, and closes whenever the user turns elsewhere', async () => {
    const { page, button, heading, show, signal } = await openWindow();
    const toggle = button('Account & help');
    const menu = page.getByRole('navigation', { name: 'Account and help' });
    // Each round opens the menu afresh and closes it another way: by its toggle, a click
    // elsewhere, the window losing focus, or a request from the shell.
    for (const turnAway of [() => toggle.click(), () => heading.click(), () => signal('blur'), () => show('help')]) {
      await toggle.click();
      await menu.waitFor();
      await turnAway();
      await menu.waitFor({ state: 'hidden' });
    }

    await toggle.click();
    // The menu is still open while the window shrinks, so its width has to adapt without being
    // reopened.
    await page.setViewportSize({ width: 760, height: 560 });
    await expect.poll(async () => (await menu.boundingBox())?.width).toBe(180);
  });

  test('a link that fails is told of in sight', async () => {
    const { button, alerts, title, heading } = await openWindow({ openWebsite: offline, emailSupport: offline });
    // The exact list demands a single alert, so a second failure may not stack another one on top.
    const choose = async (entry: string) => {
      await button('Account & help').click();
      await button(entry).click();
      await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
    };
    await choose('vextal.example');
    expect(await title()).toBe('Home');
    // Dismissing removes the very button that holds the focus, which must then land on the
    // heading.
    await button('Dismiss').click();
    await expectFocusOn(heading);

    await choose('Contact support');
    // The support entry shows its view even though the mail could not be opened.
    expect(await title()).toBe('Help & support');
    await choose('vextal.example');
  });
});

test('the setup reminder stands only while setup is known to be unfinished', async () => {
  const unfinished = () => ({ ...finishedSetup, step: 'agents' as const });
  const { answers, button, alerts, signal, push } = await openWindow({
    getSetupProgress: unfinished,
    resumeSetup: offline,
  });
  const reminder = button('Continue setup');
  await reminder.click();
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);

  // A failed check and a finished setup must both hide the reminder: the first leaves the state
  // unknown, the second settles it.
  for (const otherwise of [offline, () => finishedSetup]) {
    answers.getSetupProgress = otherwise;
    // Focus and the pushed change are the two triggers for a new check, and each round uses both.
    // Restoring the unfinished answer brings the reminder back for the next round.
    await signal('focus');
    await reminder.waitFor({ state: 'hidden' });
    answers.getSetupProgress = unfinished;
    await push('onSetupChanged');
    await reminder.waitFor();
  }
});
