import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { StandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { buildWorkspaceServices } from '../../../context/services.ts';
import { startEngine } from '../../../engine/testing/start-engine.ts';
import { startCliAgent } from '../execution/cli/testing/cli-agent.ts';
import { buildAgentServices } from '../services.ts';
import { startModelAgent } from '../testing/start-model-agent.ts';

const USAGE = '/agent/native/sessions/*/usage';

beforeEach(() => {
  const { setTimeout } = globalThis;
  const hurried = (work: () => void, ms = 0, ...more: []) => {
    const isPause = work.name === 'sendAll' || work.name === 'resumeReports';
    return setTimeout(work, isPause ? ms / 1000 : ms, ...more);
  };
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(hurried as typeof setTimeout);
});

const reports = (standIn: StandIn) => standIn.requests({ path: USAGE });
const owed = async () => readdirSync(userConfigPath('native-agent', 'owed-usage'));

test('usage that an outage held up arrives once, though nobody looks at the task', async () => {
  const { perform, standIn, store } = await startCliAgent('codex');
  await standIn.fault({ path: USAGE, status: 503 });
  const { id } = await perform('say: Done.');
  await expect.poll(async () => (await reports(standIn)).length).toBeGreaterThan(2);
  await standIn.clearFaults();
  await standIn.fault({ path: USAGE, loseReply: true, times: 1 });
  const saved = () => store().then((records) => records.read(`run:${id}`));
  await expect.poll(saved).toMatchObject({ snapshot: { cliUsage: { reporting: 'confirmed' } } });
  await expect.poll(owed).toEqual([]);
  const { length } = await reports(standIn);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect([(await reports(standIn)).length, (await standIn.read('usage')).length]).toEqual([length, 1]);
});

test('a task whose usage is still owed makes way for a new one after all others', async () => {
  const { perform, standIn, store } = await startCliAgent('codex');
  await standIn.fault({ path: USAGE, status: 503 });
  const { id } = await perform('say: Done.');
  const records = await store();
  const [next, ...others] = Array.from({ length: 99 }, () => randomUUID());
  await records.write('runs', [id, next, ...others]);
  const newer = await perform('say: Done.');
  expect(await records.read('runs')).toEqual([id, ...others, newer.id]);
  await standIn.clearFaults();
  await expect.poll(owed).toEqual([]);
  expect(await standIn.read('usage')).toHaveLength(2);
});

test('a model’s call that was stopped in an outage is reported after it', async () => {
  const { agentPlaying, startTask, statusWhen, handlers, standIn } = await startModelAgent();
  const runId = await startTask(await agentPlaying('follows-the-task'), 'say: Begun\nwait: 600');
  await statusWhen(runId, ({ text }) => text);
  await standIn.stop();
  await handlers['agent.cancel']({ runId });
  await expect.poll(owed).toHaveLength(1);
  await standIn.start();
  await expect.poll(() => standIn.read('usage')).toMatchObject([{ response_status: 'aborted' }]);
});

test('the next start reports what a quit left behind, though nobody asks for the agent', async () => {
  const { atWork, perform, engine, vault, standIn } = await startCliAgent('codex');
  await standIn.fault({ path: USAGE, status: 503 });
  await perform('say: Done.');
  await atWork('wait: 600');
  await engine.stop();
  await standIn.clearFaults();
  expect(await owed()).toHaveLength(2);

  await startEngine(
    { workspaces: buildWorkspaceServices, agent: buildAgentServices },
    { enableNativeAgent: true, remoteControlSecrets: vault },
  );
  await expect.poll(owed).toEqual([]);
  const statuses = (await standIn.read('usage')).map(({ response_status }) => response_status);
  expect(statuses.sort()).toEqual(['aborted', 'ok']);
});

test('a report that the service refuses is given up after an hour, and not before', async () => {
  const { perform, standIn, log } = await startCliAgent('codex');
  await standIn.fault({ path: USAGE, status: 422 });
  await perform('say: Done.');
  await expect.poll(async () => (await reports(standIn)).length).toBeGreaterThan(2);
  expect(await owed()).toHaveLength(1);
  const elapsed = performance.now.bind(performance);
  vi.spyOn(performance, 'now').mockImplementation(() => elapsed() + 60 * 60_000);
  await expect.poll(owed).toEqual([]);
  expect(log.lines.filter((line) => line.includes('for good'))).toHaveLength(1);
});
