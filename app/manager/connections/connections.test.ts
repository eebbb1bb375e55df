/*
 * Drives the connections screen in a page whose calls get prepared answers, and checks what is
 * shown, where the focus lands and how often a call is made. Each test opens the screen with a
 * list of agents and, where needed, its own answers. It can replace those answers midway to play a
 * later reply. Promises held open make replies come late or out of order. Where time matters, the
 * page's clock is fixed and moved by hand.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { inspectionOf, NOT_DETECTED, NOT_INSTALLED } from '@tarrowind/shared/testing/integration-records.ts';
import { expect, test } from 'vitest';
import { buttonsOf, expectFocusOn } from '../../windows/testing/open-page.ts';
import { OFFLINE_TEXT, offline } from '../testing/usual-answers.ts';
import { openConnections } from './testing/open-connections.ts';
import { autoUpdatesOf, CURRENT, checked, NOW, OUTDATED, running } from './testing/records.ts';

test('the cards do not wait for the published versions, whose arrival leaves an open menu open', async () => {
  // Held open so that the cards must appear from the first answer alone.
  const published = Promise.withResolvers<IntegrationInspection[]>();
  // Cursor is detected without the plugin, and Antigravity has an app but no detected command
  // line. With the two agents that have the plugin, that makes the '2 of 3' and the '1 desktop
  // app' awaited below.
  const others = [
    inspectionOf('cursor', NOT_INSTALLED),
    inspectionOf('antigravity', { ...NOT_DETECTED, applicationPath: '/a' }),
  ];
  const { page, card, button } = await openConnections(
    [inspectionOf('claude-code'), inspectionOf('codex'), ...others],
    {
      enrichIntegrations: () => published.promise,
    },
  );
  await page
    .getByText('2 of 3 detected agents have Vextal installed · 1 desktop app found without a command-line connection')
    .waitFor();
  await button('Codex settings').click();
  // Answered only after the menu is open, so that the redraw happens around it.
  published.resolve([inspectionOf('claude-code', OUTDATED), inspectionOf('codex', OUTDATED), ...others]);
  await button('Update all (2)').waitFor();
  // The removal button belongs to the menu that was opened before the versions came.
  expect(await buttonsOf(card('Codex'))).toEqual(['Update', 'Codex settings', 'Remove Vextal from Codex']);
  // An agent without a location has its settings in the card instead of a menu. Nothing is saved,
  // so there is no 'Use automatic'.
  expect(await buttonsOf(card('Antigravity'))).toEqual(['Choose location…', 'Get Antigravity ↗']);
});

test('a failed load is told on Home and on the screen, and only the latest load counts', async () => {
  const { page, answers, button, show, alerts, card, callsOf } = await openConnections([], {
    getIntegrations: offline,
  });
  await show('dashboard');
  await page.getByText('App connections could not be checked').waitFor();
  await page.getByRole('button', { name: /^App connections/ }).click();
  expect(await alerts()).toEqual([OFFLINE_TEXT]);

  // Keeps the versions of the second load back until a third load has drawn its card.
  const overtaken = Promise.withResolvers<IntegrationInspection[]>();
  answers.getIntegrations = () => [inspectionOf('cursor')];
  answers.enrichIntegrations = () => overtaken.promise;
  await button('Refresh').click();
  // The second load must have reached the held promise before the answers change. Otherwise it
  // could take the new answers, and nothing would be overtaken.
  await expect.poll(() => callsOf('enrichIntegrations').length).toBe(1);
  // The third load gets its agents, but neither published versions nor the state of automatic
  // updates.
  Object.assign(answers, {
    getIntegrations: () => [inspectionOf('codex')],
    enrichIntegrations: offline,
    getAutoUpdateState: offline,
  });
  await button('Refresh').click();
  await card('Codex').waitFor();
  // The late reply names Cursor, so a screen that still listened to it would show the wrong card.
  overtaken.resolve([inspectionOf('cursor')]);
  await page.evaluate('tarrowind.ready()');
  // Codex alone means that the late reply was dropped. The empty list means that the earlier alert
  // is gone and that the two failed side calls raised none.
  expect([await page.getByRole('heading', { level: 2 }).allTextContents(), await alerts()]).toEqual([['Codex'], []]);
});

test('activity follows the running plugin while the screen is in sight, and is never claimed without an answer', async () => {
  const { page, answers, show, callsOf } = await openConnections([inspectionOf('codex', CURRENT)], {}, { clock: NOW });
  const active = page.getByText('Active', { exact: true });
  // Builds a runtime answer for one version; the card belongs to '1.0.0', so '0.9.0' is about
  // another plugin.
  const says = (vextalVersion: string) => () => [{ hostId: 'codex' as const, vextalVersion, ...running('active') }];
  await page.getByText('Up to date').waitFor();
  // Three ways to lose the claim: another version, a failed call and a call that never ends. Each
  // round first brings 'Active' back, so its absence afterwards is due to the new answer.
  for (const otherwise of [says('0.9.0'), offline, () => new Promise<never>(() => {})]) {
    answers.getIntegrationRuntime = says('1.0.0');
    // Each try moves the page's clock on by half a second, which lets timers in the page fire
    // without real waiting.
    await expect.poll(() => page.clock.runFor(500).then(() => active.count())).toBe(1);
    answers.getIntegrationRuntime = otherwise;
    await expect.poll(() => page.clock.runFor(500).then(() => active.count())).toBe(0);
  }
  await show('settings');
  // Counted after the screen is left, so that ten more seconds must add no call.
  const asked = callsOf('getIntegrationRuntime').length;
  await page.clock.runFor(10_000);
  expect(callsOf('getIntegrationRuntime')).toHaveLength(asked);
});

test('a card follows an automatic update without another look at the agents, and the open menu stays', async () => {
  const { page, answers, card, button, callsOf } = await openConnections(
    [inspectionOf('codex', OUTDATED)],
    { getAutoUpdateState: () => autoUpdatesOf({ codex: checked('failed') }) },
    { clock: NOW },
  );
  await card('Codex').getByText('Update failed').waitFor();
  await button('Codex settings').click();
  // The updated plugin is at '1.1.0', so the card has to change its version as well as its status
  // line.
  const updated = inspectionOf('codex', { vextalVersion: '1.1.0', publishedVersion: '1.1.0', updateAvailable: false });
  // All three answers change together, as they would after an update in the background.
  // getIntegrations is left alone because it should not be asked again.
  Object.assign(answers, {
    getIntegrationRuntime: () => [{ ...updated, ...running('active') }],
    getAutoUpdateState: () => autoUpdatesOf({ codex: checked('succeeded') }),
    enrichIntegrations: () => [updated],
  });
  await expect.poll(() => page.clock.runFor(500).then(() => card('Codex').textContent())).toContain('Up to date');
  expect(await card('Codex').textContent()).toContain('Vextal 1.1.0');
  // The menu was opened before the update, and its removal button is still there.
  expect(await button('Remove Vextal from Codex').count()).toBe(1);
  // Ten more seconds show that the card has settled and asks for nothing further.
  await page.clock.runFor(10_000);
  // The agents were looked at once, on opening. The published versions were asked for twice, the
  // second time after the update.
  expect([callsOf('getIntegrations').length, callsOf('enrichIntegrations').length]).toEqual([1, 2]);
});

test('the keyboard switches automatic updates and keeps its place; without a plugin they can only go off', async () => {
  // Only Codex has the plugin, so the other two show what the switch allows without it.
  const agents = [
    inspectionOf('claude-code', NOT_INSTALLED),
    inspectionOf('codex'),
    inspectionOf('cursor', NOT_INSTALLED),
  ];
  const { page, answers, button, callsOf, alerts } = await openConnections(agents, {
    getAutoUpdateState: () => autoUpdatesOf({ cursor: checked('succeeded') }),
    setAutoUpdate: offline,
  });
  const toggle = (name: string) => page.getByRole('switch', { name: `Automatically install updates for ${name}` });
  // Neither agent has the plugin. Claude Code's switch is off and cannot be turned on, while
  // Cursor's is on and can still be turned off.
  for (const [name, isDisabled] of [
    ['Claude Code', true],
    ['Cursor', false],
  ] as const) {
    await button(`${name} settings`).press('Enter');
    expect(await toggle(name).isDisabled()).toBe(isDisabled);
    // Escape closes the popover, and the browser returns the focus to the button that opened it.
    await page.keyboard.press('Escape');
    await expectFocusOn(button(`${name} settings`));
  }

  await button('Codex settings').press('Enter');
  // Tab goes from the button into the open menu, where the switch comes first, and Space turns it.
  for (const key of ['Tab', 'Space']) await page.keyboard.press(key);
  await expect.poll(alerts).toEqual([OFFLINE_TEXT]);
  // The call failed, so the switch must not keep showing the wish as if it were done.
  expect(await toggle('Codex').isChecked()).toBe(false);
  answers.setAutoUpdate = () => autoUpdatesOf();
  // Pressed without moving first, which works only if the failed attempt left the focus on the
  // switch.
  await page.keyboard.press('Space');
  // The card's heading is also where recoverFocus leads when the control that had the focus is
  // gone.
  await expectFocusOn(page.getByRole('heading', { name: 'Codex' }));
  // The last call is taken, because the failed attempt was recorded before it.
  expect(callsOf('setAutoUpdate').at(-1)).toEqual(['codex', true]);
});

test('a broken location stands open in its card, and a cancelled choice changes nothing', async () => {
  // The error makes needsLocation true, so the settings stand in the card and the buttons can be
  // pressed without opening a menu.
  const broken = { configuredExecutable: '/gone/codex', configuredExecutableError: 'spawn ENOENT' };
  const { page, press, callsOf } = await openConnections([inspectionOf('codex', broken)], {
    chooseIntegrationLocation: () => ({ canceled: true }),
    clearIntegrationLocation: () => [],
  });
  await page.getByText('This app location is unavailable. Choose the app again.').waitFor();
  await press('Codex', 'Change location…');
  await page.evaluate('tarrowind.ready()');
  // Still the one load from opening the screen: a cancelled choice must not start another.
  expect(callsOf('getIntegrations')).toHaveLength(1);
  await press('Codex', 'Use automatic');
  // Clearing the saved location does change something, so the agents are loaded a second time.
  await expect.poll(() => callsOf('getIntegrations')).toHaveLength(2);
});

test('a check for updates goes on when the app’s own fails, and ends on the first update', async () => {
  const { answers, button, card, alerts } = await openConnections([inspectionOf('codex'), inspectionOf('cursor')], {
    checkForAppUpdate: offline,
    // The check itself succeeds and names no agent; what can be updated comes from the published
    // versions set below.
    checkAutoUpdates: () => ({ startedAt: '', finishedAt: '', hosts: [] }),
  });
  await card('Cursor').waitFor();
  // Changed after the first draw, so that the update can appear only through the check.
  answers.enrichIntegrations = () => [inspectionOf('codex', CURRENT), inspectionOf('cursor', OUTDATED)];
  await button('Check for updates').click();
  // Codex is current, which makes Cursor's button the first update on the screen.
  await expectFocusOn(card('Cursor').getByRole('button', { name: 'Update' }));
  // The app's own failed check raises no alert here, and a single update gets no 'Update all'
  // button.
  expect([await alerts(), await button('Update all (1)').count()]).toEqual([[], 0]);
});

test('the card of an agent that could not be checked says what to do, and names the file', async () => {
  // Null says that the check could not tell whether the plugin is there, which isChecked treats as
  // failed.
  const unchecked = { ...NOT_INSTALLED, vextalInstalled: null, inspectionError: 'EACCES /home/lock' };
  const { card } = await openConnections([
    inspectionOf('codex', unchecked),
    inspectionOf('cursor', {
      ...unchecked,
      sentence: agentFailures.cursor.heldUp,
      attentionPath: '/home/ada/mcp.json',
    }),
    inspectionOf('antigravity', { vextalInstalled: true, vextalVersion: null }),
  ]);
  // With no version to name, the line under the agent's name falls back to saying that the plugin
  // is installed.
  await card('Antigravity').getByText('Vextal is installed', { exact: true }).waitFor();
  await card('Codex').getByText('Tarrowind couldn’t check this connection. Try Refresh.').waitFor();
  // The sentence and the path are separate elements, so their texts meet without a space in
  // textContent.
  expect(await card('Cursor').textContent()).toContain(
    `${agentFailures.cursor.heldUp}Needs attention: /home/ada/mcp.json`,
  );
});
