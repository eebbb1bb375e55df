import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { checkoutAtHome } from '@tarrowind/core/context/workspaces/testing/folders.ts';
import { tokenFilePath } from '@tarrowind/core/engine/account/token-file.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { agentCodeMessages, hostCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test, vi } from 'vitest';
import { ask } from '../../../testing/fixture-pages.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { shutdownApp } from '../../life/shutdown.ts';
import type { Shell } from '../../shell.ts';
import { pretendWindow } from '../../testing/pretend-window.ts';
import { startShell } from '../../testing/start-shell.ts';
import { findActiveTask } from './active-task.ts';

const GENERAL = { refused: 'Agent request unavailable. Check your workspace, model settings and limits.' };
const agent = {
  id: randomUUID(),
  name: 'Ann',
  execution: { kind: 'cli', provider: 'claude-code' },
  paused: false,
  maxConcurrentRuns: 1,
};
const endpoint = {
  id: randomUUID(),
  name: 'Mine',
  baseUrl: 'https://MODELS.test:443/v1/',
  protocol: 'openai-chat',
  kind: 'provider',
  auth: 'bearer',
  privateNetwork: false,
};

/**
 * Starts a shell and links a fresh folder to the first demo project. Passing a keyring folder lets
 * a later shell start over the same one.
 */
async function inLinkedFolder(keyring?: string) {
  const started = await startShell({ preview: true, keyring });
  const { root: cwd } = await started.engine.links.linkWorkspace(
    temporaryFolder(),
    demo.accountId,
    demo.projects[0].id,
  );
  return { ...started, cwd };
}

test('an agent is saved once the user agrees, and its task is found by the tray and allowed from the window', async () => {
  const { shell, driver, agents, open, cwd } = await inLinkedFolder();
  agents.claude.install();
  const page = await open('manager');
  const send = (member: string, ...values: unknown[]) => ask(page, `nativeAgent.${member}`, ...values);
  expect(await send('readiness', cwd)).toMatchObject({ state: 'ready' });

  // The save waits for the dialog, so request and answer must run together; awaiting the save
  // first would hang.
  const [declined, question] = await Promise.all([send('saveLocalAgent', { cwd, agent }), driver.answer('Cancel')]);
  expect(question).toContain(cwd);
  // A declined question must leave no agent behind, not merely answer that nothing was saved.
  expect([declined, await send('localAgents', cwd)]).toMatchObject([{ saved: false }, { agents: [] }]);
  const [saved] = await Promise.all([send('saveLocalAgent', { cwd, agent }), driver.answer('Use Claude Code')]);
  expect(saved).toEqual({ saved: true, agent });

  const runId = randomUUID();
  // The clientRequestId chosen here comes back as the runId, which is how the later steps find the
  // task.
  const task = { cwd, agentId: agent.id, task: 'run: echo a > a.txt', clientRequestId: runId };
  expect(await send('startLocalAgent', task)).toEqual({ runId });
  const status = () => send('status', runId, cwd) as Promise<RunStatus>;
  // The task runs on its own after the start has been answered, so its request for approval has to
  // be polled for.
  await expect.poll(status).toHaveProperty('approval');
  expect(await findActiveTask(shell)).toEqual({ cwd, agentId: agent.id, runId });
  // The new id shows that the refusal is due to the folder already having a task, and not to a
  // repeated request.
  expect(await send('startLocalAgent', { ...task, clientRequestId: randomUUID() })).toEqual({
    refused: `${agentCodeMessages.NATIVE_CLI_WORKSPACE_BUSY} [NATIVE_CLI_WORKSPACE_BUSY]`,
  });

  const { approval } = await status();
  // The command must not have run before it is allowed.
  expect(existsSync(join(cwd, 'a.txt'))).toBe(false);
  // The answer names the approval and its turn as the status reported them, tying the yes to this
  // one question.
  await send('answerApproval', { cwd, runId, approvalId: approval?.id, turnId: approval?.turnId, decision: 'allow' });
  await expect.poll(status).toHaveProperty('state', 'completed');
  expect(readFileSync(join(cwd, 'a.txt'), 'utf8')).toBe('a\n');
  expect(await send('localHistory', { cwd, agentId: agent.id })).toMatchObject({ tasks: [{ runId }] });
});

test('the question names the address that a key would go to, and an answer counts only for the manager', async () => {
  const { shell, cwd } = await inLinkedFolder();
  const send = pretendWindow(shell, 'manager');
  // The window's address changes while the dialog is open, and the user still agrees. agreedIn
  // checks the window after the answer, so the yes doesn't count. That error has no agent code,
  // hence the general sentence.
  const dialog = vi.spyOn(shell.desktop.dialogs, 'ask').mockImplementationOnce(async () => {
    Object.assign(shell.slots.main?.window ?? {}, { address: () => 'https://evil.test/' });
    return 1;
  });
  expect(await send('nativeAgent.approve', { cwd, endpoint })).toEqual(GENERAL);
  // Nothing may be saved, although the dialog answered 1.
  expect(await send('nativeAgent.endpoints', cwd)).toEqual({ endpoints: [] });

  // The first question left the window at another address, so the manager is set up afresh before
  // the yes that should count.
  pretendWindow(shell, 'manager');
  dialog.mockResolvedValue(1);
  expect(await send('nativeAgent.approve', { cwd, endpoint })).toEqual({ approved: true });
  expect(dialog.mock.lastCall?.[1].detail).toBe(
    'Your tasks and model credentials will be sent to https://models.test/v1.\n\nChanging this connection requires a new approval.',
  );
  expect(await send('nativeAgent.endpoints', cwd)).toMatchObject({
    endpoints: [{ baseUrl: 'https://models.test/v1' }],
  });
});

test('a refusal is told by its cause, whatever the folder is called', async () => {
  const { shell, engine, standIn } = await startShell({ preview: true });
  vi.spyOn(shell.desktop.dialogs, 'ask').mockResolvedValue(1);
  const send = pretendWindow(shell, 'manager');
  // The folder's name holds words that error texts also use. If a cause were guessed from words in
  // a message containing the path, this name would lead to a wrong sentence.
  const cwd = join(temporaryFolder(), 'network lock catalog');
  mkdirSync(cwd);
  // Gives the sentence a user would read: the refusal passed through the copy for the windows. A
  // known code such as [NATIVE_PROJECT_REQUIRED] decides the sentence and is itself left out of
  // it.
  async function told(member: string, ...values: unknown[]): Promise<string> {
    const { refused } = (await send(`nativeAgent.${member}`, ...values)) as { refused: string };
    return TarrowindCopy.error(new Error(refused), { fallback: 'Not confirmed.' });
  }

  expect(await told('localAgents', cwd)).toBe(agentCodeMessages.NATIVE_PROJECT_REQUIRED);
  const gone = { message: projectFailures.folderGone };
  // A missing folder is told in a normal readiness answer and not as a refusal, so it is compared
  // without told.
  expect(await send('nativeAgent.readiness', join(cwd, 'gone'))).toMatchObject(gone);
  await engine.links.linkWorkspace(cwd, demo.accountId, demo.projects[0].id);
  // The agent is saved paused so that starting it is refused. The copy has no sentence for that
  // refusal and shows the fallback.
  await send('nativeAgent.saveLocalAgent', { cwd, agent: { ...agent, paused: true } });
  const task = { cwd, agentId: agent.id, task: 'a', clientRequestId: randomUUID() };
  expect(await told('startLocalAgent', task)).toBe('Not confirmed.');
  // The agent is still paused, yet the same start is now told as a missing sign-in, so that cause
  // comes first.
  await standIn.fault({ path: '/me', status: 401 });
  expect(await told('startLocalAgent', task)).toBe(agentCodeMessages.NATIVE_SIGN_IN_REQUIRED);
  await standIn.clearFaults();

  rmSync(tokenFilePath());
  // Deleting the file isn't enough for this test: the engine is made to check its token at once,
  // so the requests below meet a signed-out account.
  await engine.tokens.checkNow('test');
  // These three take no folder, so the cause can't come from one.
  for (const member of ['workspaces', 'selectedWorkspace', 'activeTasks']) {
    expect(await told(member)).toBe(agentCodeMessages.NATIVE_SIGN_IN_REQUIRED);
  }
});

test('what an open window asks again and again leaves each failure in the log once', async () => {
  const { shell, standIn, log, cwd } = await inLinkedFolder();
  const send = pretendWindow(shell, 'manager');
  await standIn.fault({ status: 400 });
  // Each round can log five lines: two for the agent request, two for the device request and one
  // for the projects. Three rounds would make fifteen without the folding of repeats.
  for (let round = 0; round < 3; round++) {
    await send('nativeAgent.localAgents', cwd);
    await send('nativeDevices.list', cwd);
    await send('getProjectCatalog');
  }
  const told = log.lines.filter((line) => /^warn .*(request|projects)/.test(line));
  // Cutting at a colon followed by a space drops the error's text but keeps channel names whole,
  // as their colons have no space after them.
  expect(told.map((line) => line.split(': ')[0])).toEqual([
    'warn agent request localAgents was refused',
    'warn request tarrowind:agent:local.list failed',
    'warn device request list was refused',
    'warn request tarrowind:devices:list failed',
    'warn projects not listed',
  ]);
});

test('a declined sign-in asks for no plan', async () => {
  const { shell, engine, cwd } = await inLinkedFolder();
  const plan = vi.spyOn(engine.nativeAgent, 'nativeCliLoginPlan');
  // Position 0 is Cancel, so signInCli returns false before it reaches the plan.
  vi.spyOn(shell.desktop.dialogs, 'ask').mockResolvedValue(0);
  const answer = await pretendWindow(shell, 'manager')('nativeAgent.signInLocalRuntime', { cwd, provider: 'codex' });
  expect([answer, plan.mock.calls]).toEqual([{ opened: false }, []]);
});

test('only a linked folder can be chosen, and it is remembered', async () => {
  // A second checkout, which is not linked but named in Claude Code's own list. It carries the
  // remote of the second demo project, by which the listing below can match it.
  const known = checkoutAtHome('tides', demo.projects[1].remote);
  writeFiles(homedir(), { '.claude.json': JSON.stringify({ projects: { [known]: {} } }) });
  const { shell, engine, cwd } = await inLinkedFolder();
  await engine.status.scanWorkspaces();
  const send = pretendWindow(shell, 'manager');
  // A new folder without a link is refused, and the null root that follows shows that the refused
  // choice wasn't remembered.
  expect(await send('nativeAgent.selectWorkspace', temporaryFolder())).toEqual({
    refused: `${agentCodeMessages.NATIVE_PROJECT_REQUIRED} [NATIVE_PROJECT_REQUIRED]`,
  });
  expect(await send('nativeAgent.selectedWorkspace')).toEqual({ root: null });
  await send('nativeAgent.selectWorkspace', cwd);
  expect(await send('nativeAgent.selectedWorkspace')).toEqual({ root: cwd });
  // An agent may have been set up in a folder that only Claude Code's own list names, and that Projects doesn't show.
  expect(await send('nativeAgent.workspaces')).toMatchObject([
    { root: known, project_id: demo.projects[1].id },
    { root: cwd, project_id: demo.projects[0].id },
  ]);
  expect(await send('nativeAgent.projectCatalog')).toEqual({
    defaultAccountId: demo.accountId,
    accounts: [{ id: demo.accountId, name: expect.any(String) }],
  });
});

test('under another keyring the window says why nothing opens; the earlier one brings everything back', async () => {
  const keyring = temporaryFolder();
  // Uses cwd, which is declared further down. That works because the function is first called
  // after the first shell has supplied it; an earlier call would throw.
  const approve = (shell: Shell) => {
    vi.spyOn(shell.desktop.dialogs, 'ask').mockResolvedValue(1);
    return pretendWindow(shell, 'manager')('nativeAgent.approve', { cwd, endpoint });
  };
  const { shell: first, cwd } = await inLinkedFolder(keyring);
  await approve(first);
  // Asking for the device status under the first keyring leaves device data that the second shell
  // then can't read.
  await pretendWindow(first, 'manager')('nativeDevices.status', cwd);
  await shutdownApp(first);

  // No keyring is passed, so this shell doesn't get the first one's folder, while the data saved
  // earlier is still there.
  const { shell: second } = await startShell({ preview: true });
  const refusal = (code: keyof typeof hostCodeMessages) => ({ refused: `${hostCodeMessages[code]} [${code}]` });
  // Agreeing in the dialog doesn't help: the approval fails with a code that names the storage,
  // not with the general sentence.
  expect(await approve(second)).toEqual(refusal('TARROWIND_PROTECTED_STORAGE_UNREADABLE'));
  const ofDevices = await pretendWindow(second, 'manager')('nativeDevices.status', cwd);
  expect(ofDevices).toEqual(refusal('NATIVE_DEVICE_STORAGE_UNREADABLE'));
  await shutdownApp(second);

  // Back on the first keyring, the endpoint is found under its old id, so the refused attempts in
  // between haven't overwritten what was saved.
  const send = pretendWindow((await startShell({ preview: true, keyring })).shell, 'manager');
  expect(await send('nativeAgent.endpoints', cwd)).toMatchObject({ endpoints: [{ id: endpoint.id }] });
  expect(await send('nativeDevices.status', cwd)).toMatchObject({ enabled: true });
});
