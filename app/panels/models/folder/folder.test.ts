/*
 * Tests how project folders are listed, chosen, checked and reset, mostly by driving an open page
 * against a fake host whose answers each test replaces. Calls to the host and page events are
 * recorded, so a test can compare what was asked and announced with what is in sight. Promises
 * held open by a test fix the order in which answers arrive. The last two blocks need no page and
 * call the folder functions directly.
 */
import type { AgentReadiness } from '@tarrowind/shared/agent/views/readiness.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { describe, expect, test } from 'vitest';
import { OFFLINE_TEXT, offline } from '../../../manager/testing/usual-answers.ts';
import { buttonsOf, expectFocusOn } from '../../../windows/testing/open-page.ts';
import { agentHost, openModels, openPanels } from '../../testing/open-panels.ts';
import { provider, SHOP, savedOn, TIDES, workspaces } from '../../testing/records.ts';
import { findPreference, preferences, referenceTo } from './folder-state.ts';
import { projectContext } from './project-context.ts';

/**
 * Has the 36 characters that `openTask` demands of an agent or run id.
 */
const ID = '0a1b2c3d-0000-4000-8000-000000000001';

test('the panels’ script is fetched at their first showing, and the heading still takes the focus', async () => {
  const { page, button, heading, field, settled } = await openPanels();
  const scripts = () =>
    page.evaluate(() =>
      performance
        .getEntriesByType('resource')
        .map(({ name }) => name)
        .join(),
    );
  // Waiting until the page is settled gives a script that is fetched too early the time to show up
  // in the list.
  await settled();
  expect(await scripts()).not.toContain('agent-panels');

  await button('Agents').click();
  await expectFocusOn(heading.filter({ hasText: 'Agents' }));
  expect(await scripts()).toContain('agent-panels');
  await expect
    .poll(() => field('Project').locator('option').allTextContents())
    .toEqual([`Storefront · ${SHOP}`, `tides · ${TIDES}`]);
});

describe('choosing the folder', () => {
  test('the end of the old one is announced, and its late answers change nothing', async () => {
    const { page, host, button, field, statuses, callsOf, listenTo, settled } = await openModels();
    // Held open so that the answer for the first folder can be made to arrive after the second one
    // is in use.
    const late = Promise.withResolvers<AgentReadiness>();
    host.readiness = (cwd) => (cwd === SHOP ? late.promise : { state: 'ready', message: '' });
    await button('Add a model').click();
    await button('Refresh').click();
    // One call came from opening the page and one from the refresh. Waiting for the second makes
    // sure that a check is hanging when the folder changes.
    await expect.poll(() => callsOf('nativeAgent.readiness')).toHaveLength(2);
    const resets = await listenTo('vextal:context-reset');

    await field('Project').selectOption(TIDES);
    // An enabled button shows that the new folder is ready, so the answer released next is truly
    // late.
    await page.getByRole('button', { name: 'Add a model', disabled: false }).waitFor();
    late.resolve({ state: 'project-conflict', message: 'Too late.' });
    await settled();
    // No status text means that the late conflict was dropped. No form means that the one opened
    // before the change went with its folder.
    expect([await statuses(), await page.getByRole('form').count()]).toEqual([[], 0]);
    expect(await resets()).toEqual([{ cancelRuns: false, preserveAgentDraft: false }]);
    // Only the choice by hand is saved; the refresh names no preferred folder and so saves
    // nothing.
    expect(callsOf('nativeAgent.selectWorkspace')).toEqual([[TIDES]]);
  });

  test('what keeps a folder from being used is told, not that it could therefore not be saved', async () => {
    const { host, show, field, statuses, callsOf, settled } = await openPanels();
    await show('nativeAgents');
    // The save fails only after the check has told its message. `rememberWorkspace` then finds the
    // roster line taken and keeps silent.
    const save = Promise.withResolvers<{ saved: true }>();
    host.selectWorkspace = () => save.promise;
    host.readiness = () => ({ state: 'account-mismatch', message: 'No access.' });
    await field('Project').selectOption(TIDES);
    await expect.poll(statuses).toEqual(['No access.']);
    save.reject(new Error('No. [NATIVE_ACCOUNT_MISMATCH]'));
    await settled();
    expect([await statuses(), callsOf('nativeAgent.selectWorkspace')]).toEqual([['No access.'], [[TIDES]]]);
  });

  test('a listing resets the folder only when its project has changed', async () => {
    const { host, button, field, send, listenTo } = await openModels();
    const resets = await listenTo('vextal:context-reset');
    await button('Add a model').click();
    await field('Name').fill('Half typed');
    await button('Refresh').click();
    await field('Model').fill('kept');
    // Root and project are both as before, so `choose` skips the reset: no event is sent and the
    // half typed name survives.
    expect([await field('Name').inputValue(), await resets()]).toEqual(['Half typed', []]);

    // The roots stay the same and only the project id differs, which is enough for a reset.
    host.workspaces = () => workspaces.map((row) => ({ ...row, project_id: 'another' }));
    await send('vextal:project-linked', { root: SHOP });
    await expect.poll(resets).toEqual([{ cancelRuns: false, preserveAgentDraft: true }]);
  });

  test('after the sign-in ends nothing of it stays; only opening Agents goes back to the saved folder', async () => {
    const stored = agentHost({ endpoints: [provider], preferences: [savedOn(provider, 'large')] });
    const { page, view, push, show, button, field, listenTo } = await openModels({
      ...stored,
      // The saved folder is not the first one listed, so the chooser's value tells where the
      // choice came from: TIDES from the saved one, SHOP from the top of the list.
      selectedWorkspace: () => ({ root: TIDES }),
    });
    const resets = await listenTo('vextal:context-reset');
    await push('onNativeSessionInvalidated');
    await page.getByText('Team API · large').waitFor({ state: 'detached' });
    // Runs are cancelled here, unlike at a change of folder, where the same flag is false.
    expect(await resets()).toEqual([{ cancelRuns: true, preserveAgentDraft: false }]);
    await show('nativeAgents');
    await expect.poll(() => field('Project').inputValue()).toBe(TIDES);

    await push('onNativeSessionInvalidated');
    await button('Sign in again').waitFor();
    // `endSignIn` empties the folder list, which takes the chooser away, and offers the sign-in
    // instead of the project link.
    expect([await field('Project').count(), await buttonsOf(view)]).toEqual([
      0,
      expect.not.arrayContaining(['Review project link']),
    ]);
    // A refresh does not ask for the saved folder, and the root is empty by now, so the first
    // linked folder is taken.
    await button('Refresh').click();
    await expect.poll(() => field('Project').inputValue()).toBe(SHOP);
  });
});

test('whatever keeps a folder from being ready is told on the Agents screen, with its way out', async () => {
  const { host, show, button, statuses } = await openPanels();
  const checked = (state: AgentReadiness['state']) => ({ readiness: () => ({ state, message: `It is ${state}.` }) });
  const signedOut = () => Promise.reject(new Error('No. [NATIVE_SIGN_IN_REQUIRED]'));
  // Each case holds the changed host answers, the only text expected, and the button that should
  // be offered, if there is one.
  const cases: [Partial<typeof host>, string, string?][] = [
    [{ workspaces: offline }, OFFLINE_TEXT],
    [{ workspaces: signedOut }, agentCodeMessages.NATIVE_SIGN_IN_REQUIRED, 'Sign in again'],
    [{ workspaces: () => [] }, 'Create or link a project folder to set up Vextal Agent.'],
    [checked('account-mismatch'), 'It is account-mismatch.', 'Review project link'],
    [checked('sign-in-required'), 'It is sign-in-required.', 'Sign in again'],
    [checked('private-mode'), 'It is private-mode.'],
    [{ preferences: () => Promise.reject(new Error('EIO /secret')) }, 'Couldn’t load the models for this project.'],
  ];
  for (const [change, text, wayOut] of cases) {
    // The usual answers are put back before each change, or the trouble of one case would leak
    // into the next.
    Object.assign(host, agentHost(), change);
    await show('nativeAgents');
    await expect.poll(statuses).toEqual([text]);
    // Looks for both buttons at once, so an empty list proves that neither is shown.
    expect(await button('Review project link').or(button('Sign in again')).allTextContents()).toEqual(
      wayOut ? [wayOut] : [],
    );
  }
});

test('a task named from outside is selected once its folder is ready, even before the panels have loaded', async () => {
  const { host, send, listenTo, statuses, field, title } = await openPanels();
  const selected = await listenTo('vextal:select-native-task');
  const task = { cwd: TIDES, agentId: ID, runId: ID };
  await send('vextal:open-native-task', task);
  await expect.poll(selected).toEqual([task]);
  expect([await title(), await field('Project').inputValue()]).toEqual(['Agents', TIDES]);

  // One character short, so `openTask` returns before it goes anywhere or tells anything.
  await send('vextal:open-native-task', { ...task, agentId: ID.slice(1) });
  // This folder is not listed, so another one is loaded and the root differs from the task's. The
  // source picks the wording for a task from the menu.
  await send('vextal:open-native-task', { ...task, cwd: '/work/gone', source: 'menu' });
  await expect.poll(statuses).toEqual([expect.stringMatching(/^This task’s project is unavailable here\./)]);
  // Still the single event from the first task: neither of the two later ones was handed on.
  expect(await selected()).toEqual([task]);

  // The right folder is chosen but its check fails, and no link review is due. The message of the
  // check must stay and not be replaced by the one about the link.
  host.readiness = () => ({ state: 'server-unavailable', message: 'Check your connection.' });
  await send('vextal:open-native-task', task);
  await expect.poll(statuses).toEqual(['Check your connection.']);
});

test('the task’s model stays the chosen one when the list changes under it', () => {
  const [large, small, fresh] = ['large', 'small', 'fresh'].map((model) => savedOn(provider, model));
  // The reference holds the endpoint id and model name, not a place in the list, so it still finds
  // its model after another is put in front.
  const chosen = referenceTo(small!);
  preferences.value = [fresh!, large!, small!];
  expect(findPreference(chosen)).toBe(small);
  preferences.value = [large!, fresh!];
  // A model that has gone gives undefined, not whichever one took its place.
  expect(findPreference(chosen)).toBeUndefined();
});

// The second case drops the default login, as it equals the project account, and the mode, as no
// account imposes it. The third has no project account, so the login is shown.
test.each([
  [undefined, ''],
  [
    { currentAccountName: 'Harbor', projectAccountName: 'Harbor', capturePolicy: 'private' },
    ' · Project account: Harbor',
  ],
  [
    { currentAccountName: 'Robin', capturePolicy: 'read_only', captureAccountNames: ['Robin', 'Harbor'] },
    ' · Default login: Robin · Read-only mode: Robin, Harbor',
  ],
] satisfies [AgentReadiness['context'], string][])('the context line for %j', (context, rest) => {
  expect(projectContext(workspaces[1], context)).toBe(`Project: Storefront${rest}`);
});
