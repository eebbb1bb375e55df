import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { FrozenContext } from '../context/frozen-context.ts';
import { artifactsNamed, runKey, type SavedRun } from '../run/run.ts';
import { linkFolder, startAgent } from '../testing/start-agent.ts';

/**
 * Only Date is faked, so timers and file access go on as usual, and shouldAdvanceTime lets the
 * shifted clock run on with real time. The real clock returns when the test ends, passed or not.
 */
function passTime(ms: number): void {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms, shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
}

/** A model's task whose app died when all was done but the last save. `damage` changes its other records. */
async function interrupted(
  members: Partial<LocalAgentDefinition> = {},
  damage?: (run: SavedRun, store: Awaited<ReturnType<Agent['store']>>) => Promise<unknown>,
) {
  const models = await startModels();
  const before = await startAgent();
  const agent = await before.saveModelAgent(models, 'follows-the-task', members);
  // One tool call and one closing line make two turns with the model, the 2 that recorded turns,
  // requests and usage are compared with below.
  const runId = (await before.ended(await before.startTask(agent, 'tool: vextal_search {"query":"a"}\nsay: done'))).id;
  const store = await before.store();
  // The records are changed after the old engine has stopped and before the new one starts, so
  // neither can overwrite or miss the change.
  const after = await before.restart(async () => {
    const run = (await store.read<SavedRun>(runKey(runId)))!;
    // Only the snapshot goes back to running; the journal, invocation and context records stay,
    // and a resume builds on them.
    Object.assign(run.snapshot, { state: 'running', text: '', results: [] });
    await store.write(runKey(runId), run);
    // Comes last, because a damage may write the run itself and starts from this already
    // interrupted copy.
    await damage?.(run, store);
  });
  const resume = () => after.handlers['agent.local.resume']({ cwd: after.cwd, agentId: agent.id, runId });
  return { ...after, models, agent, runId, resume };
}
type Agent = Awaited<ReturnType<typeof startAgent>>;

test('an interrupted task needs attention, and resuming it repeats no call', async () => {
  const { status, ended, resume, saveAgent, agent, runId, models, standIn } = await interrupted();
  expect(await status(runId)).toMatchObject({
    state: 'needs_attention',
    error: 'Execution was interrupted. Resume this run to reconcile durable operations.',
    recovery: { state: 'available' },
    budgetProgress: { recordedTurns: 2 },
  });
  await saveAgent({ ...agent, paused: true });
  await expect(resume()).rejects.toThrow('This local agent is paused or unavailable');
  await saveAgent(agent);

  await Promise.all([resume(), resume()]);
  expect(await ended(runId)).toMatchObject({ state: 'completed', text: expect.stringContaining('done') });
  await resume();
  // Both counts are still those from before the restart: two model calls and two usage entries. A
  // repeated call would make it three.
  expect([models.requests.length, (await standIn.read('usage')).length]).toEqual([2, 2]);
});

test.each<[string, Parameters<typeof interrupted>[1]]>([
  [
    'uncertain_operation',
    async (run, store) => {
      const key = artifactsNamed(run, 'journal:')[1]!;
      await store.write(key, { ...(await store.read<object>(key)), state: 'pending' });
    },
  ],
  [
    'unknown_usage',
    async (run, store) => {
      const key = artifactsNamed(run, 'invocation:')[0]!;
      await store.write(key, { ...(await store.read<object>(key)), costUsd: null });
    },
  ],
  [
    'context_expired',
    async (run, store) => {
      const key = artifactsNamed(run, 'context-run:')[0]!;
      const frozen = (await store.read<FrozenContext>(key))!;
      // Sets the context 8 days back, 8 × 86,400,000 = 691,200,000 ms, which is too old to resume
      // on.
      frozen.context.bundle.resolved_at = new Date(Date.now() - 8 * 86_400_000).toISOString();
      await store.write(key, { ...frozen, sessionId: null });
    },
  ],
  // As after the user approved another address for it.
  ['connection_changed', (run, store) => store.write(runKey(run.snapshot.id), { ...run, destinations: ['elsewhere'] })],
  [
    'unsaved_notes',
    (run, store) => {
      const note = { operationId: 'a', title: 'Port', content: 'It is 8080.', state: 'queued' } as const;
      return store.write(runKey(run.snapshot.id), { ...run, pendingMemories: [note] });
    },
  ],
])('a task is not resumed with %s, but can be put aside', async (reason, damage) => {
  const { status, resume, handlers, runId } = await interrupted({}, damage);
  // Before anything has looked at the run in the restarted app, cancelling finds no such run.
  // After the status call below, the same cancel goes through, so the order of these lines
  // matters.
  await expect(handlers['agent.cancel']({ runId })).rejects.toHaveProperty('code', 'NATIVE_RUN_UNAVAILABLE');
  expect((await status(runId)).recovery).toEqual({ state: 'review_required', reason });
  await expect(resume()).rejects.toHaveProperty('code', 'NATIVE_CONTINUATION_UNCERTAIN');
  expect(await handlers['agent.cancel']({ runId })).toEqual({ cancelled: true });
  const { state, error } = await status(runId);
  expect([state, error]).toEqual(['aborted', undefined]);
});

test('a task whose tools were changed by an update is offered to be resumed once, not for ever', async () => {
  const { status, ended, resume, runId } = await interrupted({}, async ({ artifacts }, store) => {
    const key = artifacts.find((name) => name.startsWith('journal:'))!;
    const { operation, result, ...entry } = (await store.read<Record<string, object>>(key))!;
    // Set in the operation and its result alike, so the entry agrees with itself and differs only
    // from what the present tools give.
    const digest = 'of-other-tools';
    await store.write(key, { ...entry, operation: { ...operation, digest }, result: { ...result, digest } });
  });
  // The change does not show until the task runs, so a resume is offered first; after that one has
  // failed, no second is.
  expect((await status(runId)).recovery?.state).toBe('available');
  await resume();
  expect(await ended(runId)).toMatchObject({ state: 'needs_attention', error: taskFailures.didNotComplete });
  expect((await status(runId)).recovery).toBeUndefined();
});

test('a task that may no longer note anything is resumed once it may again', async () => {
  const { status, ended, resume, saveAgent, agent, runId } = await interrupted({ memoryMode: 'read-write' });
  await saveAgent({ ...agent, memoryMode: 'read' });
  expect((await status(runId)).recovery).toEqual({ state: 'review_required', reason: 'notes_not_allowed' });
  await expect(resume()).rejects.toHaveProperty('code', 'NATIVE_CONTINUATION_UNCERTAIN');
  await saveAgent(agent);
  // The recovery follows the agent as it is saved now, and the refused resume above has not used
  // it up.
  expect((await status(runId)).recovery?.state).toBe('available');
  await resume();
  expect((await ended(runId)).state).toBe('completed');
});

test('a damaged record costs the lists that one task', async () => {
  const models = await startModels();
  const before = await startAgent();
  const agent = await before.saveModelAgent(models, 'follows-the-task');
  const { id: damaged } = await before.ended(await before.startTask(agent, 'say: one'));
  const { id: sound } = await before.ended(await before.startTask(agent, 'say: two'));
  // Written with other keys, so the app finds the record and cannot open it.
  await before.damage(runKey(damaged));
  const { handlers, cwd, log } = await before.restart();

  for (let poll = 0; poll < 2; poll++) {
    expect((await handlers['agent.local.list']({ cwd })).agents).toMatchObject([{ recentTasks: [{ runId: sound }] }]);
  }
  expect((await handlers['agent.local.history']({ cwd, agentId: agent.id })).tasks).toMatchObject([{ runId: sound }]);
  // Two lists and one history come across the damaged record, yet the log holds a single warning
  // for it.
  expect(log.lines.filter((line) => line.includes(damaged))).toEqual([
    expect.stringMatching(/^warn .* cannot be read/),
  ]);
});

test('a usage report whose reply was lost is confirmed by a later look, and counted once', async () => {
  standInAgents();
  const { standIn, saveCliAgent, startTask, statusWhen, answer, ended, status, handlers, cwd } = await startAgent();
  const runId = await startTask(await saveCliAgent('codex'), 'run: echo a > a.txt');
  await statusWhen(runId, ({ approval }) => approval);
  const usage = `/agent/native/sessions/${(await standIn.read('sessions'))[0]?.id}/usage`;
  await standIn.fault({ path: usage, loseReply: true, times: 1 });
  await answer(runId, 'deny');
  expect((await ended(runId)).cliUsage?.reporting).toBe('unconfirmed');
  expect(await standIn.requests({ path: usage })).toHaveLength(1);

  passTime(30_000);
  expect((await status(runId)).cliUsage?.reporting).toBe('confirmed');
  await status(runId);
  expect([(await standIn.requests({ path: usage })).length, (await standIn.read('usage')).length]).toEqual([2, 1]);
  await expect(handlers['agent.resume']({ runId, cwd })).rejects.toHaveProperty('code', 'NATIVE_CLI_REVIEW');
});

test('a question never comes before the words that led to it', async () => {
  standInAgents();
  const { saveCliAgent, startTask, status, answer } = await startAgent();
  const runId = await startTask(await saveCliAgent('codex'), 'say: walrus\nrun: echo a > a.txt');
  let seen = await status(runId);
  // Polls without a pause to catch the very first status with a question. The statusWhen helper
  // looks only every 20 ms and could miss a moment when the text was not there yet.
  for (; !seen.approval; seen = await status(runId)) await setImmediate();
  expect(seen.text).toBe('walrus');
  await answer(runId, 'deny');
});

test('a run and its question belong to their folder and their turn', async () => {
  standInAgents();
  const { standIn, engine, saveCliAgent, startTask, statusWhen, handlers, cwd } = await startAgent();
  const runId = await startTask(await saveCliAgent('codex'), 'run: echo a > a.txt');
  const { id: approvalId, turnId } = (await statusWhen(runId, ({ approval }) => approval)).approval!;
  expect(engine.nativeAgent.nativeAgentActivity()).toEqual({ running: 0, waiting: 1 });
  const answer = (changes: object) =>
    handlers['agent.approval.answer']({ cwd, runId, approvalId, turnId, decision: 'allow', ...changes });
  const elsewhere = (await linkFolder(standIn, 'other')).cwd;

  for (const changes of [{ cwd: elsewhere }, { cwd: `${cwd}/gone` }, { runId: randomUUID() }]) {
    await expect(answer(changes)).rejects.toHaveProperty('code', 'NATIVE_RUN_UNAVAILABLE');
    await expect(handlers['agent.status']({ cwd, runId, ...changes })).rejects.toHaveProperty(
      'code',
      'NATIVE_RUN_UNAVAILABLE',
    );
  }
  // An answer for another turn does not use up the question: it can still be answered next.
  await expect(answer({ turnId: 'earlier' })).rejects.toThrow('no longer waiting');
  const twice = await Promise.allSettled([answer({}), answer({})]);
  expect(twice.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
});

test('Private mode ends a task at once, and nothing more is written or reported of it', async () => {
  const models = await startModels();
  const { standIn, engine, saveModelAgent, startTask, ended, store, service, cwd } = await startAgent();
  const agent = await saveModelAgent(models, 'follows-the-task');
  const runId = await startTask(agent, 'wait: 60');
  // The mode has to come while the model call is open, so the request must have arrived.
  await expect.poll(() => models.requests.length).toBe(1);
  await engine.privateMode.setPrivateMode('1h');

  expect(await ended(runId)).toMatchObject({ state: 'aborted', error: expect.stringMatching(/^Private mode is on/) });
  // The live status says aborted while the saved run still says running, which shows that the end
  // was not written to disk.
  expect((await (await store()).read<SavedRun>(runKey(runId)))?.snapshot.state).toBe('running');
  expect(await standIn.read('usage')).toEqual([]);
  expect((await service.readiness(cwd)).state).toBe('private-mode');
  await expect(startTask(agent, 'say: no')).rejects.toHaveProperty('code', 'NATIVE_PRIVATE_MODE');
});
