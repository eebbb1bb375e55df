import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { Traffic } from '@tarrowind/stand-ins/service/control/traffic.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test, vi } from 'vitest';
import { expectGone } from '../../agent/cli/sessions/testing/drive-session.ts';
import { post } from './service-requests.ts';
import { journalFile, type StartedPhoneAccess, startPhoneAccess } from './testing/start-phone-access.ts';

const CLOSED = 'The local Codex connection closed. Refresh and send a new instruction to continue this saved task.';

/** A Codex task in mid-turn, and its process. */
async function longTask({ phone, agents, taskWhen }: StartedPhoneAccess, fields = {}) {
  // The wait keeps the turn open, so the caller can change something while the agent is still
  // running.
  const task = await phone.start('codex', 'say: working\nwait: 120', fields);
  await taskWhen(task, ({ events }) => events.some(({ text }) => text === 'working'));
  // The last logged `turn/start` is that of the task just begun, even where other Codex processes
  // were started before it.
  const started = agents.codex.log().findLast(({ detail }) => JSON.stringify(detail).includes('turn/start'));
  return { task, pid: started!.pid };
}

test('with no folder allowed, nothing is sent, started or stored', async () => {
  const { standIn, agents, vault, tick } = await startPhoneAccess({ allow: false });
  await tick();
  expect(await standIn.requests({ path: '/agent-control/*' })).toEqual([]);
  expect(Object.values(agents).flatMap((agent) => agent.calls())).toEqual([]);
  // `journalFile` throws when there is no journal, and the `catch` turns that into a value to
  // compare.
  expect([vault.secrets.size, await journalFile().catch(() => 'none')]).toEqual([0, 'none']);
});

test('from the first allowed folder on, the worker polls by itself, until the last is switched off', async () => {
  // Only the interval functions are faked. Real timeouts go on, and the polling assertion below
  // and the network need them.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { standIn, cwd, allow } = await startPhoneAccess({ allow: false });
  // The engine may have intervals of its own, so the count is compared with this one and not with
  // zero.
  const asleep = vi.getTimerCount();
  // The second round shows that polling starts again after it was stopped, with the worker already
  // loaded.
  for (const _ of ['first', 'again']) {
    await allow(cwd, true);
    // `allow` has run two ticks itself. With their requests cleared, whatever arrives next comes
    // from the interval, which is due after 2000 ms.
    await standIn.clearRequests();
    vi.advanceTimersByTime(2000);
    await expect.poll(() => standIn.requests({ path: '/agent-control/worker' })).not.toEqual([]);
    await allow(cwd, false);
    expect(vi.getTimerCount()).toBe(asleep);
  }
});

test('an idle worker writes nothing, and tells the service no path', async () => {
  const { standIn, cwd, tick } = await startPhoneAccess();
  const before = statSync(await journalFile());
  await tick();
  // The inode is compared too, since replacing the file by an equal one would give it a new inode.
  expect(statSync(await journalFile())).toMatchObject({ ino: before.ino, mtimeMs: before.mtimeMs });
  expect(JSON.stringify(await standIn.requests({ path: '/agent-control/*' }))).not.toContain(cwd);
});

test('the loss of each first answer is healed, and nothing happens twice', async () => {
  const { standIn, phone, cwd, allow, ended, until } = await startPhoneAccess({ allow: false });
  // Registration, polling, results and events each lose one reply. The worker must send again
  // without knowing whether the first attempt was carried out.
  for (const path of ['hosts', 'worker', 'worker/results', 'worker/events']) {
    await standIn.fault({ path: `/agent-control/${path}`, loseReply: true, times: 1 });
  }
  await allow(cwd, true);
  await until(async () => (await phone.host()).projects.length);
  const task = await phone.start('codex', 'say: once');
  expect(await ended(task)).toMatchObject({ status: 'idle' });
  expect([await phone.texts(task, 'assistant'), await phone.texts(task, 'error')]).toEqual([['once'], []]);
  // A second row would mean that the repeated registration had made another host.
  expect(await standIn.read('hosts')).toHaveLength(1);
});

test('what a firewall blocks each time holds up neither its own task, whose approval can be answered, nor others', async () => {
  const { phone, taskWhen, ended } = await startPhoneAccess();
  // Taken before the spy replaces it, so that calls that are not blocked still reach the real
  // method.
  const { pass } = Traffic.prototype;
  vi.spyOn(Traffic.prototype, 'pass').mockImplementation(async function (this: Traffic, call, answer) {
    // The block depends on the content alone, so sending the same body again can never succeed.
    const isBlocked = JSON.stringify(call.body).includes('/etc/passwd');
    const page = { status: 403, headers: { 'content-type': 'text/html' }, body: '<title>Blocked</title>' };
    return isBlocked ? page : pass.call(this, call, answer);
  });
  // The command holds the blocked path, and so would the approval request that shows it. The phone
  // therefore gets a summary that names the firewall, without the detail, and can still answer.
  const task = await phone.start('claude-code', 'run: wc /etc/passwd\nsay: counted');
  const { approval } = await taskWhen(task, (now) => now.approval);
  expect(approval).toMatchObject({ tool: 'Bash', summary: expect.stringMatching(/^A firewall blocked/), detail: null });
  // Sent while the first task still waits for its approval, to show that the blocked updates do
  // not hold up the queue.
  expect(await ended(await phone.start('codex', 'say: fine'))).toMatchObject({ status: 'idle' });
  expect(await ended(await phone.answer(task, 'allow'))).toMatchObject({ status: 'idle', approval: null });
  expect((await phone.texts(task, 'assistant')).at(-1)).toBe('counted');
});

test('a service that confirms by an empty reply is understood', async () => {
  const standIn = await startStandIn();
  await standIn.fault({ path: '/agent-control/*', status: 200, headers: { 'content-type': 'text/html' }, body: '' });
  const sender = { baseUrl: buildSettings.apiBaseUrl, bearer: 'token', signal: new AbortController().signal };
  // An empty body is parsed as "null", and `fieldsOf` makes an empty object of that. Parsing the
  // empty text itself would throw.
  expect(await post(sender, '/agent-control/worker/events', {})).toEqual({});
});

test('neither the worker token nor a lease nor a task is in any file', async () => {
  const { standIn, phone, vault, log, journal, until } = await startPhoneAccess();
  // As long as results are refused, the command stays in the phase "result" and its lease is still
  // kept. Without this, the lease could be gone before the files are read.
  await standIn.fault({ path: '/agent-control/worker/results', status: 503 });
  const { commandId } = await phone.start('codex', 'wait: 0.1 # harbor');
  await until(async () => (await journal()).commands[commandId]?.phase === 'result');
  const { id } = await phone.host();
  const secrets = [vault.secrets.get(id)!, vault.secrets.get(`${id}:command:${commandId}`)!];
  // Shows that both secrets exist and that the second is the lease the service gave out. Otherwise
  // the search below could pass by looking for nothing.
  expect(secrets).toEqual([expect.any(String), (await standIn.read('phoneCommands'))[0]!.lease_token]);
  const files = readdirSync(userConfigPath(), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.tmp'))
    .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'));
  // "# harbor" is part of the instruction, so it stands for the text of the task. The engine's log
  // is searched along with the files.
  for (const secret of [...secrets, '# harbor']) expect([...files, JSON.stringify(log)].join()).not.toContain(secret);
});

test('while a drive is silent, its agents run on, none begins there, and the other folders have theirs', async () => {
  const app = await startPhoneAccess();
  const { phone, ended } = app;
  const { cwd, workspace_id } = await app.addFolder('away');
  const worktree = await app.addFolder('worktree');
  // This folder answers, but its `.git` points into the other one, so work here would depend on
  // the silent drive as well.
  writeFiles(worktree.cwd, { '.git': `gitdir: ${cwd}/.git/worktrees/worktree` });
  // Has to begin before the drive falls silent, since afterwards no agent can be started there.
  const { task } = await longTask(app, { workspace_id });
  silence(cwd);
  for (const there of [workspace_id, worktree.workspace_id]) {
    const refused = await phone.start('codex', 'say: there', { workspace_id: there });
    expect([await ended(refused), await phone.texts(refused, 'error')]).toMatchObject([
      { status: 'error' },
      ['The local command could not be completed.'],
    ]);
  }
  expect(await ended(await phone.start('codex', 'say: here'))).toMatchObject({ status: 'idle' });
  // The refusals above have not touched the agent that was already running, and the phone can
  // still stop it.
  expect(await phone.task(task)).toMatchObject({ status: 'running' });
  expect(await ended(await phone.stop(task))).toMatchObject({ status: 'interrupted' });
});

describe('a running agent is ended', () => {
  test('when its folder is switched off, and the phone is told', async () => {
    const app = await startPhoneAccess();
    const other = await app.addFolder('other');
    const { task, pid } = await longTask(app, { workspace_id: other.workspace_id });
    // `allow` ends with two ticks, so the phone has been told by the time the process is seen to
    // be gone.
    await app.allow(other.cwd, false);
    await expectGone([pid]);
    expect(await app.phone.task(task)).toMatchObject({ status: 'needs_attention', turn_id: null });
    expect(await app.phone.texts(task, 'error')).toEqual([
      'The project folder was removed from remote access. Its local Codex connection was closed.',
    ]);
  });

  test('when the last folder is switched off; the phone is told once one is on again', async () => {
    const app = await startPhoneAccess();
    const { task, pid } = await longTask(app);
    await app.allow(app.cwd, false);
    await expectGone([pid]);
    await app.standIn.clearRequests();
    await app.tick();
    // With no folder allowed the worker sends nothing, not even the news that the agent was
    // closed. That waits until a folder is on again.
    expect(await app.standIn.requests({ path: '/agent-control/*' })).toEqual([]);
    await app.allow(app.cwd, true);
    expect(await app.phone.texts(task, 'error')).toEqual([CLOSED]);
  });

  test.each<[string, (app: StartedPhoneAccess, other: string) => Promise<unknown>]>([
    ['its folder is switched off', ({ engine }, other) => engine.remoteControl.setRemoteControlWorkspace(other, false)],
    ['the user signs out', ({ engine }) => engine.tokens.signOut()],
    ['private mode is switched on', ({ engine }) => engine.privateMode.setPrivateMode('forever')],
  ])('when %s, though the service keeps a pass waiting', async (_, change) => {
    const app = await startPhoneAccess();
    const { cwd, workspace_id } = await app.addFolder('other');
    const { task, pid } = await longTask(app, { workspace_id });
    // The delay far outlasts the test's other steps, so the agent can only be ended by something
    // that does not wait for the pass.
    await app.standIn.fault({ path: '/agent-control/worker', delayMs: 60_000 });
    await app.standIn.clearRequests();
    // The change must not come before a request is under way, or the test would not cover a
    // waiting pass.
    await expect.poll(() => app.standIn.requests({ path: '/agent-control/worker' })).not.toEqual([]);
    await change(app, cwd);
    await expectGone([pid]);
    // Read from the journal, because the service is still holding back the worker's request.
    await expect.poll(async () => (await app.journal()).sessions[task.session_id]!.snapshot.turn_id).toBeNull();
  });

  test.each<[string, (app: StartedPhoneAccess) => Promise<unknown>]>([
    ['the user signs out', ({ engine }) => engine.tokens.signOut()],
    ['the service refuses the host', ({ standIn }) => standIn.fault({ path: '/agent-control/worker', status: 401 })],
    ['the app quits', ({ engine }) => engine.stop()],
  ])('when %s', async (_, change) => {
    const app = await startPhoneAccess();
    const { task, pid } = await longTask(app);
    await change(app);
    await app.tick();
    await expectGone([pid]);
    const { sessions } = await app.journal();
    expect(sessions[task.session_id]!.snapshot).toEqual({ status: 'needs_attention', turn_id: null });
    // Whether the message could still be delivered depends on the change: after signing out it may
    // only wait in the journal. Either place will do, but it must not be lost.
    expect([...(await app.phone.texts(task)), ...sessions[task.session_id]!.events.map(({ text }) => text)]).toContain(
      CLOSED,
    );
  });
});

test('updates for a turn that the service does not know are held back, until the next command', async () => {
  const app = await startPhoneAccess();
  const { standIn, phone, journal, until, ended } = app;
  const { task, pid } = await longTask(app);
  // From here on the service takes the task to be in another turn, so it refuses what the worker
  // sends for the real one.
  await standIn.update('phoneTasks', task.session_id, { turn_id: 'another' });
  // The death of the process gives the worker something to report for that turn.
  process.kill(pid, 'SIGKILL');
  await until(async () => (await journal()).sessions[task.session_id]!.delivery_blocked);
  await ended(await phone.command(task, { kind: 'send', text: 'say: back' }));
  // A new command gives the task a turn that both sides know. The phone is told once that updates
  // were rejected, and then receives the new answer.
  expect(await phone.texts(task, 'error')).toEqual([expect.stringMatching(/^Some task updates were rejected/)]);
  expect(await phone.texts(task, 'assistant')).toEqual(['working', 'back']);
});

test('a command that was on its way when its folder was switched off does not run', async () => {
  const { standIn, phone, engine, addFolder, ended, tick } = await startPhoneAccess();
  const { cwd, workspace_id } = await addFolder('other');
  await standIn.fault({ path: '/agent-control/worker', delayMs: 3000, times: 1 });
  await standIn.clearRequests();
  // Not awaited: the folder is switched off and the command sent while this pass still waits for
  // its delayed answer.
  const ticked = tick();
  await expect.poll(() => standIn.requests({ path: '/agent-control/worker' })).not.toEqual([]);
  await engine.remoteControl.setRemoteControlWorkspace(cwd, false);
  const task = await phone.start('codex', 'say: no', { workspace_id });
  await ticked;
  // The command is not dropped in silence. The phone gets an end to its task, with the reason.
  expect((await ended(task)).events).toMatchObject([{ text: expect.stringContaining('no longer enabled') }]);
});

test('nor does one that was on its way when the user signed out', async () => {
  const { standIn, phone, engine, agents, tick } = await startPhoneAccess();
  await standIn.fault({ path: '/agent-control/worker', delayMs: 3000, times: 1 });
  await standIn.clearRequests();
  const ticked = tick();
  await expect.poll(() => standIn.requests({ path: '/agent-control/worker' })).not.toEqual([]);
  await engine.tokens.signOut();
  await phone.start('codex', 'say: no');
  await ticked;
  // The phone cannot be asked here, since a signed-out worker reports nothing. What the agent
  // received shows whether a turn began.
  expect(agents.codex.received().map(({ method }) => method)).not.toContain('turn/start');
});

test('in private mode the phone is not heard, and its task waits until that is off', async () => {
  const { standIn, phone, engine, agents, tick, ended } = await startPhoneAccess();
  // Switched on elsewhere, so that only the service knows of it.
  await standIn.update('accounts', standIn.demo.accountId, { private_level: 'private', private_until: 'infinity' });
  const task = await phone.start('codex', 'say: later');
  // These passes may still reach the service, and from it learn of private mode. Only after them
  // are the requests cleared and silence expected.
  await tick();
  await standIn.clearRequests();
  await tick();
  expect(await standIn.requests({ path: '/agent-control/*' })).toEqual([]);
  expect(agents.codex.received().map(({ method }) => method)).not.toContain('turn/start');

  await engine.privateMode.setPrivateMode('off');
  expect((await ended(task)).events).toContainEqual(expect.objectContaining({ text: 'later' }));
});

test('a folder that a link has replaced is no longer offered', async () => {
  const { phone, cwd, tick } = await startPhoneAccess();
  renameSync(cwd, `${cwd}-moved`);
  // The path still leads to the same files, but its real path is now another than the one that was
  // allowed.
  symlinkSync(`${cwd}-moved`, cwd);
  await tick();
  expect((await phone.host()).projects).toEqual([]);
});

test('a host whose token is lost sends nothing, and does not register anew', async () => {
  const app = await startPhoneAccess();
  // The token is removed between the stop and the new start, so the new engine finds a journal
  // that knows its host but no secret for it.
  const again = await app.restart(async () => {
    app.vault.secrets.clear();
    await app.standIn.clearRequests();
  });
  await again.tick();
  expect(await app.standIn.requests({ path: '/agent-control/*' })).toEqual([]);
  // Several passes have run by now, yet the pause is logged once and not at each of them.
  expect(JSON.stringify(again.log).match(/remote control paused/g)).toHaveLength(1);
});

test('another account is another host without folders, and the first comes back as itself', async () => {
  const { standIn, phone, engine, tick } = await startPhoneAccess();
  const team = await standIn.seed('accounts', { name: 'Team' });
  // Goes to the other account and then back to the first.
  for (const accountId of [team.id, standIn.demo.accountId]) {
    await standIn.signIn({ accountId });
    await engine.tokens.checkNow('test');
    await tick();
  }
  // Two hosts and not three: on its return the first account took up the host it had before.
  expect(await standIn.read('hosts')).toHaveLength(2);
  expect(await phone.host()).toMatchObject({ account_id: team.id, projects: [] });
});

test('no token goes out over plain HTTP', async () => {
  // The name only begins with "localhost". Loopback hosts are compared as whole names, so this one
  // gets no exception, and `post` throws before it sends anything.
  const sender = { baseUrl: 'http://localhost.example/', bearer: 'secret', signal: new AbortController().signal };
  await expect(post(sender, '/agent-control/worker', {})).rejects.toThrow('Remote control requires HTTPS.');
});

test('only a folder that is linked in the signed-in account can be switched on', async () => {
  const { standIn, engine, cwd } = await startPhoneAccess({ allow: false });
  const { remoteControl, services, tokens } = engine;
  const [loose, foreign, link] = ['loose', 'foreign', 'link'].map((name) => join(homedir(), name)) as [
    string,
    string,
    string,
  ];
  for (const folder of [loose, foreign]) mkdirSync(folder);
  symlinkSync(cwd, link);
  await writeWorkspaceBinding(foreign, {
    account_id: (await standIn.seed('accounts', { name: 'Team' })).id,
    project_id: crypto.randomUUID(),
  });
  // Makes the registry know both folders, so that they appear in the eligibility list below.
  await services.workspaces.registry.refreshLocalBindings([loose, foreign]);
  const allow = (folder: string, on = true) => remoteControl.setRemoteControlWorkspace(folder, on);

  await expect(allow(loose)).rejects.toThrow('Link this exact folder');
  await expect(allow(foreign)).rejects.toThrow('owned by another account');
  // Switched on through the link, yet stored by the real path, which is what later checks compare
  // with.
  const status = await allow(link);
  expect(status).toMatchObject({ available: true, enabled: true, workspace_roots: [cwd] });
  expect(status.workspace_eligibility.map(({ state }) => state)).toEqual([
    'ready',
    'project-required',
    'account-scope-unavailable',
  ]);

  await tokens.signOut();
  await expect(allow(cwd)).rejects.toThrow('Sign in to Vextal before enabling phone access.');
  // Switching off must work without an account, or a signed-out user could not withdraw the
  // permission.
  expect(await allow(cwd, false)).toMatchObject({ enabled: false, workspace_roots: [] });
});
