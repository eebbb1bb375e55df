/*
 * Drives the agents' task screens through a page and a replaceable host, and checks what becomes
 * of typed drafts. openBuilder opens the builder's screen and adds helpers that type, let time
 * pass, hold saves back or cut the store off. The tests then compare three things: the text in the
 * box, what was sent, and what the store holds. Time moves only by pass, so the order of typing,
 * passing and releasing is part of each case. The groups cover saving, reading, outages and
 * closing the window.
 */
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import { describe, expect, test } from 'vitest';
import { expectFocusOn } from '../../../windows/testing/open-page.ts';
import { provider, SHOP, TIDES } from '../../testing/records.ts';
import { builder, idOf, reader } from '../testing/records.ts';
import { openAgents, workspaceHost } from '../testing/workspace-host.ts';

/**
 * Open at the end, so it matches whatever the line names after these words.
 */
const SAVED = /^Draft saved on this/;
const CONFLICT = 'Another window changed this draft · your text is kept here, not overwritten';

/**
 * A world that a test has filled beforehand can be handed in; its stored views must be there
 * before the screen opens, as opening reads them.
 */
async function openBuilder(world = workspaceHost()) {
  const shown = await openAgents(world);
  await shown.openTasks(builder);
  return {
    ...shown,
    /** Types, and lets the pause pass after which it is saved. */
    async write(text: string) {
      // The save falls due at exactly 350 ms, as the first saving test shows with 349 and 1. A
      // shorter pass would leave the text unsent.
      await shown.taskBox.fill(text);
      await shown.pass(350);
    },
    async tick() {
      await shown.pass(1_800);
      await shown.settled();
    },
    /** Keeps every save from now on waiting until the function given is called. */
    holdSaves() {
      // The real save is taken before it is replaced, so a held call still reaches the store. All
      // held calls wait on one promise, and a single release lets them go together.
      const [save, held] = [shown.host.saveLocalView!, Promise.withResolvers<void>()];
      shown.host.saveLocalView = (change) => held.promise.then(() => save(change));
      return held.resolve;
    },
    /** Neither reads nor saves drafts until the function given is called. */
    startOutage() {
      // Both functions are remembered at the moment the outage starts, so ending it brings back
      // whatever stood there, including a test's own replacement.
      const { saveLocalView, getLocalView } = shown.host;
      Object.assign(shown.host, { saveLocalView: unavailable, getLocalView: unavailable });
      return () => Object.assign(shown.host, { saveLocalView, getLocalView });
    },
  };
}

/**
 * Returning never lets it stand in for a read and a save alike. It throws at once instead of
 * giving a rejected promise.
 */
function unavailable(): never {
  throw new Error('The disk is full.');
}

describe('saving', () => {
  // Three texts, each followed by 349 ms, make more than a second without a save, because each
  // change starts the pause anew. One more millisecond sends the last text only. Afterwards 'Tidy
  // up now' is replaced by the stored 'Tidy up' before its pause is over, so nothing is left to
  // send.
  test('typing is saved once after a pause, and what the store has already is not sent', async () => {
    const { page, taskBox, pass, draftsSent, write } = await openBuilder();
    for (const text of ['Ti', 'Tidy', 'Tidy up']) {
      await taskBox.fill(text);
      // Coming back to the window retries a failed save, but must not cut short a pause that is
      // still running.
      await page.evaluate(() => dispatchEvent(new Event('focus')));
      await pass(349);
    }
    expect(draftsSent()).toEqual([]);
    await pass(1);
    await page.getByText(SAVED).waitFor();
    await taskBox.fill('Tidy up now');
    await write('Tidy up');
    expect(draftsSent()).toEqual(['Tidy up']);
  });

  test('a save that failed is tried again when the user comes back', async () => {
    const { host, page, write, storedView } = await openBuilder();
    const save = host.saveLocalView!;
    host.saveLocalView = unavailable;
    await write('Precious');
    await page.getByText('Draft kept in this window · not saved').waitFor();
    host.saveLocalView = save;
    // Nothing is typed between the failure and this event, so the focus alone has to bring about
    // the second attempt.
    await page.evaluate(() => dispatchEvent(new Event('focus')));
    await page.getByText(SAVED).waitFor();
    expect(storedView(builder)?.draft).toBe('Precious');
  });

  // The first save is held and the later ones queue behind it. Each must build on the revision its
  // forerunner got; otherwise the window would take its own save for another window's change and
  // never show the saved line.
  test('saves that wait behind each other chain their revisions', async () => {
    const { page, write, holdSaves, storedView } = await openBuilder();
    const release = holdSaves();
    for (const text of ['One', 'Two', '']) await write(text);
    await write('Three');
    release();
    await page.getByText(SAVED).waitFor();
    expect(storedView(builder)?.draft).toBe('Three');
  });

  test('each agent and each folder keeps its own draft, even one that was left in mid-typing', async () => {
    const { taskBox, field, openTasks, storedView, button } = await openBuilder();
    // No time passes before the agent is changed, so it is the leaving that has to save this text.
    await taskBox.fill('For the builder');
    await openTasks(reader);
    expect(await taskBox.inputValue()).toBe('');
    await field('Model').selectOption({ label: 'Team API · small' });
    await taskBox.fill('For the reader');
    await button('← Agents').click();
    await field('Project').selectOption(TIDES);
    await openTasks(reader);
    expect(await taskBox.inputValue()).toBe('');
    expect(storedView(builder)?.draft).toBe('For the builder');
    // Opening an agent and looking at its empty draft stores nothing.
    expect(storedView(reader, TIDES)).toBeUndefined();

    await button('← Agents').click();
    await field('Project').selectOption(SHOP);
    await openTasks(reader);
    expect(await taskBox.inputValue()).toBe('For the reader');
    expect(await field('Model').inputValue()).toBe(`${provider.id} small`);
  });

  // While the save of 'New' is held, the store still answers 'Old'. The reopened agent has to
  // prefer the text that is on its way.
  test('an agent that is reopened while its save is under way shows the newer text', async () => {
    const { taskBox, write, holdSaves, openTasks, storedView, page } = await openBuilder();
    await write('Old');
    const release = holdSaves();
    await taskBox.fill('New');
    await openTasks(reader);
    await openTasks(builder);
    expect(await taskBox.inputValue()).toBe('New');
    release();
    await write('Newest');
    await page.getByText(SAVED).waitFor();
    expect(storedView(builder)?.draft).toBe('Newest');
  });

  // 'One' was already handed to the host when the session ended, and 'Two' still waited behind it.
  // Only the first counts as sent, and the box is emptied.
  test('after sign-out the queued saves send nothing, and nothing holds the window', async () => {
    const { write, holdSaves, push, settled, draftsSent, askToFlush, taskBox } = await openBuilder();
    const release = holdSaves();
    await write('One');
    await write('Two');
    await push('onNativeSessionInvalidated');
    release();
    await settled();
    // askToFlush resolves to a function that tells the answer so far, which is why it is awaited
    // once and its result polled.
    await expect.poll(await askToFlush()).toEqual({ saved: true });
    expect([draftsSent(), await taskBox.inputValue()]).toEqual([['One'], '']);
  });

  test('a model that is no longer saved is asked for anew, and does not keep the draft from being saved', async () => {
    const world = workspaceHost();
    world.storeView(reader, {
      draft: 'Old',
      model: { endpointId: provider.id, model: 'gone' },
      runtime: provider.id,
    });
    const { openTasks, taskBox, pass, storedView, page } = await openAgents(world);
    await openTasks(reader);
    await page.getByText('Choose a model for this task.', { exact: true }).waitFor();
    await taskBox.fill('New');
    await pass(350);
    // The missing model and its runtime are not written back with the new text. The task id can
    // only be matched by type, since typing gives the unsent task a random one.
    expect(storedView(reader)).toEqual({
      selectedAgentId: reader.id,
      selectedRunId: null,
      draft: 'New',
      draftMode: 'new',
      taskId: expect.any(String),
    });
  });
});

// A pick is stored with the runtime it was made for. Both CLI agents have the same pick for
// 'codex' in store, but only the builder still runs on that; the mover runs on 'cursor' and falls
// back to the provider's default.
test('a picked model lasts as long as the agent runs on what it was picked for, and its own model is no pick', async () => {
  const small = { endpointId: provider.id, model: 'small' };
  const mover: ListedAgent = { ...builder, id: idOf(3), name: 'Mover', execution: { kind: 'cli', provider: 'cursor' } };
  const world = workspaceHost([builder, mover, reader]);
  for (const agent of [builder, mover]) world.storeView(agent, { cli: { model: 'codex-max' }, runtime: 'codex' });
  // As earlier versions stored the agent's own model.
  world.storeView(reader, { model: small });
  const { openTasks, page, field, write, storedView, agents, tick } = await openBuilder(world);
  const shown = page.locator('.runtime-settings > summary > .truncate');
  const models: (string | null)[] = [];
  for (const agent of [builder, mover, reader]) {
    await openTasks(agent);
    models.push(await shown.textContent());
  }
  expect(models).toEqual([
    'Codex CLI · Max of codex',
    'Cursor CLI · Provider default model',
    'Reader · Team API · large',
  ]);

  // 'large' is the reader's own model, so going from 'small' back to it withdraws the pick instead
  // of storing a new one.
  for (const model of ['small', 'large']) await field('Model').selectOption({ label: `Team API · ${model}` });
  await write('A draft');
  expect(storedView(reader)).not.toHaveProperty('model');
  // With no pick in the way, a changed default has to show through once the list of agents has
  // been read again.
  agents.set(reader.id, { ...reader, defaultModel: small });
  await tick();
  await expect.poll(() => shown.textContent()).toBe('Reader · Team API · small');
});

describe('reading', () => {
  test('the folder’s last agent comes back with its task and choices, without leaving the screen', async () => {
    const world = workspaceHost();
    const [runId, featureId, cli] = [idOf(10), idOf(91), { model: 'codex-max', effort: 'high' }];
    // A view stored without an agent tells which agent the folder had open last.
    world.storeView(undefined, { selectedAgentId: builder.id });
    world.storeView(builder, {
      draft: 'Go on',
      selectedRunId: runId,
      draftMode: 'continue',
      continueFromRunId: runId,
      featureId,
      cli,
      runtime: 'codex',
    });
    const { callsOf, title, openTasks, taskBox, page, field, askToFlush, button } = await openAgents(world);
    // The task is read while the agents' screen is still shown, and only once. The CLI's models
    // are not listed yet, because that waits until the task screen is in sight.
    await expect.poll(() => callsOf('nativeAgent.status')).toEqual([[runId, SHOP]]);
    expect([await title(), callsOf('nativeAgent.localModels')]).toEqual(['Agents', []]);

    await openTasks(builder);
    await page.getByText('Codex CLI · Max of codex · high').waitFor();
    await button('Send continuation').waitFor();
    expect(await taskBox.inputValue()).toBe('Go on');
    expect(await field('Feature (optional)').locator(':checked').textContent()).toMatch(/^Saved feature/);
    await expect.poll(await askToFlush()).toEqual({ saved: true });
    // Putting stored choices back is not a change, so even a flush finds nothing to send.
    expect(callsOf('nativeAgent.saveLocalView')).toEqual([]);
  });

  // The code in the refusal makes the difference: a task reported as unavailable is dropped from
  // the view, while one that merely failed to be read stays selected and is stored again.
  test.each([
    ['is gone', 'No such task. [NATIVE_RUN_UNAVAILABLE]', null],
    ['cannot be read', 'The disk is broken.', idOf(10)],
  ])('a selected task that %s does not keep its agent from work', async (_, refusal, kept) => {
    const world = workspaceHost();
    const status = world.host.status!;
    // Only this one task is refused. Others go through to the real status, which the task started
    // at the end needs.
    world.host.status = (runId, cwd) => (runId === idOf(10) ? Promise.reject(new Error(refusal)) : status(runId, cwd));
    world.storeView(builder, { selectedRunId: idOf(10), draft: 'Go on' });
    const { page, button, taskBox, write, storedView } = await openBuilder(world);
    await expect.poll(() => button('Start task').isEnabled()).toBe(true);
    expect(await taskBox.inputValue()).toBe('Go on');
    await write('Go on, then');
    await page.getByText(SAVED).waitFor();
    expect(storedView(builder)).toMatchObject({ selectedRunId: kept, draft: 'Go on, then' });
    await button('Start task').click();
    await page.getByRole('article', { name: 'Tidy the checkout' }).waitFor();
  });

  test('a newer stored draft is neither overwritten nor shown until the user loads it', async () => {
    const { page, button, taskBox, write, storeView, storedView, draftsSent } = await openBuilder();
    // Written straight into the store, as another window would do it; the open page does not learn
    // of it until its own save is refused.
    storeView(builder, { draft: 'Theirs' });
    await write('Mine');
    await page.getByText(CONFLICT).waitFor();
    await write('Mine, longer');
    await button('Load saved draft').click();
    await button('Cancel').click();
    // One save ran into the conflict, and after that the longer text is held back. Cancelling the
    // dialog changes neither the box nor what was sent.
    expect([draftsSent(), await taskBox.inputValue()]).toEqual([['Mine'], 'Mine, longer']);

    await button('Load saved draft').click();
    // The dialog's button has the same name as the one that opened it, so the search has to be
    // limited to the dialog.
    await page.getByRole('alertdialog').getByRole('button', { name: 'Load saved draft' }).click();
    await page.getByText('Saved draft loaded').waitFor();
    await expectFocusOn(taskBox);
    expect([await taskBox.inputValue(), await button('Load saved draft').count()]).toEqual(['Theirs', 0]);
    // Loading takes over the stored revision too, so the next save is accepted again.
    await write('Ours');
    expect(storedView(builder)?.draft).toBe('Ours');
  });

  // After the read succeeds, text typed over an empty store is saved, text typed over a stored
  // draft becomes a conflict, and an empty box gives way to what was stored. The third row shows
  // that a picked model alone does not count as typed text.
  test.each([
    { stored: '', typed: 'Typed', shown: 'Typed', kept: 'Typed', line: SAVED },
    { stored: 'Stored', typed: 'Typed', shown: 'Typed', kept: 'Stored', line: CONFLICT },
    { stored: 'Stored', typed: '', shown: 'Stored', kept: 'Stored', line: SAVED },
  ])('a failed first read is tried again, and loses neither "$stored" nor "$typed"', async (row) => {
    const world = workspaceHost();
    world.storeView(builder, { draft: row.stored });
    const read = world.host.getLocalView!;
    // Reads that name no agent still succeed, so the folder opens as usual and only the agents'
    // own drafts are out of reach.
    world.host.getLocalView = (asked) => (asked.agentId ? unavailable() : read(asked));
    const { page, write, field, pass, taskBox, openTasks, draftsSent, askToFlush } = await openBuilder(world);
    await page.getByText('Saved draft unavailable · your current draft is unchanged').waitFor();
    await field('Model').selectOption('codex-max');
    await write(row.typed);
    await openTasks(reader);
    await openTasks(builder);
    // Even with nothing typed the picked model is unsaved, so all three rows hold the window.
    // Nothing may be sent before the stored draft is known, as it could be overwritten unseen.
    await expect.poll(await askToFlush()).toEqual({ saved: false });
    expect(draftsSent()).toEqual([]);

    world.host.getLocalView = read;
    await pass(1_800);
    await page.getByText(row.line).waitFor();
    expect([await taskBox.inputValue(), world.storedView(builder)?.draft]).toEqual([row.shown, row.kept]);
  });
});

describe('an outage', () => {
  test('what it kept from being saved is there whenever its agent is opened, and is sent once it ends', async () => {
    const { startOutage, write, openTasks, taskBox, page, field, button, pass, draftsSent, storedView } =
      await openBuilder();
    await write('Before');
    const endOutage = startOutage();
    await field('Model').selectOption('codex-max');
    await write('Before, and half an hour of writing');
    await openTasks(reader);
    await openTasks(builder);
    await page.getByText('Draft kept in this window · not saved').waitFor();
    expect(await taskBox.inputValue()).toBe('Before, and half an hour of writing');
    expect(await field('Model').inputValue()).toBe('codex-max');

    await button('← Agents').click();
    // Another folder is open when the outage ends. The waiting draft has to reach the folder it
    // was typed in, and must not turn up in this one.
    await field('Project').selectOption(TIDES);
    await openTasks(builder);
    expect(await taskBox.inputValue()).toBe('');
    endOutage();
    // What was sent up to here is cut off, so that the two minutes that follow show only the
    // retry. A single entry means that the retries stop once one has succeeded.
    const sentBefore = draftsSent().length;
    await pass(60_000);
    await pass(60_000);
    expect(draftsSent().slice(sentBefore)).toEqual(['Before, and half an hour of writing']);
    expect(storedView(builder)).toMatchObject({ cli: { model: 'codex-max' } });
    expect(storedView(builder, TIDES)).toBeUndefined();
  });

  // Without isRead the builder is opened again after the outage has begun, so that reading fails.
  // Either way the first flush fails and the second, with the store back, saves the text unless a
  // newer draft has appeared there meanwhile.
  test.each([
    { of: 'an agent whose draft was read', isRead: true, newer: '', saved: true },
    { of: 'an agent whose draft was not read', isRead: false, newer: '', saved: true },
    { of: 'an agent with a newer draft', isRead: true, newer: 'Theirs', saved: false },
    { of: 'an agent with an unread draft', isRead: false, newer: 'Theirs', saved: false },
  ])('closing after it saves the text of $of, but over no other', async ({ isRead, newer, saved }) => {
    const { startOutage, write, openTasks, storeView, storedView, askToFlush, page, taskBox } = await openBuilder();
    if (!isRead) await openTasks(reader);
    const endOutage = startOutage();
    if (!isRead) await openTasks(builder);
    await write('Mine');
    await openTasks(reader);
    await expect.poll(await askToFlush()).toEqual({ saved: false });
    endOutage();
    if (newer) storeView(builder, { draft: newer });
    await expect.poll(await askToFlush()).toEqual({ saved });
    expect(storedView(builder)?.draft).toBe(newer || 'Mine');
    // The refused text is not lost: it comes back with the conflict line, while the store keeps
    // the newer draft.
    await openTasks(builder);
    expect(await taskBox.inputValue()).toBe('Mine');
    expect(await page.getByText(CONFLICT).count()).toBe(newer ? 1 : 0);
  });

  test.each([
    { how: 'fails', newer: '' },
    { how: 'hangs', newer: '' },
    { how: 'hangs', newer: 'Theirs' },
  ])('a draft that was read before is there though reading it $how, and is saved, but not over $newer', async (row) => {
    const { host, write, openTasks, storeView, storedView, button, pass, taskBox, page } = await openBuilder();
    await write('Mine');
    await openTasks(reader);
    // A read for an agent hangs or fails, depending on the row; a read without an agent fails in
    // both. Saving still works throughout.
    host.getLocalView = ({ agentId }) => (agentId && row.how === 'hangs' ? new Promise(() => {}) : unavailable());
    if (row.newer) storeView(builder, { draft: row.newer });
    await button('← Agents').click();
    await button(`Open ${builder.name} tasks`).click();
    // Long enough for the window to stop waiting for the store and show the draft it remembers.
    await pass(2_000);
    expect(await taskBox.inputValue()).toBe('Mine');
    await write('Mine, longer');
    await page.getByText(row.newer ? CONFLICT : SAVED).waitFor();
    expect(storedView(builder)?.draft).toBe(row.newer || 'Mine, longer');
  });

  // The remembered text is shown first and the store answers later. If the box was left alone, the
  // late answer replaces it; if the user has typed on, the typed text stays and its next save
  // meets the conflict.
  test.each([
    { typed: '', shown: 'Theirs', line: SAVED },
    { typed: 'Mine, longer', shown: 'Mine, longer', line: CONFLICT },
  ])('what another window has changed comes late from a slow store, but not over "$typed"', async (row) => {
    const { host, write, openTasks, storeView, button, pass, taskBox, settled, page } = await openBuilder();
    await write('Mine');
    await openTasks(reader);
    storeView(builder, { draft: 'Theirs' });
    const [read, answered] = [host.getLocalView!, Promise.withResolvers<void>()];
    host.getLocalView = (asked) => answered.promise.then(() => read(asked));
    await button('← Agents').click();
    await button(`Open ${builder.name} tasks`).click();
    await pass(2_000);
    expect(await taskBox.inputValue()).toBe('Mine');
    if (row.typed) await taskBox.fill(row.typed);
    answered.resolve();
    await settled();
    await expect.poll(() => taskBox.inputValue()).toBe(row.shown);
    // One more letter forces a save, which shows whether the window now builds on the newer
    // revision or on its old one.
    await write(`${row.shown}!`);
    await page.getByText(row.line).waitFor();
  });

  test('a draft that was never read is waited for, however slow the store is', async () => {
    const { host, storeView, button, pass, taskBox } = await openBuilder();
    storeView(reader, { draft: 'Theirs' });
    const [read, answered] = [host.getLocalView!, Promise.withResolvers<void>()];
    host.getLocalView = (asked) => answered.promise.then(() => read(asked));
    await button('← Agents').click();
    await button(`Open ${reader.name} tasks`).click();
    // Five times as long as a remembered draft takes to appear. With nothing to remember the box
    // stays disabled, so nobody can type over a draft that is still to come.
    await pass(10_000);
    expect(await taskBox.isEnabled()).toBe(false);
    answered.resolve();
    await expect.poll(() => taskBox.inputValue()).toBe('Theirs');
  });

  test('a text that has become a task since is no draft when its agent is opened again', async () => {
    const { host, startOutage, write, openTasks, taskBox, button, settled } = await openBuilder();
    const [start, answered] = [host.startLocalAgent!, Promise.withResolvers<void>()];
    host.startLocalAgent = (request) => answered.promise.then(() => start(request));
    // The outage covers drafts only, so the start goes through while its text remains unsaved.
    // Without care that leftover would return as a draft.
    startOutage();
    await write('Tidy up');
    await button('Start task').click();
    await openTasks(reader);
    answered.resolve();
    await settled();
    await openTasks(builder);
    await expect.poll(() => taskBox.inputValue()).toBe('');
  });

  // Here the text was saved before the start, and the start is confirmed only after the agent has
  // been left. With reads hanging, the window must show the new task from its own memory, with an
  // empty box.
  test('a task whose agent was left at once is shown when that is opened again while the store is slow', async () => {
    const { host, page, write, openTasks, taskBox, button, pass, settled } = await openBuilder();
    const [start, answered] = [host.startLocalAgent!, Promise.withResolvers<void>()];
    host.startLocalAgent = (request) => answered.promise.then(() => start(request));
    await write('Tidy up');
    await button('Start task').click();
    await settled();
    await openTasks(reader);
    answered.resolve();
    await settled();
    host.getLocalView = () => new Promise(() => {});
    await button('← Agents').click();
    await button(`Open ${builder.name} tasks`).click();
    await pass(2_000);
    await page.getByRole('article').waitFor();
    expect(await taskBox.inputValue()).toBe('');
  });

  // The builder's draft was read before the outage and the reader's could not be. Both kinds of
  // leftovers have to be dropped at sign-out, so the flush has nothing to wait for even though the
  // store works again.
  test('nothing that it kept from being saved is sent after a sign-out', async () => {
    const { startOutage, write, openTasks, push, askToFlush, draftsSent } = await openBuilder();
    const endOutage = startOutage();
    await write('Read');
    await openTasks(reader);
    await write('Unread');
    const sentBefore = draftsSent();
    await push('onNativeSessionInvalidated');
    endOutage();
    await expect.poll(await askToFlush()).toEqual({ saved: true });
    expect(draftsSent()).toEqual(sentBefore);
  });
});

describe('closing', () => {
  test('what was typed a moment ago is saved first', async () => {
    const { taskBox, askToFlush, storedView } = await openBuilder();
    // No pause passes, so the flush itself has to save what the timer has not yet sent.
    await taskBox.fill('Last words');
    await expect.poll(await askToFlush()).toEqual({ saved: true });
    expect(storedView(builder)?.draft).toBe('Last words');
  });

  test('a save that failed holds the window, and is tried again at the next closing', async () => {
    const { host, write, page, askToFlush } = await openBuilder();
    const save = host.saveLocalView!;
    host.saveLocalView = unavailable;
    await write('Precious');
    await page.getByText('Draft kept in this window · not saved').waitFor();
    await expect.poll(await askToFlush()).toEqual({ saved: false });
    host.saveLocalView = save;
    // The earlier refusal is not final: each closing makes a fresh attempt, and this one finds the
    // store working.
    await expect.poll(await askToFlush()).toEqual({ saved: true });
  });

  // The save is never released, so the flush ends by its own limit of 4,500 ms. At 4,499 there is
  // no answer and the page is still inert; one millisecond later it answers false.
  test('a save that hangs is given up in time, and the keyboard is back in the text', async () => {
    const { page, taskBox, holdSaves, askToFlush, pass } = await openBuilder();
    holdSaves();
    await taskBox.fill('Slow');
    const answer = await askToFlush();
    await pass(4_499);
    expect([answer(), await page.evaluate(() => document.body.inert)]).toEqual([undefined, true]);
    await pass(1);
    await expect.poll(answer).toEqual({ saved: false });
    // An inert page cannot keep the focus, so the flush has to give it back for typing to go on.
    await expectFocusOn(taskBox);
  });
});
