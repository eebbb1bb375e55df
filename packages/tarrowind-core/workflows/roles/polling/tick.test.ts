/*
 * Runs roles end to end against a test service, with test CLIs, a phone and real files in the
 * user's config folder. A test approves a role, changes one thing around it, such as the drive,
 * the service, the credential or the agent, and lets ticks pass. It then judges by the service's
 * request log or by the role's status. Tests that look at idle behaviour let some ticks pass
 * before they start to count, so that the first work of a new role isn't taken for idle traffic.
 */
import { readdirSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { pictureOf } from '@tarrowind/shared/testing/folder-picture.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type StartedWorkflows, startWorkflows, WAIT } from '../../testing/start-workflows.ts';
import type { RoleGrant } from '../grants/grant.ts';
import { grantKey } from '../grants/grant-store.ts';

/**
 * What an idle role asks for when it looks for work. A fault aimed at it hits polling and leaves
 * other requests alone.
 */
const INBOX = { method: 'GET', path: '/workflow-executors' };

/** As if the folder's one role had been approved earlier. */
async function expireIn({ deviceService, cwd, roleStatus }: StartedWorkflows, minutes: number): Promise<string> {
  const session = await deviceService.workflowSession(cwd);
  const [store, key] = [session.crypto.persistence, grantKey(session)];
  const credentialExpiresAt = new Date(Date.now() + minutes * 60_000).toISOString();
  // Changes the expiry in this device's store alone; the service isn't told. Negative minutes give
  // a credential that has already run out: -1 puts its end one minute ago.
  await store.write(key, { ...(await store.read<RoleGrant>(key)), credentialExpiresAt });
  // Whoever looks at a role has the next tick look too.
  await roleStatus();
  return credentialExpiresAt;
}

test('an idle role starts no process and writes nothing', async () => {
  const { approveRole, clis, someTicks } = await startWorkflows();
  await approveRole({ agent: 'codex' });
  await someTicks();
  // The log's length shows whether the CLI was used, the pictures whether either store changed.
  const traces = () => [
    clis.codex.log().length,
    ...['native-agent', 'native-devices'].map((store) => pictureOf(userConfigPath(store))),
  ];
  const before = traces();
  // Beyond the time for which a CLI's answer counts as recent.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 20_000, shouldAdvanceTime: true });
  // Only Date is faked, so timers still fire by themselves. It is restored even if an expectation
  // fails, or later tests would run with a shifted date.
  onTestFinished(() => void vi.useRealTimers());
  await someTicks();
  expect(traces()).toEqual(before);
});

test('an idle role only has its inbox read, and what comes is claimed only if the role may work now', async () => {
  const { approveRole, standIn, someTicks, phone, setPrivateMode, roleStatus } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  await someTicks();
  // Cleared once the first ticks are over, so that only idle traffic is left in the log.
  await standIn.clearRequests();
  await someTicks();
  const asked = (await standIn.requests()).map(({ method, path }) => `${method} ${path.replace('/api/v1', '')}`);
  // A set, because the number of ticks is left open and only the kinds of request matter.
  expect(new Set(asked)).toEqual(new Set(['GET /workflow-executors', 'GET /agent/native/relay']));

  // At the service alone, so that the app can't know of it.
  await setPrivateMode(true);
  const stage = await phone.startStage(role, { task: 'say: At last.' });
  await someTicks();
  // The wildcard covers every request about a single handoff, so an empty list shows that no claim
  // was even tried.
  expect(await standIn.requests({ path: '/workflow-handoffs/*' })).toEqual([]);
  await setPrivateMode(false);
  // Has the next tick look at the role again; the waiting stage is then done without being sent a
  // second time.
  await roleStatus();
  expect((await stage.result()).text).toBe('At last.');
});

test('a folder on a silent drive keeps its role, and keeps no other folder waiting', async () => {
  const { approveRole, roleStatus, someTicks, stopTicking, keepTicking, phone, cwd } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  // With ticking stopped, no tick can use up the look that roleStatus asks for before the drive
  // falls silent.
  await stopTicking();
  // Has the next tick look at the whole folder.
  await roleStatus();
  const { end } = silence(cwd);
  keepTicking();
  await someTicks();
  end();
  // A finished stage shows that the role is polled again without a retry by the user.
  expect((await (await phone.startStage(role, { task: 'say: Back.' })).result()).text).toBe('Back.');
});

test('a stage outlives a pause of its drive that begins during a tick', async () => {
  const { approveRole, phone, roleStatus, roleStatusWhen, someTicks, deviceService, cwd } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  await phone.startStage(role, { task: 'wait: 600' });
  await roleStatusWhen(role.approvalId, ({ activity }) => activity[0]?.phase === 'executing');
  const open = deviceService.workflowSession.bind(deviceService);
  // Only the next call is wrapped: it silences the drive once the tick has begun, and ends the
  // silence when that call settles, failed or not. Later calls reach the real method, which was
  // bound before the spy replaced it.
  const opened = vi.spyOn(deviceService, 'workflowSession').mockImplementationOnce((path) => {
    const { end } = silence(cwd);
    return open(path).finally(end);
  });
  await someTicks();
  // Proves that the pause did hit this call; otherwise the test could pass without a failure to
  // outlive.
  await expect(opened.mock.results[0]?.value).rejects.toThrow('does not answer');
  expect(await roleStatus()).toMatchObject({ state: 'working', activity: [{ phase: 'executing' }] });
});

test('a folder is left alone until it has a role, and again once this device is revoked', async () => {
  const { approveRole, someTicks, deviceService, devices, standIn, cwd } = await startWorkflows();
  await someTicks();
  const opened = vi.spyOn(deviceService, 'workflowSession');
  await someTicks();
  expect(opened).not.toHaveBeenCalled();

  expect((await approveRole({ agent: 'codex' })).executorId).toBeDefined();
  const { identity } = await devices.status({ cwd });
  await standIn.update('devices', identity!.deviceId, { revoked_at: new Date().toISOString() });
  // Without this the device could go on with a session from before the revocation.
  deviceService.invalidateSession();
  await someTicks();
  // The first ticks after the revocation may still open the folder to find out about it. Only the
  // later ones must leave it alone.
  opened.mockClear();
  await someTicks();
  expect(opened).not.toHaveBeenCalled();
});

test('a credential until revoked is refreshed in its last half hour; while that fails for minutes, its role works on', async () => {
  const computer = await startWorkflows();
  const { approveRole, standIn, someTicks, phone, roleStatus, roleStatusWhen } = computer;
  const role = await approveRole({ agent: 'codex', approvalLifetime: 'until_revoked' });
  // 35 minutes lie outside the last 30, so no refresh may be sent yet; the 29 used below lie
  // inside.
  await expireIn(computer, 35);
  await someTicks();
  const refreshes = async () => (await standIn.requests({ path: '/workflow-executors/credential/refresh' })).length;
  expect(await refreshes()).toBe(0);

  const soon = await expireIn(computer, 29);
  // A changed expiry is the sign that the refresh succeeded and was saved.
  await roleStatusWhen(role.approvalId, ({ credentialExpiresAt }) => credentialExpiresAt !== soon);
  await phone.startStage(role, { task: 'wait: 600' });
  await roleStatusWhen(role.approvalId, ({ activity }) => activity[0]?.phase === 'executing');
  await standIn.fault({ path: '/workflow-executors/credential/refresh', status: 503 });
  // The successful refresh has moved the expiry away, so it is brought back into the last half
  // hour. The stage is already running by now, so the failures meet a role at work.
  await expireIn(computer, 29);
  // Bound before the spy replaces it, or the mock would call itself.
  const elapsed = performance.now.bind(performance);
  // Each round waits for one more refresh request, then sets the clock 100, 200 and at last 300
  // seconds ahead, so five minutes of failures pass quickly. The refresh that succeeded counts
  // too, which is why the first round waits for more than one.
  for (const tries of [1, 2, 3]) {
    await vi.waitUntil(async () => (await refreshes()) > tries, WAIT);
    vi.spyOn(performance, 'now').mockImplementation(() => elapsed() + tries * 100_000);
  }
  await someTicks();
  expect(await roleStatus()).toMatchObject({ state: 'working', activity: [{ phase: 'executing' }] });
});

test('a role for a day ends with its credential', async () => {
  const computer = await startWorkflows();
  const { approveRole, standIn, someTicks, roleStatus, devices, cwd } = computer;
  await approveRole({ agent: 'codex', approvalLifetime: '24_hours' });
  const attentionSince = await expireIn(computer, -1);
  await someTicks();
  await standIn.clearRequests();
  await someTicks();

  // The wildcard takes in both the inbox and the refresh: a role for 24 hours is never due for
  // one, and after its end its inbox isn't read either.
  expect(await standIn.requests({ path: '/workflow-executors*' })).toEqual([]);
  // attentionSince is the moment of expiry itself, not the later one at which a tick noticed it.
  expect(await roleStatus()).toMatchObject({
    roles: [{ attentionReason: 'credential_expired', attentionSince }],
    configurations: [],
  });
  // A retry can't revive the role: releaseRole refuses with this code when the grant is no longer
  // in force.
  await expect(devices.workflowRetry({ cwd })).rejects.toHaveProperty('code', 'NATIVE_WORKFLOW_ACCESS_EXPIRED');
});

test('an outage is tried again; a refusal holds the role until the user retries', async () => {
  const { approveRole, standIn, someTicks, roleStatus, roleStatusWhen, devices, cwd, phone } = await startWorkflows();
  const role = await approveRole({ agent: 'codex' });
  await standIn.clearRequests();
  await standIn.fault({ ...INBOX, status: 503, times: 2 });
  // Or an idle role would be looked at in ten seconds.
  await roleStatus();
  // The statuses must show two failures directly followed by a success, so the role got over the
  // outage by itself.
  const hasRecovered = async () =>
    /503,503,200/.test((await standIn.requests(INBOX)).map(({ status }) => status).join());
  await vi.waitUntil(hasRecovered, WAIT);
  expect(await roleStatus()).toMatchObject({ state: 'ready' });

  // Without times the fault lasts until clearFaults, and the role must stay held even after that.
  await standIn.fault({ ...INBOX, status: 403 });
  await roleStatusWhen(role.approvalId, ({ roles }) => roles?.[0]?.attentionReason === 'access_refused');
  await standIn.clearFaults();
  await devices.remoteSet({ cwd, enabled: false });
  // A held role is missing from the configurations the phone sees, although its agent is still
  // named.
  expect(await phone.ask('workflow_status', {})).toMatchObject({
    result: { configurations: [], selectionAgents: [{ id: role.agentId }] },
  });
  const stage = await phone.startStage(role, { task: 'say: At last.' });
  await someTicks();
  // No lease means that the stage is unclaimed, although the service answers normally again.
  expect((await stage.state()).handoff.lease_id).toBeNull();
  await devices.workflowRetry({ cwd });
  expect((await stage.result()).text).toBe('At last.');
});

test('an overloaded service is asked for roles less often than a sound one, also if only their inbox is', async () => {
  const { approveRole, standIn, someTicks, roleStatus } = await startWorkflows();
  await approveRole({ agent: 'codex' });
  const asked = async () => {
    await standIn.clearRequests();
    for (let time = 0; time < 3; time++) await someTicks();
    // Relay requests are left out, since the role's own requests are what should become fewer.
    return (await standIn.requests()).filter(({ path }) => !path.endsWith('/relay')).length;
  };
  await someTicks();
  const usually = await asked();
  await standIn.fault({ ...INBOX, status: 503, times: 1 });
  // One lost request must not slow polling down: three rounds still have to bring at least three
  // requests.
  expect(await asked(), 'after one lost request').toBeGreaterThan(2);
  // The first fault has no path and so hits any request, the second only the inbox. Either must
  // bring fewer requests than usual.
  for (const fault of [{ status: 429 }, { ...INBOX, status: 500 }]) {
    await standIn.fault(fault);
    expect(await asked(), JSON.stringify(fault)).toBeLessThan(usually);
    await standIn.clearFaults();
    // Has the role looked at again, so that the next fault doesn't start from the slower pace of
    // the last one.
    await roleStatus();
    await someTicks();
  }
});

test('a changed agent holds its own role and no other', async () => {
  const { approveRole, saveCliAgent, saveAgent, roleStatusWhen, roleStatus, phone } = await startWorkflows();
  const agent = await saveCliAgent('codex');
  const [changed, other] = [await approveRole({ agent }), await approveRole()];
  await saveAgent({ ...agent, memoryMode: 'read-write' });
  await roleStatusWhen(changed.approvalId, ({ roles }) => roles?.[0]?.attentionSince);
  // One held role is enough for the folder to need attention, yet the other one is still offered.
  expect(await roleStatus()).toMatchObject({
    state: 'needs_attention',
    configurations: [{ approvalId: other.approvalId }],
  });

  await phone.startStage(other, { task: 'wait: 600' });
  await roleStatusWhen(other.approvalId, ({ activity }) => activity[0]?.phase === 'executing');
  // Work in progress goes before attention in the folder's state, while each role keeps its own.
  expect(await roleStatus()).toMatchObject({
    state: 'working',
    roles: [{ state: 'needs_attention', attentionReason: 'setup_changed' }, { state: 'working' }],
  });
});

test('a role whose agent is paused or whose phone was revoked names its setup as the cause, also when it is retried', async () => {
  const { approveRole, saveCliAgent, saveAgent, standIn, phone, roleStatusWhen, devices, cwd } = await startWorkflows();
  const agent = await saveCliAgent('codex');
  const [ofAgent, ofPhone] = [await approveRole({ agent }), await approveRole()];
  // Waits until the given role is held, checks that a retry of it is refused, and gives the
  // reasons of all roles in the order they are listed.
  const heldFor = async ({ approvalId }: typeof ofAgent) => {
    const { roles } = await roleStatusWhen(approvalId, ({ roles }) =>
      roles?.some(({ id, attentionSince }) => id === approvalId && attentionSince),
    );
    await expect(devices.workflowRetry({ cwd, approvalId })).rejects.toHaveProperty(
      'code',
      'NATIVE_WORKFLOW_SETUP_CHANGED',
    );
    return roles!.map(({ attentionReason }) => attentionReason);
  };
  await saveAgent({ ...agent, paused: true });
  // The undefined in second place shows that a paused agent leaves the other role alone.
  expect(await heldFor(ofAgent)).toEqual(['setup_changed', undefined]);
  await standIn.update('devices', phone.identity.deviceId, { revoked_at: new Date().toISOString() });
  // Both roles belong to the phone, so its revocation holds the second one too, while the first
  // was held already.
  expect(await heldFor(ofPhone)).toEqual(['setup_changed', 'setup_changed']);
});

test('whoever retries a role whose agent lies in a damaged file is told so', async () => {
  const { approveRole, devices, cwd } = await startWorkflows();
  await approveRole();
  const folder = userConfigPath('native-agent');
  // Cut to nine bytes, the files are still there but no longer readable, which is a different case
  // from an agent that was deleted.
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }))
    if (name.endsWith('.json')) truncateSync(join(folder, name), 9);
  // The storage has a code of its own, so the user isn't told that the setup has changed.
  await expect(devices.workflowRetry({ cwd })).rejects.toHaveProperty('code', 'NATIVE_DEVICE_STORAGE_UNREADABLE');
});

test('in private mode nothing is set up, but a role can still be seen and disabled', async () => {
  const { approveRole, setPrivateMode, devices, cwd, roleStatus } = await startWorkflows();
  await approveRole({ agent: 'codex' });
  await setPrivateMode(true);

  await expect(devices.workflowChoices({ cwd })).rejects.toHaveProperty('code', 'NATIVE_DEVICE_PRIVATE_MODE');
  // Private mode doesn't remove the role: it leaves the configurations and is listed as held.
  expect(await roleStatus()).toMatchObject({ configurations: [], roles: [{ attentionReason: 'private_mode' }] });
  expect(await devices.workflowDisable({ cwd })).toMatchObject({ state: 'disabled' });
});

test('without remote access a phone sees only that its own roles stand', async () => {
  const { approveRole, devices, cwd, phone, vault, roleStatus } = await startWorkflows();
  const { approvalId } = await approveRole({ agent: 'codex' });
  await devices.remoteSet({ cwd, enabled: false });
  const watched = await phone.ask('workflow_status', {});
  expect(watched).toMatchObject({ ok: true, result: { peerChat: false, configurations: [{ approvalId }] } });
  // The phone may know that its role stands, but not where the folder lies.
  expect(JSON.stringify(watched)).not.toContain(cwd);

  // Takes only the role credentials out of the vault; the stored grant stays, so the role is still
  // listed but can't work.
  for (const name of vault.secrets.keys())
    if (name.startsWith('native-workflow:credential:')) vault.secrets.delete(name);
  expect(await phone.ask('workflow_status', {})).toMatchObject({ ok: false });
  expect(await roleStatus()).toMatchObject({ state: 'needs_attention' });
});
