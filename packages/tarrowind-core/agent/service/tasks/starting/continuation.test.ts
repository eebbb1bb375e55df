import { randomUUID } from 'node:crypto';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import type { Play } from '@tarrowind/stand-ins/models/reply.ts';
import { PROTOCOLS, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { followUpKey } from '../../records/continuable.ts';
import { runKey, type SavedRun } from '../../run/run.ts';
import { startAgent } from '../../testing/start-agent.ts';
import { startModelAgent } from '../../testing/start-model-agent.ts';

/**
 * Gives a refusal's code, or its message when it has no code. A start that unexpectedly succeeds
 * yields its run id, which then fails the comparison.
 */
const codeOf = (start: Promise<unknown>) => start.catch((error) => error.code ?? error.message);

test('a CLI’s task is followed up after a restart in the same conversation, and only once', async () => {
  const { codex } = standInAgents();
  const before = await startAgent();
  const agent = await before.saveCliAgent('codex');
  const first = await before.startTask(agent, 'say: one');
  await before.ended(first);

  // After the restart, what the follow-up needs has to come from the saved records.
  const { startTask, ended, status, store } = await before.restart();
  expect((await status(first)).localTask?.canContinue).toBe(true);
  // The request id is fixed so that the identical start can be sent again below.
  const followUp = { continueFromRunId: first, clientRequestId: randomUUID() };
  const second = await ended(await startTask(agent, 'say: two', followUp));
  expect(second).toMatchObject({
    state: 'completed',
    text: 'two',
    localTask: { continueFromRunId: first, conversationRootId: first },
  });
  const threadId = (await (await store()).read<SavedRun>(runKey(first)))?.cli?.sessionId;
  // Matching against a list of one also proves that the CLI was asked to resume exactly once, and
  // with the saved session's id.
  expect(codex.received().filter(({ method }) => method === 'thread/resume')).toMatchObject([{ params: { threadId } }]);

  // The same request id returns the same run. The next line asks without that id, so it would be a
  // second child of the same parent and is refused as a fork.
  expect(await startTask(agent, 'say: two', followUp)).toBe(second.id);
  expect(await codeOf(startTask(agent, 'say: fork', { continueFromRunId: first }))).toBe('NATIVE_CONTINUATION_FORK');
  expect((await status(first)).localTask?.canContinue).toBe(false);
});

test('a CLI’s conversation goes on after turns that it did not finish, or that never reached it', async () => {
  const { codex } = standInAgents();
  const { saveCliAgent, startTask, ended, handlers, standIn } = await startAgent();
  const agent = await saveCliAgent('codex');
  let last = await startTask(agent, 'say: We have a plan.');
  await ended(last);
  // Each call reads the old `last` as its parent and then stores the new id there, so the turns
  // form one chain, failed ones included.
  const follow = async (task: string) => (last = await startTask(agent, task, { continueFromRunId: last }));

  await handlers['agent.cancel']({ runId: await follow('say: Too early.') });
  expect(await ended(last)).toMatchObject({ state: 'aborted', localTask: { canContinue: true } });
  // The fault hits one session request only, so this turn fails before it reaches the CLI and the
  // next can go through.
  await standIn.fault({ method: 'POST', path: '/agent/sessions', status: 422, times: 1 });
  expect(await ended(await follow('say: Not now.'))).toMatchObject({ state: 'error' });
  expect(await ended(await follow('end: limit'))).toMatchObject({ state: 'needs_attention' });
  expect(await ended(await follow('say: Back on it.'))).toMatchObject({ state: 'completed', text: 'Back on it.' });
  const resumed = codex.received().flatMap(({ method, params }) => (method === 'thread/resume' ? params.threadId : []));
  // Of the four follow-ups, the cancelled one and the one with the fault never resume the thread.
  // The other two do, which makes two resumes of one and the same thread.
  expect([resumed.length, new Set(resumed).size]).toEqual([2, 1]);
});

test('a model reads the earlier turns, and a marker that a crash left without its run blocks nothing', async () => {
  const models = await startModels();
  const { saveModelAgent, startTask, ended, store } = await startAgent();
  const agent = await saveModelAgent(models, 'follows-the-task');
  const first = (await ended(await startTask(agent, 'say: walrus'))).id;
  // Written by hand, this marker names a child that has no record, as a crash between marking the
  // parent and saving the child would leave it.
  await (await store()).write(followUpKey(first), { childId: randomUUID() });

  await ended(await startTask(agent, 'say: again', { continueFromRunId: first }));
  // The pattern also fixes the order: the earlier task, its answer, then the new task.
  expect(JSON.stringify(models.requests.at(-1)?.body)).toMatch(/"user".*say: walrus.*"assistant".*walrus.*say: again/);
});

test.each(PROTOCOLS)('%s: a conversation goes on after an answer, and after a turn without one', async (protocol) => {
  // The model only thinks until some message contains "Speak". Earlier turns are sent along, so
  // the first turn has no text and both later ones answer.
  const thinks: Play = ({ asked }) => ({
    ...(JSON.stringify(asked.messages).includes('Speak') ? { text: 'Yes.' } : { thinking: 'Hm.' }),
    fault: { refused: ['reasoning_content'] },
  });
  const { agentPlaying, startTask, ended } = await startModelAgent({ server: { plays: { thinks } } });
  const agent = await agentPlaying('thinks', { protocol });
  const silent = await ended(await startTask(agent, 'Think.'));
  const first = await ended(await startTask(agent, 'Speak.', { continueFromRunId: silent.id }));
  const second = await ended(await startTask(agent, 'Speak up.', { continueFromRunId: first.id }));
  // A turn that ends with empty text still counts as completed, and can be continued.
  expect([silent, first, second].map(({ state, text }) => [state, text])).toEqual([
    ['completed', ''],
    ['completed', 'Yes.'],
    ['completed', 'Yes.'],
  ]);
});

test('a follow-up is refused when its task is not the agent’s, not finished, or not the same work', async () => {
  const models = await startModels();
  const { saveModelAgent, saveModel, startTask, ended, store: openStore } = await startAgent();
  const [agent, other] = [
    await saveModelAgent(models, 'follows-the-task', { maxConcurrentRuns: 3 }),
    await saveModelAgent(models, 'follows-the-task'),
  ];
  const { endpointId } = await saveModel(models, 'types-slowly');
  const done = (await ended(await startTask(agent, 'say: done'))).id;
  const failed = (await ended(await startTask(agent, 'end: failed'))).id;
  // Keeps running while the refusals below are tried, so that there is a parent that has not
  // finished.
  const running = await startTask(agent, 'wait: 60');
  // The defaults describe an ordinary follow-up by the right agent, so each case below departs
  // from it in one respect.
  const follow = (continueFromRunId: string, more = {}, by = agent) =>
    codeOf(startTask(by, 'say: next', { continueFromRunId, ...more }));

  expect(await follow(done, {}, other)).toBe('NATIVE_CONTINUATION_UNAVAILABLE');
  expect(await follow(running)).toBe('NATIVE_CONTINUATION_RUNNING');
  expect(await follow(failed)).toBe('NATIVE_CONTINUATION_UNCERTAIN');
  expect(await follow(done, { featureId: randomUUID() })).toBe('NATIVE_CONTINUATION_FEATURE');
  expect(await follow(done, { modelOverride: { endpointId, model: 'types-slowly' } })).toBe(
    'NATIVE_CONTINUATION_MODEL',
  );
  expect(await follow(done, { reasoningEffortOverride: 'low' })).toMatch('requires an approved Responses connection');

  const store = await openStore();
  const saved = (await store.read<SavedRun>(runKey(done)))!;
  // Nineteen earlier turns are put into the saved record instead of being run, enough to make the
  // next follow-up exceed the history limit.
  const turns = Array(19).fill({ runId: done, task: 'a', text: 'b' });
  await store.write(runKey(done), {
    ...saved,
    localAgent: { ...saved.localAgent, conversation: { parentRunId: done, rootRunId: done, turns } },
  });
  expect(await follow(done)).toBe('NATIVE_CONTINUATION_LIMIT');
  // A refused follow-up must leave no marker, or the finished task could not be continued by a
  // later, valid one.
  expect(await store.has(followUpKey(done))).toBe(false);
});

test('an answer that its output limit cut is continued as partial', async () => {
  const models = await startModels();
  const { saveModel, saveAgent, startTask, ended } = await startAgent();
  const { endpointId } = await saveModel(models, '', {
    model: models.model('follows-the-task', 'openai-chat', { maxOutputTokens: 20 }),
  });
  const agent = await saveAgent({ defaultModel: { endpointId, model: 'follows-the-task' } });
  // A hundred words do not fit into the 20 output tokens set above, so the answer is cut and the
  // run ends as `limited`.
  const task = `say: ${'word '.repeat(100)}`;
  const cut = await ended(await startTask(agent, task));
  expect(cut).toMatchObject({ state: 'limited', localTask: { canContinue: true } });
  await ended(await startTask(agent, 'say: rest', { continueFromRunId: cut.id }));
  // The model has to be told that the earlier answer is incomplete, so the note is looked for in
  // the last request that it received.
  expect(JSON.stringify(models.requests.at(-1)?.body)).toContain(
    'It is partial and is not accepted as completed work.',
  );
});
