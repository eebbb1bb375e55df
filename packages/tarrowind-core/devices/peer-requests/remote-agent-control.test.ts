import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { privateModeRemoteText } from '@tarrowind/shared/contracts/workflows/roles/remote-control.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { expect, test, vi } from 'vitest';
import { linkFolder } from '../../agent/service/testing/start-agent.ts';
import { startDevices } from '../testing/start-devices.ts';

const MINUTE = 60_000;
const WAIT = { timeout: 25_000 };

/** A computer with one Codex agent, a phone with access to its folder, and a clock that can be set ahead. */
async function steered() {
  const { codex } = standInAgents();
  const clock = { aheadMs: 0 };
  // Adds the lead at each reading, so a change to `clock.aheadMs` takes effect at once, without a
  // restart.
  const computer = await startDevices({ now: () => Date.now() + clock.aheadMs });
  const agent = await computer.saveCliAgent('codex');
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
  const { phone, project, ask, agent, cwd, turns, standIn, ended } = await steered();
  expect((await phone.ask('catalog')).result).toEqual({
    projects: [
      { id: project, name: 'shop', folder: 'shop', projectId: expect.any(String), revision: expect.any(String) },
    ],
  });
  expect(await ask('catalog')).toMatchObject({
    agents: [{ id: agent.id, availability: 'ready' }],
    taskRead: true,
    featuresState: 'available',
  });

  const { runId } = await ask<{ runId: string }>('start', {
    agentId: agent.id,
    task: 'say: walrus\nrun: echo a > a.txt\nwait: 60',
  });
  // The agent asks before it runs the command. Both the approval's id and its turn are needed for
  // the answer below.
  const { id: approvalId, turnId } = await vi.waitUntil(
    async () => (await ask<{ approval?: { id: string; turnId: string } }>('status', { runId })).approval,
    WAIT,
  );
  // Of the 6 characters of "walrus", the first 3 are skipped, which leaves "rus" and puts the next
  // reading at 6.
  expect(await ask('status', { runId, after: 3 })).toMatchObject({
    state: 'running',
    text: 'rus',
    after: 3,
    next: 6,
    total: 6,
  });
  await ask('approve', { runId, approvalId, turnId, decision: 'allow' });
  await expect.poll(() => existsSync(join(cwd, 'a.txt'))).toBe(true);
  await ask('stop', { runId });

  // Aborted and not completed, because the stop came during `wait: 60`. Allowing the step
  // continued the same turn, so the count stays at 1.
  expect([(await ended(runId)).state, turns()]).toEqual(['aborted', 1]);
  expect(await ask('history', { agentId: agent.id })).toMatchObject({ tasks: [{ runId }] });
  // The relay carried the task and its text, but must hold neither in readable form.
  expect(JSON.stringify(await standIn.read('relay'))).not.toContain('walrus');
});

test('a request whose reply could not be sent is answered without running again', async () => {
  const { phone, project, task, standIn, stopTicking, keepTicking, tick, turns, ended } = await steered();
  await stopTicking();
  const ids = [await phone.send('start', task, { project }), await phone.send('catalog')];
  // Drops two posts, one for each waiting request, so both replies of the first tick are lost
  // after the start has already run.
  await standIn.fault({ method: 'POST', path: '/agent/native/relay', drop: true, times: 2 });
  await tick();
  keepTicking();
  for (const id of ids) expect((await phone.replyTo(id)).ok).toBe(true);
  await ended(ids[0]!);
  // The second delivery was answered from the receipt. Had the start run again, there would be 2
  // turns.
  expect(turns()).toBe(1);
});

test('a request that the app’s end caught before its reply is told as uncertain, and not run again', async () => {
  const before = await steered();
  const { phone, project, task, turns, handlers, engine, ended } = before;
  // Taken before the spy replaces the handler, since the mock calls the real start and would
  // otherwise call itself.
  const start = handlers['agent.local.start'];
  const gone = Promise.withResolvers<void>();
  vi.spyOn(handlers, 'agent.local.start').mockImplementation(async (request) => {
    // Lets the task finish first, so that its turn is counted and only the reply is missing.
    await ended((await start(request)).runId);
    // Resolving with the promise of `stop` makes `gone` settle only when the engine has stopped.
    // The handler does not wait for it.
    gone.resolve(engine.stop());
    // Never settles, so the action has no result and no reply can be stored in its receipt.
    return new Promise(() => {});
  });
  const id = await phone.send('start', task, { project });
  await gone.promise;

  (await before.restart()).keepTicking();
  // After the restart the request is delivered again and meets a receipt without a reply, which is
  // refused and not tried anew.
  expect(await phone.replyTo(id)).toMatchObject({
    ok: false,
    error: 'The previous request outcome is uncertain. Refresh this task; it was not run again.',
  });
  expect(turns()).toBe(1);
});

test('requests that waited too long, or meet a clock that runs ahead, start nothing and hold up nothing', async () => {
  const { phone, project, task, standIn, clock, stopTicking, keepTicking, tick, turns, ask } = await steered();
  await stopTicking();
  for (let sent = 0; sent < 60; sent++) await phone.send('start', task, { project });
  await standIn.switches({ relayDeliversExpired: true });
  // Six minutes is more than these requests live, so the single tick below finds all 60 expired.
  clock.aheadMs = 6 * MINUTE;
  await tick();
  clock.aheadMs = 0;
  keepTicking();
  expect(await ask('history', { agentId: task.agentId })).toMatchObject({ tasks: [] });
  // The only message to the phone answers the history request, which shows that the expired ones
  // neither got a reply nor blocked the queue.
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
  await expect(ask('start', task)).rejects.toThrow(privateModeRemoteText);
  // Private mode hides the project from the catalogue, and the flag tells the phone why the list
  // is empty.
  expect((await phone.ask('catalog')).result).toEqual({ projects: [], privateMode: true });
  await engine.privateMode.setPrivateMode('off');

  const other = (await linkFolder(standIn, 'other')).cwd;
  await handlers['agent.local.save']({ cwd: other, agent, intentId: await service.approvals.createLocalIntent(other) });
  const [elsewhere, here] = [await startTask(agent, 'wait: 60', { cwd: other }), await startTask(agent, 'wait: 60')];
  // A run is looked up within the project that the request names, so knowing its id does not reach
  // into another folder.
  await expect(ask('stop', { runId: elsewhere })).rejects.toThrow('No saved task status is available');
  await devices.remoteSet({ cwd: other, enabled: true });
  await devices.remoteSet({ cwd, enabled: false });
  await expect(ask('stop', { runId: here })).rejects.toThrow('Remote access for this project is unavailable.');

  const again = (await devices.remoteSet({ cwd, enabled: true })).project?.id;
  // Keeps the stop waiting until the phone has been revoked. Only then does `tick` process it.
  await stopTicking();
  await phone.send('stop', { runId: here }, { project: again });
  await devices.revoke({ cwd, deviceId: phone.identity.deviceId });
  await tick();
  // The new id shows that access switched on again is a new grant, and the running task shows that
  // the revoked phone's stop had no effect.
  expect([again === project, (await status(here)).state]).toEqual([false, 'running']);
});

test('after this computer was revoked and paired again, the phone gets answers once it has approved it anew', async () => {
  const { phone, ask, devices, cwd, pair, trust } = await steered();
  await ask('catalog');
  await devices.revoke({ cwd, deviceId: phone.computer.deviceId });
  expect((await devices.status({ cwd })).paired).toBe(false);
  await pair();
  // The computer is paired again at this point, but the phone still lacks approval, which `trust`
  // restores.
  await expect(ask('catalog')).rejects.toThrow('Encrypted device operation rejected.');
  await trust(phone);
  await ask('catalog');
});

test('an agent is saved from afar only as reviewed, by the device that reviewed it, and once', async () => {
  const { ask, project, standIn, trust, handlers, cwd } = await steered();
  const tablet = await startPhone(standIn, 'Tablet');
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
  // Tried before the phone saves, while the review is still unused, so the refusal is due to the
  // device and not to an earlier save.
  expect(await tablet.ask('save', { reviewId }, { project })).toMatchObject({ ok: false, error: expired });
  await ask('save', { reviewId });
  // A review is good for one save. Its second use gets the same sentence as a foreign one.
  await expect(ask('save', { reviewId })).rejects.toThrow(expired);
  expect((await handlers['agent.local.list']({ cwd })).agents.at(-1)).toMatchObject(agent);
});

test('a reply too large for the relay is a refusal, not silence', async () => {
  const { ask, handlers } = await steered();
  // Together 300,000 characters of output in a single result.
  const codingCommands = Array(10).fill({ stdout: 'x'.repeat(30_000) });
  vi.spyOn(handlers, 'agent.status').mockResolvedValue({
    id: 'run',
    state: 'completed',
    text: '',
    results: [],
    codingCommands,
  });
  // The refusal is a short reply of its own, so the phone hears of the problem and does not wait
  // for an answer that cannot be sent.
  await expect(ask('status', { runId: randomUUID() })).rejects.toThrow('too large to read remotely');
});
