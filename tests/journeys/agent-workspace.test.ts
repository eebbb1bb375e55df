import { homedir } from 'node:os';
import { join } from 'node:path';
import { expectGone } from '@tarrowind/core/agent/cli/sessions/testing/drive-session.ts';
import type { LocalAgentList } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { TARROWIND_SOCKET_ENV } from '@tarrowind/shared/control-socket/protocol.ts';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import type { StandInAgent } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, test } from 'vitest';
import { addCliAgent, sendTask, taskBox, taskIs } from '../../app/testing/agent-steps.ts';
import { closeWindow, goTo, press } from '../../app/testing/user-steps.ts';
import { launchWithAgents } from './testing/agent-day.ts';
import { strayFailures } from './testing/journey.ts';

const SLOW = { timeout: 30_000 };

async function overSocket<Reply>(method: string, body: object): Promise<Reply> {
  const env = { [TARROWIND_SOCKET_ENV]: join(homedir(), '.config', 'vextal', 'run', 'tarrowind.sock') };
  return (await tarrowindRequest<Reply>(method, body, { env, timeoutMs: SLOW.timeout }))!;
}

/** Its processes that have been given a task of this text. */
function workersOf(agent: StandInAgent, task: string): number[] {
  return agent.log().flatMap((line) => (JSON.stringify(line.detail).includes(task) ? [line.pid] : []));
}

test('a draft outlasts its window, and a newer one from elsewhere is never overwritten', async () => {
  const { app, manager: first, cwd } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Codex');
  await taskBox(first).fill('Half a thought');
  await closeWindow(first);

  await app.desktop.clickTray('Open Agents / running tasks…');
  const manager = await app.desktop.page('manager.html');
  await press(manager, 'Open Ann tasks');
  await expect.poll(() => taskBox(manager).inputValue(), SLOW).toBe('Half a thought');

  const { agents } = await overSocket<LocalAgentList>('agent.local.list', { cwd });
  const view = { cwd, agentId: agents[0]!.id };
  const stored = () => overSocket<SavedView>('agent.local.view.get', view);
  const { state, revision: expectedRevision, scopeKey: expectedScopeKey } = await stored();
  const newer = { ...state, draft: 'From elsewhere' };
  await overSocket('agent.local.view.set', { ...view, state: newer, expectedRevision, expectedScopeKey });
  await taskBox(manager).fill('Half a thought, and more');
  await manager.getByText('Another window changed this draft').waitFor();
  expect([await taskBox(manager).inputValue(), (await stored()).state]).toEqual(['Half a thought, and more', newer]);

  await press(manager, 'Load saved draft');
  await manager.getByRole('alertdialog').getByRole('button', { name: 'Load saved draft' }).click();
  await expect.poll(() => taskBox(manager).inputValue(), SLOW).toBe('From elsewhere');
  await taskBox(manager).fill('Agreed');
  await expect.poll(async () => (await stored()).state?.draft, SLOW).toBe('Agreed');
  expect(strayFailures(app)).toEqual([]);
});

test('a task whose window closed before its start was answered is no draft, and the next window leads to it', async () => {
  const { app, agents, manager: first, cwd } = await launchWithAgents();
  await addCliAgent(app.desktop, 'Ann', 'Claude Code');
  await taskBox(first).fill('run: echo a > asked.txt');
  agents.claude.fault('auth status', { delayBeforeMs: 3_000 });
  await press(first, 'Start task');
  await first.getByText('Starting your task…').waitFor();
  await closeWindow(first);
  const listed = () => overSocket<LocalAgentList>('agent.local.list', { cwd });
  await expect.poll(listed, SLOW).toMatchObject({ agents: [{ activeTasks: [{ awaitingApproval: true }] }] });

  await app.desktop.clickTray();
  const manager = await app.desktop.page('manager.html');
  await manager.getByRole('button', { name: /^1 task needs approval/ }).click();
  await taskIs(manager, 'Waiting for approval');
  expect(await taskBox(manager).inputValue()).toBe('');
});

test('signing out ends the tasks of every folder, and one that was still being started', async () => {
  const { app, standIn, agents, manager, link } = await launchWithAgents();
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
  await expect.poll(() => new Set(workers()).size, SLOW).toBe(2);
  for (const pid of workers()) expect(await processStart(pid)).toBeDefined();

  const lateFolder = await chooseFolder('late');
  await addCliAgent(app.desktop, 'Cleo', 'Claude Code');
  await taskBox(manager).fill('wait: 603');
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
  const listed = () => overSocket<LocalAgentList | undefined>('agent.local.list', { cwd: lateFolder });
  await expect.poll(listed, SLOW).toMatchObject({ agents: [{ activeTasks: [] }], deviceConcurrency: { active: 0 } });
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
  expect(await app.status()).toMatchObject({ pid: app.process.pid });
  await taskBox(manager).press('End');
  await manager.keyboard.type(' yet');
  expect(await taskBox(manager).inputValue()).toBe('Not saved yet');

  await standIn.clearFaults();
  await app.desktop.clickTray('Quit Vextal Tarrowind');
  expect(await app.exited).toBe(0);
});
