import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { utimes } from 'node:fs/promises';
import { within } from '@tarrowind/shared/async/within.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { StandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { buildWorkspaceServices } from '../../../context/services.ts';
import { startEngine } from '../../../control-room/testing/start-engine.ts';
import { SOON_MS } from '../../outages.ts';
import { startCliAgent } from '../execution/cli/testing/cli-agent.ts';
import { buildAgentServices } from '../services.ts';
import { startModelAgent } from '../testing/start-model-agent.ts';

const USAGE = '/agent/native/sessions/*/usage';

beforeEach(() => {
  // The real timer is taken before the spy replaces it; otherwise the shortened one would call
  // itself without end.
  const { setTimeout } = globalThis;
  const hurried = (work: () => void, ms = 0, ...more: []) => {
    // Retry timers are recognised by the name of their function, so renaming sendAll in OwedUsage
    // would bring back its full pauses. With the name, the first pause of 10,000 ms becomes 10 ms,
    // and the longest, 900,000 ms, becomes 900 ms.
    const isPause = work.name === 'sendAll' || work.name === 'resumeReports' || ms === SOON_MS;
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
  // More than two requests prove that the retries go on by themselves, as nothing here asks for
  // the task's status.
  await expect.poll(async () => (await reports(standIn)).length).toBeGreaterThan(2);
  await standIn.clearFaults();
  // One reply is lost after the outage, so the sender has to repeat a report that may already have
  // arrived.
  await standIn.fault({ path: USAGE, loseReply: true, times: 1 });
  const saved = () => store().then((records) => records.read(`run:${id}`));
  await expect.poll(saved).toMatchObject({ snapshot: { cliUsage: { reporting: 'confirmed' } } });
  await expect.poll(owed).toEqual([]);
  // The count is taken once no note is left. Half a second later it must be unchanged, and the
  // repeated report must stand as a single usage record.
  const { length } = await reports(standIn);
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect([(await reports(standIn)).length, (await standIn.read('usage')).length]).toEqual([length, 1]);
});

test('a task whose usage is still owed makes way for a new one after all others', async () => {
  const { perform, standIn, store } = await startCliAgent('codex');
  await standIn.fault({ path: USAGE, status: 503 });
  const { id } = await perform('say: Done.');
  const records = await store();
  // With the finished task these make 100 entries, so the next task pushes one out. The owing task
  // is first in line, yet the entry after it has to go: 1 + 98 + 1 is 100 again.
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
  // Text has to be there before the service stops, or there would be no begun call to report.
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
  // One note is for the finished task, the other for the one that the stop interrupted.
  expect(await owed()).toHaveLength(2);

  await startEngine(
    { workspaces: buildWorkspaceServices, agent: buildAgentServices },
    { enableNativeAgent: true, remoteControlSecrets: vault },
  );
  await expect.poll(owed).toEqual([]);
  // Sorted because the notes are sent in the order of the folder listing, which says nothing about
  // which task came first.
  const statuses = (await standIn.read('usage')).map(({ response_status }) => response_status);
  expect(statuses.sort()).toEqual(['aborted', 'ok']);
});

test('a quit waits for no report that a silent network swallows', async () => {
  const { agentPlaying, startTask, statusWhen, handlers, standIn, restart } = await startModelAgent();
  const runId = await startTask(await agentPlaying('follows-the-task'), 'say: Begun\nwait: 600');
  await statusWhen(runId, ({ text }) => text);
  // Requests hang for ten minutes instead of failing, so a stop that waited for the report would
  // overrun its 20 seconds.
  await standIn.fault({ delayMs: 600_000 });
  await handlers['agent.cancel']({ runId });
  const { engine } = await within(
    20_000,
    restart(() => standIn.clearRequests()),
  );
  expect(await owed()).toHaveLength(1);
  // Waits until the restarted engine has a request hanging too, so that the second stop is tested
  // under the same condition.
  await expect.poll(() => standIn.requests({ path: '/projects/resolve' })).not.toEqual([]);
  await within(20_000, engine.stop());
});

test('a report that can never be sent is given up after a week, and not before', async () => {
  const { perform, standIn, log } = await startCliAgent('codex');
  await standIn.fault({ path: USAGE, status: 422 });
  await perform('say: Done.');
  await expect.poll(async () => (await reports(standIn)).length).toBeGreaterThan(2);
  const [name = ''] = await owed();
  // A note's age is read from its modification time, so setting that back a week is enough. Until
  // then the note has outlived several refusals, which covers the other half of the test.
  const then = new Date(Date.now() - 7 * 24 * 60 * 60_000);
  await utimes(userConfigPath('native-agent', 'owed-usage', name), then, then);
  await expect.poll(owed).toEqual([]);
  expect(log.lines.filter((line) => line.includes('given up'))).toHaveLength(1);
});
