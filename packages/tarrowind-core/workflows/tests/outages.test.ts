import { setTimeout as sleep } from 'node:timers/promises';
import type { PhoneStage } from '@tarrowind/stand-ins/phone/stages.ts';
import { type Fault, Traffic } from '@tarrowind/stand-ins/service/control/traffic.ts';
import { expect, test, vi } from 'vitest';
import { git } from '../../agent/coding/testing/repository.ts';
import { startWorkflows, WAIT } from '../testing/start-workflows.ts';

const SPEED = vi.hoisted(() => 50);
// What waits for the service does so for whole seconds.
vi.mock('node:timers/promises', async (original) => {
  const timers = await original<typeof import('node:timers/promises')>();
  const setTimeout = (ms: number, ...more: []) => timers.setTimeout(ms < 1000 ? ms : ms / SPEED, ...more);
  return { ...timers, setTimeout };
});

const SEARCH = 'tool: vextal_search {"query":"tides"}';

const SAID = expect.stringMatching(/Done\.$/);
const RESULT = { text: SAID, output: { passed: true } };

async function delivered(stages: PhoneStage[]): Promise<void> {
  const states = () => Promise.all(stages.map((stage) => stage.state()));
  await vi.waitUntil(async () => (await states()).every(({ handoff }) => handoff.output), WAIT);
}

test.each([
  ['is turned down', { status: 503 }],
  ['loses its reply', { loseReply: true }],
])('tasks and stages end as ever, though each request to the service at first %s', async (_, fault) => {
  // However busy this machine is, a person's patience with the service must not end here.
  const now = performance.now.bind(performance);
  vi.spyOn(performance, 'now').mockImplementation(() => now() / SPEED);
  const computer = await startWorkflows();
  const { cwd, standIn, models, ended } = computer;
  git(cwd, 'init');
  git(cwd, 'commit', '--allow-empty', '-m', 'Begin');
  const model = await computer.saveModelAgent(models, 'follows-the-task');
  const codex = await computer.saveCliAgent('codex');
  // A person hears of an outage, and presses again.
  const insist = <T>(press: () => Promise<T>) => vi.waitFor(press, WAIT);
  const perform = (agent: { id: string }, task: string) => insist(() => computer.startTask(agent, task));

  const persona = { capabilities: ['reasoning', 'agent_chat'] };
  const roles = [await computer.approveRole({ persona }), await computer.approveRole({ persona, agent: 'codex' })];
  const task = `${SEARCH}\ntool: list_agents {}\nsay: Done.`;
  const stages = await Promise.all(roles.map((role) => computer.phone.startStage(role, { task })));
  // Nothing tells whether an edit may be claimed again; and a role that fails to look for work is held in the end.
  for (const path of ['/edit-guard', '/workflow-executors', '/agent/native/devices'])
    await standIn.fault({ path, delayMs: 0 });
  await standIn.fault({ ...fault, everyOther: true });
  await delivered(stages);
  const ofModel = await perform(model, `${SEARCH}\nwrite: a.txt = a\nsay: Done.`);
  for (const _question of ['folder', 'edit']) await insist(() => computer.answer(ofModel, 'allow'));
  const done = { state: 'completed', text: SAID, memory: { searches: 1 } };
  expect(await ended(ofModel)).toMatchObject({ ...done, savedFiles: [{ path: 'a.txt' }] });
  const ofCodex = await perform(codex, `${SEARCH}\nsay: Done.`);
  expect(await ended(ofCodex)).toMatchObject(done);

  await standIn.clearFaults();
  for (const stage of stages)
    expect(await stage.result()).toMatchObject({
      ...RESULT,
      text: expect.stringMatching(/"activeMemberIds".*Done\.$/s),
    });
  const reported = new Set((await standIn.read('usage')).map(({ id }) => id));
  // Nobody waits for a coding agent's report, which is sent again later.
  const others = (await standIn.read('turns')).filter(({ run_id }) => run_id !== ofCodex);
  expect(others.filter(({ id }) => !reported.has(id))).toEqual([]);
});

test('a coding agent and a model that are at work outlive three minutes without a reply', async () => {
  const { approveRole, phone, standIn } = await startWorkflows();
  const stages: PhoneStage[] = [];
  for (const [agent, pauses] of [
    ['codex', 4],
    ['model', 2],
  ] as const) {
    const role = await approveRole({ agent });
    stages.push(await phone.startStage(role, { task: `${'wait: 0.9\n'.repeat(pauses)}say: Done.` }));
    await vi.waitUntil(async () => (await standIn.read('turns')).length === stages.length, WAIT);
  }
  await standIn.stop();
  const now = performance.now.bind(performance);
  const began = now();
  vi.spyOn(performance, 'now').mockImplementation(() => began + (now() - began) * SPEED);
  await vi.waitUntil(() => performance.now() - began > 200_000, WAIT);
  await standIn.start();
  await delivered(stages);
  for (const stage of stages) expect(await stage.result()).toMatchObject(RESULT);
  expect(await standIn.read('turns')).toHaveLength(2);
});

test('an outage that begins while a coding agent’s work is prepared, or as the agent starts, costs no answer', async () => {
  // No answer from before the outage serves during it.
  const settings = { checkFreshMs: 0 };
  const { standIn, projectId, phone, taskPids, ended, ...computer } = await startWorkflows({ settings });
  await standIn.seed('documents', { project_id: projectId, kind: 'memory', title: 'Tides', body: 'They turn.' });
  const [role, agent] = [await computer.approveRole({ agent: 'codex' }), await computer.saveCliAgent('claude-code')];
  let outage: { after: string; fault: Fault } | undefined;
  const { pass } = Traffic.prototype;
  vi.spyOn(Traffic.prototype, 'pass').mockImplementation(async function (this: Traffic, call, answer) {
    const reply = await pass.call(this, call, answer);
    if (outage && call.path.endsWith(outage.after)) {
      this.addFault(outage.fault);
      outage = undefined;
    }
    return reply;
  });

  const task = 'say: Tides turn.';
  const stage = async () => {
    const started = await phone.startStage(role, { task });
    // Or the role would be looked at ten seconds after the last outage.
    await computer.roleStatus();
    return started.result();
  };
  const ownTask = async () => ended(await computer.startTask(agent, task));
  const untilAsked = (cli: 'codex' | 'claude') => () => vi.waitUntil(() => taskPids(cli).length, WAIT);
  // For most of one, the client itself tries again.
  const aSecond = () => sleep(999);
  const aPage = { status: 404, headers: { 'content-type': 'text/html' } };
  for (const [work, after, fault, passes] of [
    [stage, '/turns', { drop: true }, untilAsked('codex')],
    [stage, '/resolve/v2', aPage, aSecond],
    [ownTask, '/turns', { drop: true }, untilAsked('claude')],
    [ownTask, '/resolve/v2', { drop: true }, aSecond],
  ] as const) {
    outage = { after, fault };
    const answer = work();
    await vi.waitUntil(() => !outage, WAIT);
    await passes();
    await standIn.clearFaults();
    expect(await answer).toMatchObject({ text: 'Tides turn.' });
  }
});
