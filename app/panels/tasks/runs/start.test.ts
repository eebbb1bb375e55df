/*
 * Follows a task from the composer to its confirmed start, and checks that it is sent once, under
 * one id, and that its text is not lost on the way. Most tests hold back the host's answer and do
 * something in between, such as typing, changing folder or signing out, then let the answer come
 * and look at the page, the stored view and the recorded calls. The others let the start fail and
 * retry it.
 */
import type { LocalStartRequest } from '@tarrowind/core/agent/service/requests/table.ts';
import { expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { provider, SHOP, TIDES } from '../../testing/records.ts';
import { openTasks } from '../testing/open-tasks.ts';
import { builder, idOf, reader } from '../testing/records.ts';
import { workspaceHost } from '../testing/workspace-host.ts';

/** The host admits each start at once, and answers when the test says so. */
async function withSlowStart(world = workspaceHost()) {
  const shown = await openTasks(world);
  const admit = shown.host.startLocalAgent!;
  const answer = Promise.withResolvers<void>();
  let stored: ReturnType<typeof shown.storedView>;
  shown.host.startLocalAgent = async (request) => {
    // Taken at the moment the request reaches the host, to show what had been saved before the
    // task was sent.
    stored = shown.storedView(builder);
    // Admitted before the wait, so the host already knows the task while the window still has no
    // answer.
    const started = admit(request);
    await answer.promise;
    return started;
  };
  // A draft restored from the stored view is left as it is; only an empty box is filled.
  if (!(await shown.taskBox.inputValue())) await shown.taskBox.fill('Tidy up');
  await shown.pass(350);
  await shown.taskBox.press('Control+Enter');
  // The new entry in `statuses` shows that the host has admitted the start, and its key is the
  // run's id.
  await expect.poll(() => shown.statuses.size).toBe(1);
  return { ...shown, answer, runId: [...shown.statuses.keys()][0]!, storedBefore: () => stored };
}

test('a task is sent once, and leaves the composer only when its start is confirmed', async () => {
  const { answer, runId, storedBefore, taskBox, header, card, callsOf, storedView } = await withSlowStart();
  // Whenever the app ends from now on, the text is known to be that task's.
  expect(storedBefore()).toMatchObject({ draft: 'Tidy up', taskId: runId });
  // Sending again while the first start is pending must do nothing: the calls checked below hold a
  // single request.
  await taskBox.press('Control+Enter');
  expect(await header()).toBe('Starting · Codex CLI · Provider default');
  expect(await card.innerText()).toContain('Preparing project context…');
  // The text stays in the box until the start is confirmed, so a failure would not lose it.
  expect(await taskBox.inputValue()).toBe('Tidy up');

  answer.resolve();
  await expect.poll(header).toMatch(/^Working/);
  expect(await taskBox.inputValue()).toBe('');
  expect(callsOf('nativeAgent.startLocalAgent')).toEqual([
    [{ cwd: SHOP, agentId: builder.id, task: 'Tidy up', clientRequestId: runId, cliOverride: {} }],
  ]);
  await expect.poll(() => storedView(builder)).toMatchObject({ draft: '', selectedRunId: runId });
});

test('what a closed window had sent is sent under the same id, and leaves the composer even if that is out of sight', async () => {
  const world = workspaceHost();
  // Leaves a draft together with the id it was sent under. Reusing `idOf(77)` lets the host
  // recognise the task as the same one.
  world.storeView(builder, { draft: 'Tidy up', taskId: idOf(77) });
  const { answer, runId, openTasks: open, taskBox, settled, storedView } = await withSlowStart(world);
  expect(runId).toBe(idOf(77));
  // Another agent is in view when the answer comes, so the draft has to be cleared for `builder`
  // without its composer being shown.
  await open(reader);
  answer.resolve();
  await settled();
  await open(builder);
  expect(await taskBox.inputValue()).toBe('');
  await expect.poll(() => storedView(builder)).toMatchObject({ draft: '' });
});

test('only a model other than the agent’s own is named in the request', async () => {
  // Two concurrent runs are allowed, because the second task is started while the first is still
  // working.
  const world = workspaceHost([{ ...reader, maxConcurrentRuns: 2 }]);
  const { submit, page, button, header, callsOf } = await openTasks(world, {}, reader);
  // The spaces and the line break around the text are trimmed: the request below says `First`.
  await submit('  First\n');
  await expect.poll(header).toMatch(/^Working/);
  await button('New task').click();
  await page.getByRole('combobox', { name: 'Model', exact: true }).selectOption({ index: 1 });
  await submit('Second');
  const request = { cwd: SHOP, agentId: reader.id, clientRequestId: expect.any(String) };
  await expect
    .poll(() => callsOf('nativeAgent.startLocalAgent').flat())
    .toEqual([
      { ...request, task: 'First' },
      { ...request, task: 'Second', modelOverride: { endpointId: provider.id, model: 'small' } },
    ]);
});

test('a task that the roster lists before its start is answered has one card, and newer typing stays', async () => {
  const { answer, runId, agents, taskBox, header, card, rows, tick, settled, storedView } = await withSlowStart();
  // The box no longer holds what was sent, so confirming the start must not empty it.
  await taskBox.fill('And next');
  // The roster names the run before its start is answered. `restoreRun` finds the existing entry
  // by its id and marks it confirmed, instead of adding a second card.
  agents.set(builder.id, { ...builder, activeTasks: [{ runId, state: 'running' }] });
  await tick();
  await expect.poll(header).toMatch(/^Working/);
  answer.resolve();
  await settled();
  expect([await card.count(), await rows.count(), await taskBox.inputValue()]).toEqual([1, 1, 'And next']);
  // The newer text must not be stored under the id of the started task, or sending it would look
  // like a repeat of that one.
  expect(storedView(builder)).toMatchObject({ draft: 'And next', taskId: expect.not.stringContaining(runId) });
});

test('a start that is answered after sign-out is stopped at once', async () => {
  const { answer, runId, push, callsOf, settled } = await withSlowStart();
  await push('onNativeSessionInvalidated');
  await settled();
  // Nothing is cancelled while the start is unanswered; the cancel goes out once the host has
  // confirmed the run.
  expect(callsOf('nativeAgent.cancel')).toEqual([]);
  answer.resolve();
  await expect.poll(() => callsOf('nativeAgent.cancel')).toEqual([[runId]]);
});

test('a start that is answered in another folder shows nothing there, and is stopped at sign-out', async () => {
  const { answer, runId, button, field, page, push, callsOf, settled } = await withSlowStart();
  await button('← Agents').click();
  // The start belongs to `SHOP`, but its answer arrives while `TIDES` is open. It may add no card
  // and cause no status read there.
  await field('Project').selectOption(TIDES);
  await expect.poll(() => callsOf('nativeAgent.localAgents').at(-1)).toEqual([TIDES]);
  answer.resolve();
  await settled();
  expect([await page.locator('article').count(), callsOf('nativeAgent.status')]).toEqual([0, []]);
  // The window still remembers the run although it shows it nowhere, and so can cancel it at
  // sign-out.
  await push('onNativeSessionInvalidated');
  await expect.poll(() => callsOf('nativeAgent.cancel')).toEqual([[runId]]);
});

test('a start that failed keeps its text, is not read, and is retried with the same request', async () => {
  const { host, submit, header, alerts, button, rows, taskBox, conversation, tick, callsOf } = await openTasks();
  const admit = host.startLocalAgent!;
  host.startLocalAgent = () => Promise.reject(new Error('raw words of the host'));
  await submit('Tidy up');
  await expect.poll(header).toMatch(/^Start unconfirmed/);
  expect(await alerts()).toEqual([
    'Couldn’t confirm the start. Retry checks this same task, without creating a duplicate.',
  ]);
  await rows.click();
  // An unconfirmed run is skipped by `readRun`, so neither opening the task nor a tick asks for
  // its status.
  await tick();
  expect([callsOf('nativeAgent.status'), await taskBox.inputValue()]).toEqual([[], 'Tidy up']);

  host.startLocalAgent = admit;
  await button('Retry start').press('Enter');
  await expect.poll(header).toMatch(/^Working/);
  const [first, second] = callsOf('nativeAgent.startLocalAgent').flat() as LocalStartRequest[];
  // The retry must equal the first request, `clientRequestId` included, so that it cannot create a
  // duplicate.
  expect([second, await alerts()]).toEqual([first, []]);
  await expectFocusOn(conversation);
});

test('a refusal names the tasks in its way, unless it has been retried meanwhile', async () => {
  const { host, submit, header, alerts, button, settled } = await openTasks();
  const admit = host.startLocalAgent!;
  const holder = { cwd: SHOP, agentId: reader.id, agentName: 'Reader', runId: idOf(7), cli: false };
  const tasks = [{ ...holder, label: 'Audit', awaitingApproval: false }];
  // The code in brackets selects the sentence and makes the window ask which tasks hold the slots.
  host.startLocalAgent = () => Promise.reject(new Error('No. [NATIVE_TASK_SLOTS_BUSY]'));
  host.activeTasks = () => ({ tasks });
  await submit('Tidy up');
  await expect
    .poll(alerts)
    .toEqual([expect.stringMatching(/^Every task slot .* Slots are in use by: “Audit” \(Reader\)\.$/)]);
  expect(await header()).toMatch(/^Not started/);

  const late = Promise.withResolvers<{ tasks: typeof tasks }>();
  // This time the list of holders is held back, so the alert first appears without any names.
  host.activeTasks = () => late.promise;
  await button('Retry start').click();
  await expect.poll(alerts).toEqual([expect.stringMatching(/then retry\.$/)]);
  host.startLocalAgent = admit;
  await button('Retry start').click();
  await expect.poll(header).toMatch(/^Working/);
  // The names arrive after the retry has succeeded, and must not bring back an alert about the
  // refusal before it.
  late.resolve({ tasks });
  await settled();
  expect(await alerts()).toEqual([]);
});
