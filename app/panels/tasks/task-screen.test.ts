/*
 * Drives the task workspace in a real page against a scripted host and checks what the user sees,
 * where the focus lands and which calls reach the host. Each test opens its own page through
 * openAgents, often with a world whose statuses, saved views and agents were prepared first.
 * Answers are held back with promises where the order of events matters, and pass lets time go by
 * for the polling. Expectations that depend on a later update are polled; those that nothing
 * happened come after a wait.
 */
import type { Locator } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { finishedSetup } from '../../manager/testing/records.ts';
import { expectFocusOn } from '../../windows/testing/open-page.ts';
import { provider, SHOP, TIDES } from '../testing/records.ts';
import { builder, idOf, reader, statusOf } from './testing/records.ts';
import { openAgents, workspaceHost } from './testing/workspace-host.ts';

/**
 * The tests for narrow layouts share this size; the one on runtime settings starts here and then
 * widens the window.
 */
const SMALLEST = { width: 760, height: 560 };
const RUN = idOf(10);
const approval = { id: 'a', turnId: 't', tool: 'run', summary: 'Run a command', detail: null, action: 'make' };

/** Runs in the page. */
function isInSight(element: Element): boolean {
  // Tests the centre only: a box at left 10, top 20, 100 wide and 40 high is probed at (60, 40).
  // The element counts as seen if it or a descendant is topmost there. Outside the viewport
  // elementFromPoint gives null, and contains(null) is false.
  const { left, top, width, height } = element.getBoundingClientRect();
  return element.contains(document.elementFromPoint(left + width / 2, top + height / 2));
}

describe('the composer', () => {
  test('keeps what is typed, without the colour codes and form feeds of a terminal, and whatever is suggested', async () => {
    const { page, openTasks, taskBox, button } = await openAgents();
    await openTasks(builder);
    await taskBox.pressSequentially('Why? ');
    // A terminal's coloured output: the escape sequences for colour and for erasing a line must
    // go, as must the form feed, while the newline and the tab stay.
    await page.keyboard.insertText('\n\t\u001b[01;31m\u001b[KError\u001b[m\u001b[K: no such table\f');
    // The suggestion is clicked although the box holds text, and must not replace it; force skips
    // Playwright's wait for the button to be actionable.
    await button('Find project guidance').click({ force: true });
    expect(await taskBox.inputValue()).toBe('Why? \n\tError: no such table');
    // One undo takes back the whole paste and leaves the typed words, so the cleaning must not
    // break the browser's undo history.
    await taskBox.press('Control+z');
    expect(await taskBox.inputValue()).toBe('Why? ');
  });

  test('tells when a pasted text is longer than a task can be', async () => {
    const { page, openTasks, taskBox, alerts } = await openAgents();
    await openTasks(builder);
    await taskBox.focus();
    // One character over the limit of 30,000, the smallest paste that has to be cut.
    await page.keyboard.insertText('x'.repeat(30_001));
    expect(await alerts()).toEqual(['A task holds 30,000 characters. The rest was left out.']);
    // One character less brings the text under the limit, and the notice has to go with it.
    await taskBox.press('Backspace');
    expect(await alerts()).toEqual([]);
  });

  test('Ctrl+Enter sends the task with its choices; Enter and an input method’s Enter do not', async () => {
    const { page, openTasks, taskBox, field, callsOf, button } = await openAgents();
    await openTasks(builder);
    await field('Model').selectOption('codex-max');
    await field('Effort').selectOption('high');
    await page.getByText('Project and feature').click();
    await field('Feature (optional)').selectOption({ label: 'Gift cards' });
    // Blank text is not a task, so this Ctrl+Enter sends nothing. It also counts as empty for the
    // suggestion, which then fills the box.
    await taskBox.fill('  ');
    await taskBox.press('Control+Enter');
    await button('Find project guidance').click();
    await expectFocusOn(taskBox);
    await taskBox.press('Enter');
    // Between these two events an input method is composing, and Ctrl+Enter belongs to it.
    await taskBox.dispatchEvent('compositionstart');
    await taskBox.press('Control+Enter');
    await taskBox.dispatchEvent('compositionend');
    expect(callsOf('nativeAgent.startLocalAgent')).toEqual([]);

    await taskBox.press('Control+Enter');
    await page.getByText('This agent is working. Wait for a task to finish.').waitFor();
    // The agent is at work now, so this second task must stay in the box. The list of calls below
    // would otherwise hold two entries.
    await taskBox.fill('Another');
    await taskBox.press('Control+Enter');
    await expectFocusOn(taskBox);
    const task = 'Find the guidance I should follow for this project.';
    // toMatchObject compares the length of arrays as well, so this proves a single start, sent
    // with the suggested text and the choices made before it.
    expect(callsOf('nativeAgent.startLocalAgent')).toMatchObject([
      [{ task, featureId: idOf(90), cliOverride: { model: 'codex-max', effort: 'high' } }],
    ]);
  });

  test('a continuation keeps the text and takes the conversation’s model; "New task" ends it', async () => {
    const world = workspaceHost();
    // Without its execution the record is that of a task on a saved model and not on a CLI, which
    // the reader needs here.
    const { execution: _, ...record } = statusOf(RUN).localTask!;
    const model = { endpointId: provider.id, model: 'small' };
    const localTask = { ...record, agentId: reader.id, model: { ...model, reasoningEffort: 'low' as const } };
    world.statuses.set(RUN, statusOf(RUN, { state: 'limited', localTask }));
    // The saved view opens on the partial answer with a draft already written, so the continuation
    // has text that it could lose.
    world.storeView(reader, { selectedRunId: RUN, draft: 'And the rest?' });
    const { openTasks, button, taskBox, field, storedView, send } = await openAgents(world);
    // Announces a newly saved model, which a new task takes up but a continuation must not. It is
    // called once in each situation.
    const saveAnother = () =>
      send('vextal:model-saved', { cwd: SHOP, model: { endpointId: provider.id, model: 'large' } });
    await openTasks(reader);
    await button('Continue partial answer').click();
    await expectFocusOn(taskBox);
    await saveAnother();
    await expect.poll(() => storedView(reader)).toMatchObject({ draft: 'And the rest?', continueFromRunId: RUN });
    // The model stays "small" although "large" has just been saved, and the field is locked so
    // that the user cannot change it either.
    expect([storedView(reader)?.model, await field('Model').isDisabled()]).toEqual([model, true]);
    expect(await field('Model').inputValue()).toBe(`${provider.id} small`);

    // Leaving the continuation clears the selected run but not the draft. The next saved model is
    // then offered as usual, which shows that the lock is gone.
    await button('New task').click();
    await button('Start task').waitFor();
    await expect
      .poll(() => storedView(reader))
      .toMatchObject({ draft: 'And the rest?', draftMode: 'new', selectedRunId: null });
    await saveAnother();
    await expect.poll(() => field('Model').inputValue()).toBe(`${provider.id} large`);
  });

  test('the runtime settings open only for a new task in a roomy window, and a poll leaves them alone', async () => {
    // The window starts small, so the settings are closed and their summary offers "Change".
    // Widening it opens them, and "Hide settings" appears.
    const { page, openTasks, pass } = await openAgents(workspaceHost(), { size: SMALLEST });
    await openTasks(builder);
    const summary = page.locator('.runtime-settings > summary');
    expect(await summary.textContent()).toBe('Codex CLI · Provider default model Change');
    await page.setViewportSize({ width: 1120, height: 780 });
    await summary.getByText('Hide settings').click();
    // Long enough for a poll to come by, which must not open again what the user has just closed.
    await pass(1_800);
    await summary.getByText('Change').waitFor();
  });
});

test('in a window magnified to 300 % an approval is found and seen whole, and a new task can be written', async () => {
  const task = { runId: RUN, state: 'running', label: 'Build', awaitingApproval: true } as const;
  const world = workspaceHost([{ ...builder, activeTasks: [task] }]);
  world.statuses.set(RUN, statusOf(RUN, { state: 'running', approval }));
  // A window of 1120 by 780 at 300 % has a third of each side left: about 373 by 260.
  const { page, answers, signal, button, taskBox } = await openAgents(world, { size: { width: 373, height: 260 } });
  // Polls until the centre of every place is uncovered at the same moment, so places that can only
  // be seen one after another by scrolling do not pass.
  const expectInSight = (...places: Locator[]) =>
    expect
      .poll(() => Promise.all(places.map((place) => place.evaluate(isInSight))), { timeout: 20_000 })
      .toEqual(places.map(() => true));
  const link = button('1 task needs approval. Open Build');
  await expectInSight(link);
  await link.press('Enter');
  // A notice takes none of the room.
  answers.getSetupProgress = () => ({ ...finishedSetup, step: 'agents' });
  // Coming back to the window makes it ask again, and the unfinished setup then brings up its
  // notice. Waiting for that notice ensures that the approval is checked with it on the page.
  await signal('focus');
  await button('Continue setup').waitFor();
  await button('Review action').press('Enter');
  const heading = page.getByText('Your approval is needed');
  await expectInSight(heading, page.getByText('make', { exact: true }), button('Decline'), button('Approve once'));
  await button('New task').press('Enter');
  await expectInSight(taskBox);
});

test('Escape closes the navigation first and the task list next, each giving the focus back', async () => {
  const { page, openTasks, button, heading } = await openAgents(workspaceHost(), { size: SMALLEST });
  await openTasks(builder);
  await expectFocusOn(heading);
  // At this size the navigation is folded away, so its entries are not in the page until it is
  // opened.
  expect(await button('Home').count()).toBe(0);
  await button('Tasks').click();
  await expectFocusOn(page.getByLabel('Search tasks'));
  // Opened on top of the task list, so two layers wait for Escape and the order of closing can be
  // told.
  await button('Open navigation').click();
  await expectFocusOn(button('Close menu'));

  // The first Escape closes the navigation alone. The list must still be visible, or one key press
  // would have closed both.
  await page.keyboard.press('Escape');
  await expectFocusOn(button('Open navigation'));
  expect(await page.getByLabel('Search tasks').isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await expectFocusOn(button('Tasks'));
  expect(await page.getByLabel('Search tasks').isVisible()).toBe(false);
});

test('the navigation closes when the keyboard leaves it, forwards or backwards, and with a click beside it', async () => {
  const { page, openTasks, button } = await openAgents(workspaceHost(), { size: SMALLEST });
  await openTasks(builder);
  // Functions and not promises, so that each way is carried out only after the loop has opened the
  // navigation anew. The click lands at (740, 20), near the right edge.
  const ways = [
    () => button('Account & help').press('Tab'),
    // The first of the two leaves the page.
    () => page.keyboard.press('Shift+Tab').then(() => page.keyboard.press('Shift+Tab')),
    () => page.mouse.click(SMALLEST.width - 20, 20),
  ];
  for (const leave of ways) {
    await button('Open navigation').click();
    await expectFocusOn(button('Close menu'));
    await leave();
    await expect.poll(() => button('Close menu').count()).toBe(0);
  }
});

describe('following the host', () => {
  test('a tick asks only for the agents; the rest follows once a minute, or when the user comes back', async () => {
    const { openTasks, calls, pass, signal, settled, show } = await openAgents();
    await openTasks(builder);
    await settled();
    // Gives the names of the agent calls made meanwhile, without repeats and in the order of their
    // first use. Splitting "nativeAgent.status" leaves "status" after the slice, while a member
    // without that prefix leaves nothing and drops out. The first settled call before it keeps the
    // opening's own requests out of the count.
    async function asked(during: () => Promise<unknown>) {
      const from = calls.length;
      await during();
      await settled();
      const members = calls.slice(from).map(({ member }) => member);
      return [...new Set(members.flatMap((member) => member.split('nativeAgent.').slice(1)))];
    }
    const whole = ['localAgents', 'localRuntimes', 'localFeatures'];
    // 57,000 stays short of the minute. The three steps of 2,000 that follow bring the total to
    // 63,000, so the whole reading falls within them.
    expect(await asked(() => pass(57_000))).toEqual(['localAgents']);
    expect(
      await asked(() =>
        pass(2_000)
          .then(() => pass(2_000))
          .then(() => pass(2_000)),
      ),
    ).toEqual(whole);
    expect(await asked(() => signal('focus'))).toEqual(whole);
    // Away from the agents neither the focus nor two minutes of ticks may ask for anything.
    await show('help');
    expect(await asked(() => signal('focus').then(() => pass(120_000)))).toEqual([]);
  });

  test('a task goes on when its folder is left; sign-out stops those of all folders, and one answered later', async () => {
    const { host, openTasks, taskBox, button, field, callsOf, push, title } = await openAgents();
    const start = async () => {
      await openTasks(builder);
      await taskBox.fill('Work');
      await button('Start task').click();
    };
    await start();
    await button('Stop').waitFor();
    await button('← Agents').click();
    await field('Project').selectOption(TIDES);
    // Keeps the host's own start and puts a delay before it, so that the second task is sent but
    // not answered until late resolves.
    const [begin, late] = [host.startLocalAgent!, Promise.withResolvers<void>()];
    host.startLocalAgent = (request) => late.promise.then(() => begin(request));
    await start();
    await expect.poll(() => callsOf('nativeAgent.startLocalAgent')).toHaveLength(2);
    // Checked before the sign-out, as leaving the first folder must not have stopped its task.
    expect(callsOf('nativeAgent.cancel')).toEqual([]);

    // The order matters: the session ends while the second start is still open, and only then does
    // the host answer. That run is therefore cancelled on its late answer, the first one at
    // sign-out.
    await push('onNativeSessionInvalidated');
    late.resolve();
    const started = callsOf('nativeAgent.startLocalAgent') as [{ clientRequestId: string }][];
    // The ids of the requests serve as run ids, so each start must have its cancel, in the same
    // order and without a further one.
    await expect.poll(() => callsOf('nativeAgent.cancel')).toEqual(started.map(([task]) => [task.clientRequestId]));
    expect([await title(), await taskBox.inputValue()]).toEqual(['Your agent', '']);
  });
});

describe('a task that is named from outside', () => {
  const target = { cwd: SHOP, agentId: builder.id, runId: RUN };

  test('is opened in its folder with the focus on its approval, though another agent was open last', async () => {
    const world = workspaceHost();
    world.statuses.set(RUN, statusOf(RUN, { state: 'running', approval }));
    // The saved view names the other agent and the host names the other folder. Both have to give
    // way to the target.
    world.storeView(undefined, { selectedAgentId: reader.id });
    world.host.selectedWorkspace = () => ({ root: TIDES });
    const { push, page, title } = await openAgents(world);
    await push('onNavigate', 'activeTask', target);
    await expectFocusOn(page.getByRole('region', { name: 'Action needs approval' }));
    expect(await title()).toBe('Builder');
  });

  test('opens nothing when it is another agent’s', async () => {
    const { send, page, title, pass } = await openAgents();
    // The run is the builder's but is asked for under the reader, so it must be refused and the
    // list of agents stay open.
    await send('vextal:select-native-task', { ...target, agentId: reader.id });
    const line = page.getByText('Couldn’t open the workflow task. Refresh its activity.');
    await line.waitFor();
    // After some time there is still one line, so polling neither repeats the message nor takes it
    // away.
    await pass(1_800);
    expect([await title(), await line.count()]).toEqual(['Agents', 1]);
  });

  test('yields to typing', async () => {
    const { host, send, openTasks, taskBox, callsOf, settled, title } = await openAgents();
    await openTasks(reader);
    const status = Promise.withResolvers<void>();
    // Holds the status back, which leaves room to type between the request to open the task and
    // its answer.
    host.status = () => status.promise.then(() => statusOf(RUN));
    await send('vextal:select-native-task', target);
    await expect.poll(() => callsOf('nativeAgent.status')).toHaveLength(1);
    // Typing shows that the user is busy with the reader, so the answer that comes next must not
    // lead to the builder.
    await taskBox.fill('Mine');
    status.resolve();
    await settled();
    expect(await title()).toBe('Reader');
  });

  test('the sidebar leads to the one that waits for an approval, as does a request with a malformed id', async () => {
    // Two tasks are active in different agents, and only "Build" waits for approval, so the link
    // has to pass over "Read".
    const world = workspaceHost([
      { ...reader, activeTasks: [{ runId: idOf(11), state: 'running', label: 'Read' }] },
      { ...builder, activeTasks: [{ runId: RUN, state: 'running', label: 'Build', awaitingApproval: true }] },
    ]);
    world.statuses.set(RUN, statusOf(RUN, { state: 'running', approval }));
    const { button, push, title } = await openAgents(world);
    await button('1 task needs approval. Open Build').click();
    await button('Review action').waitFor();
    // Leaves the approval and then the tasks altogether. Otherwise "Review action" would still be
    // on the page, and the second wait would pass without any navigation.
    await button('New task').click();
    await button('Models').click();
    // An id that fits no run still expresses a wish to see an active task, and the one that waits
    // for approval is opened.
    await push('onNavigate', 'activeTask', { ...target, runId: 'nonsense' });
    await button('Review action').waitFor();
    expect(await title()).toBe('Builder');
  });
});
