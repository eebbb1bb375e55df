import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { buildWorkspaceServices } from '../../context/services.ts';
import { recordingModules } from '../../control-room/testing/recording-modules.ts';
import { startEngine } from '../../control-room/testing/start-engine.ts';
import { captureModeOf } from './capture-policy.ts';

const STATUS = '/agent/native/status';

/** The folder's project belongs to a team, not to the account that is signed in. */
async function inTeamFolder() {
  const standIn = await startStandIn();
  await standIn.signIn();
  const cwd = join(homedir(), 'shop');
  await mkdir(cwd);
  const team = await standIn.seed('accounts', { name: 'Team' });
  const project = await standIn.seed('projects', { name: 'Shop', account_id: team.id, local_paths: [cwd] });
  // The link on disk and the project's record agree at the start. Tests that want a conflict
  // change one of them.
  await writeWorkspaceBinding(cwd, { account_id: team.id, project_id: project.id });
  const { modules, calls } = recordingModules();
  const { engine } = await startEngine(
    { agent: modules.agent!, workspaces: buildWorkspaceServices },
    { enableNativeAgent: true },
  );
  // `identify` works the identity out anew at each call. Tests of an identity that has gone stale
  // keep an earlier result.
  return { standIn, engine, cwd, team, project, calls, identify: () => engine.nativeAgent.nativeIdentity(cwd) };
}

// The end time decides, not `active`: the second row is inactive but endless and reads as private,
// and the fourth is active but ended in 2020. A missing level means private. Rows with `undefined`
// must fail.
test.each([
  [{ active: false, until: null }, 'normal'],
  [{ active: false, until: 'infinity', level: null }, 'private'],
  [{ active: true, until: '2030-01-01T00:00:00Z', level: 'read_only' }, 'read_only'],
  [{ active: true, until: '2020-01-01T00:00:00Z' }, 'normal'],
  [{ active: true, until: null }, undefined],
  [{ active: false, until: 'soon' }, undefined],
  [{ active: false, until: null, level: 'secret' }, undefined],
  [{ until: null }, undefined],
])('the policy %j reads as %s', (reply, mode) => {
  // The clock is fixed at the start of 2026, so that the 2030 end stays ahead and the 2020 end
  // stays past.
  const read = () => captureModeOf(reply, Date.parse('2026-01-01'));
  if (mode) expect(read()).toBe(mode);
  else expect(read).toThrow('Native capture policy unavailable');
});

test('the stricter of two accounts decides, and a private one has its runs suspended', async () => {
  const { standIn, team, project, calls, identify } = await inTeamFolder();
  const loginAccountId = standIn.demo.accountId;
  expect(await identify()).toMatchObject({
    accountId: team.id,
    loginAccountId,
    projectId: project.id,
    captureMode: 'normal',
    capturePolicyScopes: [],
  });

  // Only the team restricts at this point, so its name alone is in the context.
  await standIn.update('accounts', team.id, { private_until: 'infinity', private_level: 'read_only' });
  expect(await identify()).toMatchObject({ captureMode: 'read_only', context: { captureAccountNames: ['Team'] } });
  // No level is given, which reads as private. That outdoes the team's read-only mode, so the
  // scope is now the login alone.
  await standIn.update('accounts', loginAccountId, { private_until: 'infinity' });
  expect(await identify()).toMatchObject({ captureMode: 'private', capturePolicyScopes: ['login'] });
  // The joined calls would hold a comma if there were two, and the pattern allows none. So exactly
  // one suspension took place, the one for the login, and the read-only mode before it caused
  // none.
  expect(calls.filter((call) => call.startsWith('agent.suspend')).join()).toMatch(
    /^agent.suspendForLoginPrivateMode[^,]*$/,
  );
});

test('a folder without a project, a project that is gone and a lost membership each have their code', async () => {
  const { standIn, engine, team, project, identify } = await inTeamFolder();
  await identify();
  await mkdir(join(homedir(), 'plain'));
  await expect(engine.nativeAgent.nativeIdentity(join(homedir(), 'plain'))).rejects.toHaveProperty(
    'code',
    'NATIVE_PROJECT_REQUIRED',
  );
  // The folder's link still names the project, so the folder alone does not reveal that it is
  // gone.
  await standIn.remove('projects', project.id);
  await expect(identify()).rejects.toHaveProperty('code', 'NATIVE_PROJECT_UNAVAILABLE');
  // The project is still missing here, yet the lost membership is what gets reported.
  await standIn.update('accounts', team.id, { members: {} });
  await expect(identify()).rejects.toHaveProperty('code', 'NATIVE_ACCOUNT_MISMATCH');
});

// The folder has no link, so its project can come only from the service. A failure on the way must
// not read as "this folder has no project".
test.each([
  ['a sign-in host that fails', '/oauth/token', 503, 'NATIVE_NETWORK_UNAVAILABLE'],
  ['a sign-in host that refuses', '/oauth/token', 403, 'NATIVE_SIGN_IN_REQUIRED'],
  ['a busy service', '/projects/resolve', 429, 'NATIVE_NETWORK_UNAVAILABLE'],
])('%s is told as such, not as a missing project', async (_, path, status, code) => {
  const { standIn, engine } = await inTeamFolder();
  const cwd = join(homedir(), 'plain');
  await mkdir(cwd);
  await standIn.fault({ path, status });
  // With an expired sign-in the token has to be renewed first, which is what brings the first two
  // faults into play.
  await standIn.signIn({ expired: true });
  await expect(engine.nativeAgent.nativeIdentity(cwd)).rejects.toHaveProperty('code', code);
});

test('an identity ends with its folder’s link, and with its sign-in even when the same user returns', async () => {
  const { standIn, engine, cwd, team, project, identify } = await inTeamFolder();
  const identity = await identify();
  // The link now names another project. The request must fail before it is sent, which the last
  // line of this test confirms.
  await writeWorkspaceBinding(cwd, { account_id: team.id, project_id: randomUUID() });
  await expect(identity.request(STATUS, undefined, 'GET')).rejects.toHaveProperty('code', 'NATIVE_PROJECT_CONFLICT');
  // Links are compared by their contents, so putting the old one back makes the same identity hold
  // again.
  await writeWorkspaceBinding(cwd, { account_id: team.id, project_id: project.id });
  expect(await identity.authorizeLiveStop()).toBe(true);

  // The same user comes back, so account and subject match as before. Only the count of sign-outs
  // differs, and that is enough to end the old identity.
  await engine.tokens.signOut();
  await standIn.signIn();
  await engine.tokens.checkNow('test');
  await expect(identity.workflowClient(async () => 'credential').getCredential()).rejects.toHaveProperty(
    'code',
    'NATIVE_SIGN_IN_REQUIRED',
  );
  // The old identity stays ended, while one made after the new sign-in works.
  expect([await identity.authorizeLiveStop(), await (await identify()).authorizeLiveStop()]).toEqual([false, true]);
  expect(await standIn.requests({ path: STATUS })).toEqual([]);
});

test('a question for which no stop waits is not repeated after it', async () => {
  const { standIn, engine, identify } = await inTeamFolder();
  const path = '/account/private-mode';
  // The delay keeps the questions open, and the 503 gives a reason to repeat them. Both are needed
  // for the stop to fall in between.
  await standIn.fault({ path, delayMs: 500, status: 503 });
  const asked = Promise.allSettled([identify(), engine.privateMode.getPrivateMode()]);
  // On a busy machine the first is repeated before the others are made.
  await expect.poll(async () => (await standIn.requests({ path })).length).toBeGreaterThan(2);
  await engine.stop();
  // Cleared after the stop, so that whatever is recorded from here on was sent too late.
  await standIn.clearRequests();
  expect(await asked).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  expect(await standIn.requests()).toEqual([]);
});

test('one request asks the service once, however often it checks', async () => {
  const { standIn, identify } = await inTeamFolder();
  await identify();
  await standIn.clearRequests();
  await withRequestMemo(() => Promise.all([identify(), identify(), identify()]));
  // One for each of the two accounts. Three separate identities would otherwise ask for the same
  // two policies again.
  expect(await standIn.requests({ path: '/account/private-mode' })).toHaveLength(2);
});

test('a request goes to the owning account, follows no redirect, and tells a time-out from a lost network', async () => {
  const { standIn, team, identify } = await inTeamFolder();
  const { request } = await identify();
  const ask = () => request(STATUS, undefined, 'GET');
  expect(await ask()).toMatchObject({ ready: true });
  // The header names the team, which owns the project, and not the account that signed in.
  expect((await standIn.requests({ path: STATUS }))[0]?.headers).toMatchObject({ 'vextal-account-id': team.id });

  await standIn.fault({ path: STATUS, status: 302, headers: { location: '/api/v1/me' }, times: 1 });
  await expect(ask()).rejects.toHaveProperty('code', 'NATIVE_NETWORK_UNAVAILABLE');
  // Promises 1000 bytes and closes the connection, so the reply breaks off after a good status.
  // That must count as a lost network too.
  const brokenOff = { 'content-length': '1000', connection: 'close' };
  await standIn.fault({ path: STATUS, status: 200, headers: brokenOff, times: 1 });
  await expect(ask()).rejects.toHaveProperty('code', 'NATIVE_NETWORK_UNAVAILABLE');
  await standIn.fault({ path: STATUS, delayMs: 5000, times: 1 });
  // Made before the spy is set, so that it is a real signal. It fires after 50 ms, long before the
  // delayed answer at 5000 ms.
  const soon = AbortSignal.timeout(50);
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(soon);
  await expect(ask()).rejects.toMatchObject({ name: 'TimeoutError', message: 'Native metadata request timed out.' });
});
