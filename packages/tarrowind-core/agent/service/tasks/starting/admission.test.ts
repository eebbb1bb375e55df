import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { RunSnapshot } from '@tarrowind/shared/agent/views/run-status.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { runKey, type SavedRun } from '../../run/run.ts';
import { linkFolder, startAgent } from '../../testing/start-agent.ts';

const budget = { maxTokens: 200_000, maxCostUsd: 1 };

/** With a request for a run without a saved agent. */
async function withModel() {
  const [agent, models] = [await startAgent(), await startModels()];
  const { endpointId, model } = await agent.saveModel(models, 'follows-the-task');
  const selection = { endpointId, model };
  // The changes are spread last, so a case can replace any default field or add one, such as a
  // clientRequestId.
  const start = (changes: object = {}) =>
    agent.handlers['agent.start']({ cwd: agent.cwd, task: 'say: done', models: [selection], budget, ...changes });
  return { ...agent, models, selection, start };
}

test('one request sent twenty times at once is one run, one process and one turn', async () => {
  const { claude } = standInAgents();
  const { standIn, saveCliAgent, startTask, ended } = await startAgent();
  const agent = await saveCliAgent('claude-code');
  const key = { clientRequestId: randomUUID() };
  const ids = await Promise.all(Array.from({ length: 20 }, () => startTask(agent, 'say: once', key)));
  expect(new Set(ids)).toEqual(new Set([key.clientRequestId]));
  expect(await ended(key.clientRequestId)).toMatchObject({ state: 'completed', text: 'once' });

  // The id alone is not enough for a repeat: with another text it is refused, not answered with
  // the first run.
  await expect(startTask(agent, 'say: twice', key)).rejects.toThrow('already used with different input');
  expect(claude.calls().filter((call) => call.includes('--session-id'))).toHaveLength(1);
  expect(await standIn.read('turns')).toHaveLength(1);
});

test('a request that is wrong in any way is refused, and nothing is kept of it', async () => {
  const { start, selection, store, models } = await withModel();
  const withModelOf = (changes: object) => ({ models: [{ ...selection, model: { ...selection.model, ...changes } }] });
  const refusals: [object, string][] = [
    [{ task: ' ' }, 'Invalid native agent request'],
    [{ models: [] }, 'Invalid native agent request'],
    [{ models: Array(5).fill(selection) }, 'Invalid native agent request'],
    [{ cwd: '.' }, 'Invalid workspace'],
    [{ budget: { ...budget, maxTurns: 101 } }, 'Finite token, dollar and turn limits are required'],
    [{ budget: null }, 'Finite token, dollar and turn limits are required'],
    [{ models: [selection, selection], allowMemoryWrites: true }, 'Comparison runs are read-only'],
    [withModelOf({ protocol: 'google-gemini' }), 'Model protocol does not match'],
    [withModelOf({ endpointId: randomUUID() }), 'Model protocol does not match'],
    [{ models: [{ ...selection, endpointId: randomUUID() }] }, 'Endpoint is not configured on this device'],
    [{ localOnly: true }, 'explicitly approved for local inference'],
  ];
  // The changes serve as the assertion's message, so a failure shows which case it was.
  for (const [changes, refusal] of refusals)
    await expect(start(changes), JSON.stringify(changes)).rejects.toThrow(refusal);
  // The null shows that the list of runs was never written, and the empty array that no refused
  // request reached a model.
  expect([await (await store()).read('runs'), models.requests]).toEqual([null, []]);
});

test('a request is the same with its default turns spelled out, and another with any other change', async () => {
  const { start, ended, models } = await withModel();
  const clientRequestId = randomUUID();
  // Sent without maxTurns, the request runs with 8. Spelling out 8 therefore repeats it, while 9
  // makes it a different one.
  expect((await ended((await start({ clientRequestId })).runId)).budgetProgress).toMatchObject({
    limits: { maxTurns: 8 },
    recordedTurns: 1,
  });
  expect(await start({ clientRequestId, budget: { ...budget, maxTurns: 8 } })).toEqual({ runId: clientRequestId });
  await expect(start({ clientRequestId, budget: { ...budget, maxTurns: 9 } })).rejects.toThrow(
    'already used with different input',
  );
  // Three starts under one id led to a single model request.
  expect(models.requests).toHaveLength(1);
});

test('an agent, a working tree and the device each hold only so much', async () => {
  standInAgents();
  const { standIn, cwd, handlers, service, saveCliAgent, saveModelAgent, startTask, ended } = await startAgent({
    settings: { maxConcurrentRuns: 2 },
  });
  // The coder may run 3 tasks, more than the device's 2, so its own limit is not what refuses it
  // below.
  const [coder, thinker] = [
    await saveCliAgent('codex', { maxConcurrentRuns: 3 }),
    await saveModelAgent(await startModels(), 'follows-the-task'),
  ];
  // A start that succeeds yields its run id instead of a code, so the comparison with a code
  // fails.
  const codeOf = (start: Promise<unknown>) => start.catch((error) => error.code);
  const coderIn = async (name: string) => {
    const folder = await linkFolder(standIn, name);
    await handlers['agent.local.save']({
      cwd: folder.cwd,
      agent: coder,
      intentId: await service.approvals.createLocalIntent(folder.cwd),
    });
    return () => startTask(coder, 'wait: 60', { cwd: folder.cwd });
  };
  await mkdir(join(cwd, 'inner'));
  // One folder lies within the working tree that the coder will occupy. The other merely has a
  // name that begins alike, and must not be taken for a part of it.
  const [inside, beside] = [await coderIn('shop/inner'), await coderIn('shop2')];

  const thinking = await startTask(thinker, 'wait: 60');
  // Only one of the device's two slots is taken here, so the refusal comes from the agent's own
  // limit.
  expect(await codeOf(startTask(thinker, 'say: no'))).toBe('NATIVE_AGENT_BUSY');
  await startTask(coder, 'wait: 60');
  // By now both device slots are taken. The inner folder is still refused for its working tree,
  // which shows that this reason is given ahead of the full device.
  expect([await codeOf(inside()), await codeOf(beside())]).toEqual([
    'NATIVE_CLI_WORKSPACE_BUSY',
    'NATIVE_TASK_SLOTS_BUSY',
  ]);
  const { agents, deviceConcurrency } = await handlers['agent.local.list']({ cwd });
  expect([agents.map(({ availability }) => availability), deviceConcurrency]).toEqual([
    ['busy', 'busy'],
    { active: 2, limit: 2 },
  ]);

  // Ending the thinker's task frees a device slot. The start beside the busy tree then succeeds,
  // though the coder is still at work in the first folder.
  await handlers['agent.cancel']({ runId: thinking });
  await ended(thinking);
  await beside();
});

test('tasks that have ended make way for new ones, oldest first, and those that need attention last', async () => {
  const { cwd, handlers, selection, saveAgent, startTask, ended, damage, store: openStore } = await withModel();
  const { endpointId, model } = selection;
  const agent = await saveAgent({ defaultModel: { endpointId, model: model.model }, maxConcurrentRuns: 2 });
  const perform = async () => (await ended(await startTask(agent, 'say: done'))).id;
  const [continued, answered] = [await perform(), await perform()];
  // This task runs on through the whole test and continues the first one, which must therefore be
  // kept although it has ended.
  const atWork = await startTask(agent, 'wait: 600', { continueFromRunId: continued });
  const store = await openStore();
  const saved = (await store.read<SavedRun>(runKey(answered)))!;
  const save = async (state: RunSnapshot['state']) => {
    const id = randomUUID();
    // The copies name no artifacts, so retiring one cannot delete those of the answered task.
    await store.write(runKey(id), { ...saved, artifacts: [], snapshot: { ...saved.snapshot, id, state } });
    return id;
  };
  const [stopped, failed] = [await save('aborted'), await save('error')];
  const toReview = await Promise.all(Array.from({ length: 98 }, () => save('needs_attention')));
  const [oldest, ...others] = toReview.slice(0, 95);
  // The list holds 100 runs: 5 named ones, 94 others and the one at work. Each new task now needs
  // one to go.
  await store.write('runs', [oldest, continued, stopped, answered, failed, ...others, atWork]);
  const longAgo = Array.from({ length: 4096 }, () => randomUUID());
  await store.write('retired-run-ids', longAgo);

  // A task whose record cannot be read must still make way in its turn.
  await damage(runKey(stopped));
  const newer = [await perform(), await perform(), await perform()];
  // Three new tasks displace the stopped, the answered and the failed one, in the order of the
  // list. The oldest stays because it needs attention, and the continued one because of the task
  // at work.
  expect(await store.read('runs')).toEqual([oldest, continued, ...others, atWork, ...newer]);
  // The list of retired ids stays at 4096: three are added at its end and the first three fall
  // off.
  expect(await store.read('retired-run-ids')).toEqual([...longAgo.slice(3), stopped, answered, failed]);
  for (const key of [runKey(answered), ...saved.artifacts]) expect(await store.has(key), key).toBe(false);
  await expect(startTask(agent, 'say: done', { clientRequestId: answered })).rejects.toThrow('was retired');
  // The cursor's own task is retired. Newest first, the last task left that could make way is the
  // continued one, and only the oldest lies beyond it.
  const olderPage = await handlers['agent.local.history']({ cwd, agentId: agent.id, beforeRunId: answered });
  expect(olderPage.tasks.map(({ runId }) => runId)).toEqual([oldest]);

  // Again 100 runs, but apart from the continued task and the one at work, all need attention. So
  // the first of those goes.
  await store.write('runs', [continued, ...toReview, atWork]);
  const newest = await perform();
  expect(await store.read('runs')).toEqual([continued, ...toReview.slice(1), atWork, newest]);
});
