import { fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { privateModeRemoteText } from '@tarrowind/shared/contracts/workflows/roles/agent-control.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { linkFolder } from '../../agent/service/testing/start-agent.ts';
import { DeviceSessions } from '../device-service/device-session.ts';
import { startDevices } from '../testing/start-devices.ts';
import { PeerRequests } from './peer-requests.ts';

const RELAY = '/agent/native/relay';
const MINUTE = 60_000;
const WAIT = { timeout: MINUTE };

/** A computer with one Codex agent, a phone with access to its folder, and a clock that can be set ahead. */
async function steered() {
  const { codex } = standInAgents();
  // Held as an object because `now` reads `aheadMs` at each call, so a test can move the clock
  // after the computer has started.
  const clock = { aheadMs: 0 };
  const computer = await startDevices({ now: () => Date.now() + clock.aheadMs });
  const agent = await computer.saveCliAgent('codex');
  // Counts at the agent's end, so a request that ran twice shows up as 2 even when the phone got
  // only one reply.
  const turns = () => codex.received().filter(({ method }) => method === 'turn/start').length;
  return {
    ...computer,
    ...(await computer.withPhone()),
    clock,
    agent,
    turns,
    task: { agentId: agent.id, task: 'say: done' },
  };
}

test('the phone finds the project, starts a task, reads it, allows a step and stops it', async () => {
  const { phone, project, ask, agent, cwd, turns, standIn, ended, log } = await steered();
  // Without a project the request takes the catalogue path. `toEqual` is exact here: a `cwd` or
  // `loginAccountId` left in the entry would fail the test.
  expect((await phone.ask('catalog')).result).toEqual({
    projects: [
      { id: project, name: 'shop', folder: 'shop', projectId: expect.any(String), revision: expect.any(String) },
    ],
  });
  // The same action through `ask` names the project, so it passes the access checks and the
  // receipt and is answered with the project's agents.
  expect(await ask('catalog')).toMatchObject({
    agents: [{ id: agent.id, availability: 'ready' }],
    taskRead: true,
    featuresState: 'available',
  });

  const { runId } = await ask<{ runId: string }>('start', {
    agentId: agent.id,
    task: 'say: walrus\nrun: echo a > a.txt\nwait: 60',
  });
  // The task pauses at its `run:` step until someone decides, so the status is asked again until
  // it carries an approval.
  const { id: approvalId, turnId } = await vi.waitUntil(
    async () => (await ask<{ approval?: { id: string; turnId: string } }>('status', { runId })).approval,
    WAIT,
  );
  // "walrus" has 6 characters. Reading after 3 leaves "rus", and `next` equals `total` because
  // nothing more has been written.
  expect(await ask('status', { runId, after: 3 })).toMatchObject({
    state: 'running',
    text: 'rus',
    after: 3,
    next: 6,
    total: 6,
  });
  await ask('approve', { runId, approvalId, turnId, decision: 'allow' });
  // The file appears only if the approved command really ran. The `wait: 60` after it keeps the
  // task alive, so that the stop below has something to abort.
  await expect.poll(() => existsSync(join(cwd, 'a.txt'))).toBe(true);
  await ask('stop', { runId });

  expect([(await ended(runId)).state, turns()]).toEqual(['aborted', 1]);
  expect(await ask('history', { agentId: agent.id })).toMatchObject({ tasks: [{ runId }] });
  // Pairs each place where the task's text could be left behind with what it holds: the requests
  // to the service, the files of the user's configuration, the relay and the log.
  const places = [
    ...(await standIn.requests()).map((request) => [request.path, request]),
    ...Object.entries(readFiles(userConfigPath())),
    ['the relay', await standIn.read('relay')],
    ['the log', log.lines],
  ];
  // Like any task, wherever it was started, it asks the service for its project's context.
  expect(places.filter(([, held]) => JSON.stringify(held).includes('walrus')).map(([place]) => place)).toEqual([
    '/api/v1/resolve/v2',
  ]);
});

// The first two faults last for two calls because two replies are due, one for each request sent.
// The last two hit a single fetch, so one call is enough.
test.each([
  ['the reply never reaches the relay', { method: 'POST', path: RELAY, drop: true, times: 2 }],
  ['the relay’s answer to the reply is lost', { method: 'POST', path: RELAY, loseReply: true, times: 2 }],
  ['the relay’s page is lost', { method: 'GET', path: RELAY, loseReply: true, times: 1 }],
  ['the list of devices is lost', { method: 'GET', path: '/agent/native/devices', loseReply: true, times: 1 }],
])('when %s, each request still runs once and is answered once', async (_name, fault) => {
  const { phone, project, task, standIn, stopTicking, tick, turns, ended } = await steered();
  await stopTicking();
  // The start leaves a receipt and must not run again. The catalogue names no project, leaves
  // none, and can simply be worked out anew.
  const ids = [await phone.send('start', task, { project }), await phone.send('catalog')];
  await standIn.fault(fault);
  // The first tick meets the fault and the second has to recover from it.
  await tick();
  await tick();
  for (const id of ids) expect((await phone.replyTo(id)).ok).toBe(true);
  await ended(ids[0]!);
  // One turn for the start, and two messages for the phone, one to each request. A reply that was
  // stored although its answer was lost must not be there a second time.
  expect([turns(), (await standIn.read('relay', { recipient_id: phone.identity.deviceId })).length]).toEqual([1, 2]);
});

test('a request that is processed twice gets its first reply again, and is refused once it says something else', async () => {
  const { phone, project, task, cwd, log, vault, engine, service, stopTicking, turns, ended } = await steered();
  await stopTicking();
  const id = await phone.send('start', task, { project });
  // A second set of sessions over the same directory and vault lets the test call `process` by
  // hand, with the very message that the phone sent.
  const sessions = new DeviceSessions({
    log,
    vault,
    now: Date.now,
    directory: userConfigPath('native-devices'),
    identity: (folder) => engine.nativeAgent.nativeIdentity(folder),
  });
  const parts = { log, sessions, now: Date.now, agent: service, roles: undefined, roots: async () => [] };
  const [session, requests] = [await sessions.open(cwd), new PeerRequests(parts)];
  const message = (await session.client.poll())[0]!;

  const first = await requests.process(session, message);
  // The run takes the id of the request that started it.
  expect(first).toMatchObject({ ok: true, result: { runId: id } });
  await ended(id);
  // Equal down to `observedAt`, since the reply comes from the receipt and is not built again.
  expect(await requests.process(session, message)).toEqual(first);
  // The id is the same, so the receipt is found, but the digest of the request differs. That gives
  // a refusal as a reply, not a failure.
  const payload = { ...(message.payload as object), input: { ...task, task: 'say: something else' } };
  expect(await requests.process(session, { ...message, payload })).toMatchObject({
    ok: false,
    error: 'This request changed or its outcome is uncertain. Refresh the task before retrying.',
  });
  // Here the envelope's id no longer matches the request's, so `process` throws before it looks at
  // any receipt, and nothing is answered.
  await expect(requests.process(session, { ...message, messageId: randomUUID() })).rejects.toThrow(
    'Remote request expired.',
  );
  // The refusal in between did not overwrite the stored reply, and nothing ran again.
  expect([await requests.process(session, message), turns()]).toEqual([first, 1]);
});

test('a start that the relay delivers again runs once, and holds up nothing', async () => {
  const { phone, task, ask, standIn, turns, ended } = await steered();
  const { runId } = await ask<{ runId: string }>('start', task);
  const { recipient_id, envelope } = (await standIn.read('relay', { recipient_id: phone.computer.deviceId }))[0]!;
  // Puts the same envelope into the relay once more under a later cursor, as a second delivery.
  await standIn.seed('relay', { cursor: 2, recipient_id, envelope });
  await ended(runId);
  expect(await ask('history', { agentId: task.agentId })).toMatchObject({ tasks: [{ runId }] });
  // The two messages are the replies to the start and to the history. The repeated delivery adds
  // none.
  expect([turns(), (await standIn.read('relay', { recipient_id: phone.identity.deviceId })).length]).toEqual([1, 2]);
});

test('a request that a kill caught between its receipt and its reply is told as uncertain, and not run again', async () => {
  const { phone, project, task, ask, turns, vault, restart } = await steered();
  // The first poll renews the token, which the doomed engine would keep to itself.
  await ask('catalog');
  // Declared out here because the request is sent inside the callback, while its reply is awaited
  // after the restart.
  let id = '';
  const again = await restart(async () => {
    const program = join(import.meta.dirname, '../testing/dies-before-reply.ts');
    const doomed = fork(program, [JSON.stringify([...vault.secrets])], { execArgv: [] });
    onTestFinished(() => void doomed.kill('SIGKILL'));
    // Listens for the exit before waiting for the message, so that an early death of the process
    // is not missed.
    const exit = once(doomed, 'exit');
    // The phone sends only once the child has reported, so it is the child that takes the request
    // and dies over it.
    await once(doomed, 'message');
    id = await phone.send('start', task, { project });
    // An exit code of null with a signal means that the process was killed and did not end by
    // itself.
    expect(await exit).toEqual([null, 'SIGKILL']);
  });

  again.keepTicking();
  // The receipt was written but holds no reply, so the computer cannot know how far the action
  // came and says so.
  expect(await phone.replyTo(id)).toMatchObject({
    ok: false,
    error: 'The previous request outcome is uncertain. Refresh this task; it was not run again.',
  });
  // The one turn is that of the killed process. A second would mean that the restarted computer
  // ran the request again.
  expect(turns()).toBe(1);
});

test('requests that waited too long, or meet a clock that runs ahead, start nothing and hold up nothing', async () => {
  const { phone, project, task, standIn, clock, stopTicking, keepTicking, tick, turns, ask } = await steered();
  await stopTicking();
  for (let sent = 0; sent < 60; sent++) await phone.send('start', task, { project });
  // The relay is told to hand out expired messages too, so it is the computer that has to turn
  // them down.
  await standIn.switches({ relayDeliversExpired: true });
  // Six minutes ahead, all 60 starts are past their life in one tick. The clock then goes back, so
  // that the history request below is judged by the right time.
  clock.aheadMs = 6 * MINUTE;
  await tick();
  clock.aheadMs = 0;
  keepTicking();
  expect(await ask('history', { agentId: task.agentId })).toMatchObject({ tasks: [] });
  // No turn, and a single message for the phone: the reply to the history. Expired requests are
  // not answered at all.
  expect([turns(), (await standIn.read('relay', { recipient_id: phone.identity.deviceId })).length]).toEqual([0, 1]);
});

test('a phone reaches nothing in Private mode, in another folder, after access is off, or once it is revoked', async () => {
  const {
    phone,
    project,
    ask,
    agent,
    task,
    devices,
    handlers,
    service,
    standIn,
    engine,
    cwd,
    startTask,
    status,
    stopTicking,
    tick,
  } = await steered();
  await engine.privateMode.setPrivateMode('1h');
  // The project is known but private, which gives the text about Private mode and not the one
  // about missing access.
  await expect(ask('start', task)).rejects.toThrow(privateModeRemoteText);
  expect((await phone.ask('catalog')).result).toEqual({ projects: [], privateMode: true });
  await engine.privateMode.setPrivateMode('off');

  const other = (await linkFolder(standIn, 'other')).cwd;
  await handlers['agent.local.save']({ cwd: other, agent, intentId: await service.approvals.createLocalIntent(other) });
  const [elsewhere, here] = [await startTask(agent, 'wait: 60', { cwd: other }), await startTask(agent, 'wait: 60')];
  // The request names the first project, so a run in the other folder is not found through it,
  // although the phone has the right run id.
  await expect(ask('stop', { runId: elsewhere })).rejects.toThrow('No saved task status is available');
  await devices.remoteSet({ cwd: other, enabled: true });
  await devices.remoteSet({ cwd, enabled: false });
  await expect(ask('stop', { runId: here })).rejects.toThrow('Remote access for this project is unavailable.');

  // Switching access on again gives the project a new id, as the comparison below shows, so the
  // old id stays useless.
  const again = (await devices.remoteSet({ cwd, enabled: true })).project?.id;
  // The stop has to wait in the relay while the phone is revoked. With the ticking on, it could be
  // carried out first.
  await stopTicking();
  await phone.send('stop', { runId: here }, { project: again });
  await devices.revoke({ cwd, deviceId: phone.identity.deviceId });
  await tick();
  // Still running: the stop was sent while the phone was approved, but approval counts when the
  // request is processed.
  expect([again === project, (await status(here)).state]).toEqual([false, 'running']);

  await engine.privateMode.setPrivateMode('1h');
  // In Private mode access can still be switched off, but not on.
  expect(await devices.remoteSet({ cwd, enabled: false })).toMatchObject({ enabled: false });
  await expect(devices.remoteSet({ cwd, enabled: true })).rejects.toMatchObject({ code: 'NATIVE_DEVICE_PRIVATE_MODE' });
});

test('after this computer was revoked and paired again, the phone gets answers once it has approved it anew', async () => {
  const { phone, ask, devices, cwd, pair, trust } = await steered();
  await ask('catalog');
  await devices.revoke({ cwd, deviceId: phone.computer.deviceId });
  expect((await devices.status({ cwd })).paired).toBe(false);
  await pair();
  // Pairing alone is not enough. The same request is refused until `trust` has been given again.
  await expect(ask('catalog')).rejects.toThrow('Encrypted device operation rejected.');
  await trust(phone);
  await ask('catalog');
});

test('an agent is saved from afar only as reviewed, by the device that reviewed it, and once', async () => {
  const { ask, project, standIn, trust, handlers, cwd } = await steered();
  const tablet = await startPhone(standIn, 'Tablet');
  // The tablet is trusted as well, so its refusal below can only come from using a review that is
  // not its own.
  await trust(tablet);
  const agent = {
    id: randomUUID(),
    name: 'Remote',
    execution: { kind: 'cli', provider: 'cursor' },
    paused: false,
    maxConcurrentRuns: 1,
    memoryMode: 'read-write',
  };
  const { reviewId } = await ask('prepare', { agent });
  const expired = 'This approval expired or changed. Review the agent again.';
  expect(await tablet.ask('save', { reviewId }, { project })).toMatchObject({ ok: false, error: expired });
  // Works after the tablet's failed attempt, so that attempt did not use up the review. The
  // phone's own second attempt finds it spent.
  await ask('save', { reviewId });
  await expect(ask('save', { reviewId })).rejects.toThrow(expired);
  expect((await handlers['agent.local.list']({ cwd })).agents.at(-1)).toMatchObject(agent);
});

test('a reply too large for the relay is a refusal, not silence, and a status goes without what its commands wrote', async () => {
  const { ask, handlers, agent } = await steered();
  // Ten outputs of 30,000 characters make 300,000, more than one reply may hold.
  const codingCommands = Array(10).fill({ operationId: 'op', stdout: 'x'.repeat(30_000) });
  vi.spyOn(handlers, 'agent.status').mockResolvedValue({
    id: 'run',
    state: 'completed',
    text: '',
    results: [],
    codingCommands,
    recovery: { state: 'review_required', reason: 'connection_changed' },
  });
  expect(await ask('status', { runId: randomUUID() })).toMatchObject({
    state: 'completed',
    // The reason that peers of every version know.
    recovery: { state: 'review_required', reason: 'uncertain_operation' },
    codingCommands: Array(10).fill({ operationId: 'op', stdout: '', truncated: true }),
  });
  // The same commands, now as a history. Nothing is cut from them there, so the size limit turns
  // the reply into a refusal.
  vi.spyOn(handlers, 'agent.local.history').mockResolvedValue({ tasks: codingCommands, nextCursor: null });
  await expect(ask('history', { agentId: agent.id })).rejects.toThrow('too large to read remotely');
});

test('what was answered is not kept, so a long reading does not slow each later step', async () => {
  const { ask, handlers, stopTicking } = await steered();
  vi.spyOn(handlers, 'agent.status').mockResolvedValue({
    id: 'run',
    state: 'running',
    text: 'x'.repeat(24_000),
    results: [],
  });
  // Three replies of 24,000 characters come to 72,000. A file that kept even two would hold 48,000
  // and break the limit of 40,000 below.
  for (let asked = 0; asked < 3; asked++) await ask('status', { runId: randomUUID() });
  await stopTicking();
  const sizes = Object.values(readFiles(userConfigPath('native-devices'))).map(({ length }) => length);
  // The receipt of each holds its one reply.
  expect(Math.max(...sizes)).toBeLessThan(40_000);
});
