import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expectGone } from '@tarrowind/core/agent/cli/sessions/testing/drive-session.ts';
import type { LocalAgentList } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { TARROWIND_SOCKET_ENV } from '@tarrowind/shared/control-socket/protocol.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import type { StandInAgent } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { type Models, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { addCliAgent, sendTask, taskBox, taskIs } from '../../app/testing/agent-steps.ts';
import { closeWindow, goTo, press } from '../../app/testing/user-steps.ts';
import { launchWithAgents } from './testing/agent-day.ts';
import { strayFailures } from './testing/journey.ts';

/**
 * Serves as the options of a poll, and its number also bounds each request over the socket.
 */
const SLOW = { timeout: 30_000 };

/**
 * The `!` takes a missing reply for a Reply. A caller that may meet one has to put undefined into
 * the type argument, as the sign-out test does.
 */
async function overSocket<Reply>(method: string, body: object): Promise<Reply> {
  const env = { [TARROWIND_SOCKET_ENV]: join(homedir(), '.config', 'vextal', 'run', 'tarrowind.sock') };
  return (await tarrowindRequest<Reply>(method, body, { env, timeoutMs: SLOW.timeout }))!;
}

/** Its processes that have been given a task of this text. */
function workersOf(agent: StandInAgent, task: string): number[] {
  // The text is looked for in JSON, so it must hold nothing that JSON escapes, such as a quote or
  // a line break. A process that logs the task on several lines is listed several times.
  return agent.log().flatMap((line) => (JSON.stringify(line.detail).includes(task) ? [line.pid] : []));
}

test('a draft outlasts its window, and a newer one from elsewhere is never overwritten', async () => {
  const { app, manager: first, cwd } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Codex');
  await taskBox(first).fill('Half a thought');
  // The window closes right after the typing, with no wait for a sign that the draft was saved.
  await closeWindow(first);

  await app.desktop.clickTray('Open Agents / running tasks…');
  const manager = await app.desktop.page('manager.html');
  await press(manager, 'Open Ann tasks');
  await expect.poll(() => taskBox(manager).inputValue(), SLOW).toBe('Half a thought');

  const { agents } = await overSocket<LocalAgentList>('agent.local.list', { cwd });
  const view = { cwd, agentId: agents[0]!.id };
  const stored = () => overSocket<SavedView>('agent.local.view.get', view);
  // Revision and scope key are read first because the write below has to name the state it builds
  // on. The open manager still works from the older revision, so its next save runs into the newer
  // draft.
  const { state, revision: expectedRevision, scopeKey: expectedScopeKey } = await stored();
  const newer = { ...state, draft: 'From elsewhere' };
  await overSocket('agent.local.view.set', { ...view, state: newer, expectedRevision, expectedScopeKey });
  await taskBox(manager).fill('Half a thought, and more');
  await manager.getByText('Another window changed this draft').waitFor();
  // Neither side loses its words: the box keeps what was typed, and the store keeps what the other
  // writer put there.
  expect([await taskBox(manager).inputValue(), (await stored()).state]).toEqual(['Half a thought, and more', newer]);

  await press(manager, 'Load saved draft');
  // A second button of the same name sits in the dialog, and only that one replaces the typed
  // text.
  await manager.getByRole('alertdialog').getByRole('button', { name: 'Load saved draft' }).click();
  await expect.poll(() => taskBox(manager).inputValue(), SLOW).toBe('From elsewhere');
  await taskBox(manager).fill('Agreed');
  // Having loaded the newer draft, the window can save again.
  await expect.poll(async () => (await stored()).state?.draft, SLOW).toBe('Agreed');
  expect(strayFailures(app)).toEqual([]);
});

test('what was sent and chosen stays so in later windows, and a hundred newer tasks keep no agent from work', async () => {
  const { app, agents, manager: first, cwd } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Claude Code');
  await taskBox(first).fill('run: echo a > asked.txt');
  // The check of the CLI now takes three seconds longer, which leaves time to close the window
  // while the task is still starting.
  agents.claude.fault('auth status', { delayBeforeMs: 3_000 });
  await press(first, 'Start task');
  await first.getByText('Starting your task…').waitFor();
  await closeWindow(first);
  const listed = () => overSocket<LocalAgentList>('agent.local.list', { cwd });
  // No manager is open at this point, so the socket has to tell that the start went on and reached
  // its approval.
  await expect.poll(listed, SLOW).toMatchObject({ agents: [{ activeTasks: [{ awaitingApproval: true }] }] });

  await app.desktop.clickTray();
  const leftForSetup = await app.desktop.page('manager.html');
  await leftForSetup.getByRole('button', { name: /^1 task needs approval/ }).click();
  await taskIs(leftForSetup, 'Waiting for approval');
  expect(await taskBox(leftForSetup).inputValue()).toBe('');
  await press(leftForSetup, 'Open navigation');
  await goTo(leftForSetup, 'Help & guides');
  // Waiting for the close begins together with the press. If it began afterwards, the window could
  // already be gone and the event missed.
  await Promise.all([leftForSetup.waitForEvent('close'), press(leftForSetup, 'Run setup again')]);

  await app.desktop.clickTray('1 task needs approval…');
  const second = await app.desktop.page('manager.html');
  await taskIs(second, 'Waiting for approval');
  await press(second, 'Approve once');
  await taskIs(second, 'Completed');

  // Each server keeps its own list of requests, so it can be told later which address was asked
  // for which model.
  const [oldServer, newServer] = [await startModels(), await startModels()];
  async function approveAddress({ url }: Models) {
    await second.getByLabel('Server address').fill(`${url}/v1`);
    await second.getByLabel(/^Allow HTTP on/).check();
    await press(second, 'Review connection');
    // The page can only ask for the review; the consent is given in a dialog of the desktop,
    // outside the page.
    await app.desktop.answer('Connect model');
    await second.getByText('Connection approved on this computer.').waitFor();
  }
  async function saveModel(name: string) {
    // Without `exact`, the name would match as a part and in either case, so that "Default model"
    // would fit too.
    const field = second.getByRole('combobox', { name: 'Model', exact: true });
    await field.fill(name);
    await press(second, 'Save model');
    await field.waitFor({ state: 'hidden' });
  }
  await press(second, '← Agents');
  await press(second, 'Add agent');
  await second.getByLabel('Agent name').fill('Ben');
  await second.getByLabel('Run this agent with').selectOption('local');
  await press(second, 'Set up local model');
  await approveAddress(oldServer);
  await saveModel('wants-all-reasoning-back');
  await press(second, 'Back to Vextal Agent');
  await press(second, 'Save agent');
  await press(second, 'Open Ben tasks');
  await sendTask(second, 'Greet me.');
  await taskIs(second, 'Completed');
  await press(second, 'Continue conversation');
  await sendTask(second, 'Greet Ann too.');
  await expect.poll(() => second.getByRole('article').count()).toBe(2);
  await taskIs(second, 'Completed');

  await press(second, 'Models');
  await press(second, 'Edit LM Studio · wants-all-reasoning-back');
  await second.getByText('Connection details').click();
  await second.getByLabel('Server address').fill(`${newServer.url}/v1`);
  await press(second, 'Save model');
  // The approval belongs to the address: with a new one, saving is refused until that has been
  // approved in turn.
  await second.getByText('Review and approve this connection first.').waitFor();
  await approveAddress(newServer);
  await saveModel('repeats-the-task');
  await press(second, 'Edit LM Studio · repeats-the-task');
  // Saving another name here does not take the earlier one away: repeats-the-task can still be
  // chosen below.
  await saveModel('says-hello');
  await press(second, 'Back to Vextal Agent');
  await press(second, 'Agent settings');
  await second.getByLabel('Default model').selectOption({ label: 'Local model · LM Studio · repeats-the-task' });
  await second.getByLabel('Tasks at once').fill('3');
  await press(second, 'Save agent');
  await second
    .getByRole('listitem', { name: 'Ben' })
    .getByText(/repeats-the-task/)
    .waitFor();
  await press(second, 'Open Ben tasks');
  await press(second, 'New task');
  await sendTask(second, 'Greet me again.');
  await taskIs(second, 'Completed');
  // The Set folds repeated requests into one name, so Ben's two tasks on the old server count
  // once. The new server must have been asked for the chosen model alone, not for the one saved
  // last.
  const asked = [oldServer, newServer].map((server) => [...new Set(server.asked.map(({ model }) => model))]);
  expect(asked).toEqual([['wants-all-reasoning-back'], ['repeats-the-task']]);

  await closeWindow(second);
  // Relies on the list naming Ann before Ben.
  const [ann, ben] = (await listed()).agents.map(({ id: agentId }) => ({ cwd, agentId }));
  const tasks = Array.from({ length: 100 }, (_, index) => `Task ${index}`);
  const work = async () => {
    // Three of these loops share one array. pop() takes a task in a single step, so none is
    // started twice, and the undefined from an empty array ends each loop. As each waits for its
    // task to complete, no more than three run together, which is the number set for Ben above.
    for (let task = tasks.pop(); task; task = tasks.pop()) {
      const runId = randomUUID();
      // The id made here names the run as well, so its status can be asked for without reading the
      // reply.
      await overSocket('agent.local.start', { ...ben, task, clientRequestId: runId });
      const status = () => overSocket('agent.status', { cwd, runId });
      await expect.poll(status, { ...SLOW, interval: 100 }).toMatchObject({ state: 'completed' });
    }
  };
  await Promise.all([work(), work(), work()]);
  // Ann did complete a task earlier, but it is no longer listed after the hundred newer ones. She
  // must take a new one all the same.
  expect(await overSocket('agent.local.history', ann!)).toMatchObject({ tasks: [] });

  await app.desktop.clickTray('Open Agents / running tasks…');
  const third = await app.desktop.page('manager.html');
  await press(third, 'Open Ann tasks');
  await sendTask(third, 'say: Still here.');
  await taskIs(third, 'Completed');
  expect(strayFailures(app)).toEqual([]);
});

test('signing out ends the tasks of every folder, and one that was still being started', async () => {
  const { app, standIn, agents, manager, link } = await launchWithAgents();
  // Waiting for the invitation to create a first agent shows that the choice has taken effect. It
  // appears only where there is no agent yet, so each call needs a fresh folder.
  async function chooseFolder(name: string) {
    const cwd = await link(name);
    await press(manager, '← Agents');
    await manager.getByRole('combobox', { name: /^Project/ }).selectOption(cwd);
    await manager.getByText('Create your first agent').waitFor();
    return cwd;
  }

  await addCliAgent(app.desktop, 'Ann', 'Codex');
  await sendTask(manager, 'wait: 601');
  await taskIs(manager, 'Working');
  await chooseFolder('tides');
  await addCliAgent(app.desktop, 'Ben', 'Codex');
  await sendTask(manager, 'wait: 602');
  const workers = () => ['wait: 601', 'wait: 602'].flatMap((task) => workersOf(agents.codex, task));
  // Both agents write to one log, and the different numbers in the tasks tell them apart. The Set
  // counts processes rather than lines, so 2 means that both tasks have arrived.
  await expect.poll(() => new Set(workers()).size, SLOW).toBe(2);
  // Both are checked before the sign-out, since processes that had already ended would pass the
  // later check for nothing.
  for (const pid of workers()) expect(await processStart(pid)).toBeDefined();

  const lateFolder = await chooseFolder('late');
  await addCliAgent(app.desktop, 'Cleo', 'Claude Code');
  await taskBox(manager).fill('wait: 603');
  // Six seconds of delay hold Cleo's start at the check of the CLI while the test walks to the
  // sign-out.
  agents.claude.fault('auth status', { delayBeforeMs: 6_000 });
  await press(manager, 'Start task');
  await manager.getByText('Starting your task…').waitFor();

  await press(manager, 'Open navigation');
  await goTo(manager, 'Help & guides');
  await press(manager, 'Run setup again');
  const signIn = await app.desktop.page('onboarding.html');
  await press(signIn, 'Sign in again');
  await signIn.getByRole('button', { name: 'Sign in with your browser' }).waitFor();

  await expectGone(workers());
  await expectGone(agents.claude.log().map(({ pid }) => pid));

  // Back in, the host holds no task any more, not even the one whose check of the CLI outlasted the sign-in.
  agents.claude.fault('auth status');
  await standIn.signIn();
  // Right after signing in there may be no reply yet; the poll then simply asks again.
  const listed = () => overSocket<LocalAgentList | undefined>('agent.local.list', { cwd: lateFolder });
  await expect.poll(listed, SLOW).toMatchObject({ agents: [{ activeTasks: [] }], deviceConcurrency: { active: 0 } });
  // Checked after the host reports no active task: the late start must not have reached any
  // process with its text.
  expect(workersOf(agents.claude, 'wait: 603')).toEqual([]);
  expect(strayFailures(app)).toEqual([]);
});

test('a draft that cannot be saved holds a quit back until the user lets it go', async () => {
  const { app, standIn, manager } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Codex');
  await taskBox(manager).fill('Saved');
  await manager.getByText(/^Draft saved/).waitFor();
  await standIn.fault({ path: '/*', status: 503 });
  await taskBox(manager).fill('Not saved');
  await manager.getByText('Draft kept in this window · not saved').waitFor();

  await app.desktop.clickTray('Quit Vextal Tarrowind');
  expect(await app.desktop.answer('Keep window open')).toContain('Keep this window open to try saving again');
  // The same process still answers, so the quit was really held back and the app not started anew.
  expect(await app.status()).toMatchObject({ pid: app.process.pid });
  // End puts the caret behind the text, so the new words are appended. That shows the kept window
  // still takes typing.
  await taskBox(manager).press('End');
  await manager.keyboard.type(' yet');
  expect(await taskBox(manager).inputValue()).toBe('Not saved yet');

  await standIn.clearFaults();
  // With the service back, the same tray entry ends the app, and this time the test has no dialog
  // to answer.
  await app.desktop.clickTray('Quit Vextal Tarrowind');
  expect(await app.exited).toBe(0);
});
