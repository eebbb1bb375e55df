/*
 * Drives a started agent service through its handlers, to check which local views may be saved,
 * what a later read makes of them, and how the history is paged. A save must carry the scope key
 * and revision of the view it replaces, so the tests read before they write. Tasks are really
 * started and awaited with `ended`, because what a view may name depends on which runs exist. Two
 * tests also use the store directly, to see or plant records.
 */
import { randomUUID } from 'node:crypto';
import type { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { expect, test } from 'vitest';
import { localScope } from '../access/folders.ts';
import { runKey, type SavedRun } from '../run/run.ts';
import { startAgent } from '../testing/start-agent.ts';

test('of two writers with one revision, one wins; and a draft names nothing that is not its own', async () => {
  standInAgents();
  const { handlers, cwd, saveCliAgent, startTask, ended } = await startAgent();
  const [{ id: agentId }, other] = [await saveCliAgent('codex'), await saveCliAgent('codex')];
  const othersRun = (await ended(await startTask(other, 'say: done'))).id;
  const read = (whose: object = { agentId }) => handlers['agent.local.view.get']({ cwd, ...whose });
  // Reads the view afresh for its key and revision. `more` is spread last, so that a case can
  // replace either of them with a wrong one.
  const write = async (state: object, more: object = {}, whose: object = { agentId }) => {
    const { scopeKey: expectedScopeKey, revision: expectedRevision } = await read(whose);
    const request = {
      cwd,
      ...whose,
      state: { draft: '', draftMode: 'new', ...state },
      expectedRevision,
      expectedScopeKey,
      ...more,
    };
    // Gives the new revision or the error's code, so that successes and refusals can be compared
    // in one list.
    return handlers['agent.local.view.set'](request).then(
      ({ revision }) => revision,
      (error) => error.code,
    );
  };

  expect(await read()).toMatchObject({ state: null, revision: 0 });
  const both = await Promise.all([
    write({ draft: 'a' }, { expectedRevision: 0 }),
    write({ draft: 'a' }, { expectedRevision: 0 }),
  ]);
  // The default sort compares as text, so 1 comes before the code whichever writer won.
  expect(both.sort()).toEqual([1, 'NATIVE_VIEW_CONFLICT']);
  // In turn: the scope key of another view, another agent, another agent's run, a run that does
  // not exist, and a text in the view that belongs to no agent.
  const refused = [
    await write({}, { expectedScopeKey: (await read({})).scopeKey }),
    await write({ selectedAgentId: other.id }),
    await write({ selectedRunId: othersRun }),
    await write({ draftMode: 'continue', continueFromRunId: randomUUID() }),
    await write({ draft: 'text' }, {}, {}),
  ];
  expect(new Set(refused)).toEqual(new Set(['NATIVE_VIEW_UNAVAILABLE']));
  // The same agent and run are accepted in the views where they belong. Both get revision 1, so
  // the refused write to the view without an agent had not counted.
  expect([
    await write({ selectedAgentId: other.id }, {}, {}),
    await write({ selectedRunId: othersRun }, {}, { agentId: other.id }),
  ]).toEqual([1, 1]);
  // None of the refusals touched the first writer's draft or raised its revision.
  expect(await read()).toMatchObject({ state: { draft: 'a' }, revision: 1 });
});

test('a text is a draft until there is a task of it, whoever was told of the start', async () => {
  const models = await startModels();
  const { handlers, cwd, saveModelAgent, startTask, ended } = await startAgent();
  const { id: agentId, defaultModel } = await saveModelAgent(models, 'follows-the-task');
  const { id: continueFromRunId } = await ended(await startTask({ id: agentId }, 'say: done'));
  const read = () => handlers['agent.local.view.get']({ cwd, agentId });
  const clientRequestId = randomUUID();
  // The draft carries the id that the later start will use as its `clientRequestId`. That ties the
  // text to its task even if the page never hears of the start.
  const draft = { draft: 'say: more', draftMode: 'continue', continueFromRunId, taskId: clientRequestId };
  const state = { ...draft, model: defaultModel, runtime: defaultModel!.endpointId };
  const { scopeKey: expectedScopeKey } = await read();
  await handlers['agent.local.view.set']({ cwd, agentId, state, expectedRevision: 0, expectedScopeKey });
  // No task has this id yet, so the draft comes back whole.
  expect((await read()).state).toEqual(state);

  const task = { cwd, agentId, task: 'say: more', clientRequestId, continueFromRunId };
  await ended((await handlers['agent.local.start'](task)).runId);
  // The conversation's model was not picked for the next task.
  const { runtime } = state;
  // The test saves nothing after the start, yet the text is gone and the new task is selected. The
  // runtime stays.
  expect((await read()).state).toEqual({ draft: '', draftMode: 'new', selectedRunId: clientRequestId, runtime });
});

test('a draft goes along with an update, and back to a version that refuses members which it does not know', async () => {
  standInAgents();
  const { engine, handlers, cwd, saveCliAgent, store: openStore } = await startAgent();
  const { id: agentId } = await saveCliAgent('codex');
  const identity = await engine.nativeAgent.nativeIdentity(cwd);
  // The key is built by hand, because the test reads and writes the very record behind the view.
  const [store, key] = [await openStore(), `view:${identity.loginAccountId}:${localScope(identity, cwd)}:${agentId}`];
  const read = () => handlers['agent.local.view.get']({ cwd, agentId });
  const { scopeKey: expectedScopeKey } = await read();
  const typed = {
    selectedRunId: null,
    draft: 'Paint the door',
    draftMode: 'new',
    cli: { model: 'codex-max' },
  } as const;
  const state = { ...typed, runtime: 'codex', taskId: randomUUID() };
  await handlers['agent.local.view.set']({ cwd, agentId, state, expectedRevision: 0, expectedScopeKey });
  expect((await read()).state).toEqual(state);

  // The record's `state` lacks `runtime` and `taskId`, although the read above returned both. A
  // strict older reader therefore meets only members that it knows.
  expect((await store.read<{ state: object }>(key))?.state).toEqual(typed);
  // Stands for a save by such a version: it replaces the whole record and raises the revision from
  // 1 to 2.
  await store.write(key, { state: { ...typed, draft: 'Paint the door green' }, revision: 2 });
  // The runtime survives the replaced record, so it does not depend on it. The task's id no longer
  // comes back with the changed text.
  expect((await read()).state).toEqual({ ...typed, draft: 'Paint the door green', runtime: 'codex' });
});

test('a task that made room for newer ones is none, but not while the next one goes on from it', async () => {
  standInAgents();
  const { handlers, cwd, saveCliAgent, startTask, ended, store: openStore } = await startAgent();
  const agent = await saveCliAgent('codex');
  const perform = async (more: object = {}) => ended(await startTask(agent, 'say: done', more));
  const [{ id: oldest }, { id: second }] = [await perform(), await perform()];
  const store = await openStore();
  const saved = (await store.read<SavedRun>(runKey(oldest)))!;
  // With the two real tasks this makes 100 saved runs, so that the tasks performed below have to
  // displace older ones.
  const others = Array.from({ length: 98 }, () => randomUUID());
  // Copies of a real record under other ids. They list no artifacts, or they would lay claim to
  // those of the oldest run.
  const stopped = (id: string) => ({ ...saved, artifacts: [], snapshot: { ...saved.snapshot, id, state: 'aborted' } });
  await Promise.all(others.map((id) => store.write(runKey(id), stopped(id))));
  await store.write('runs', [oldest, second, ...others]);

  const view = () => handlers['agent.local.view.get']({ cwd, agentId: agent.id });
  const continuing = {
    selectedRunId: oldest,
    draft: 'And then',
    draftMode: 'continue',
    continueFromRunId: oldest,
  } as const;
  const save = async (state: LocalViewState = continuing) => {
    const { scopeKey: expectedScopeKey, revision: expectedRevision } = await view();
    const request = { cwd, agentId: agent.id, state, expectedRevision, expectedScopeKey };
    return handlers['agent.local.view.set'](request);
  };
  await save();
  // Starts from the oldest run while the list is full. That run must outlast the making of room,
  // since the new task goes on from it.
  expect(await perform({ continueFromRunId: oldest })).toMatchObject({ state: 'completed' });
  expect((await view()).state).toEqual(continuing);

  // This one goes on from nothing, so the oldest run can go now. The view then drops the selection
  // and the continuation but keeps the typed text.
  await perform();
  const started = { selectedRunId: null, draft: 'And then', draftMode: 'new' };
  expect((await view()).state).toEqual(started);
  // Saving a state that still names the vanished run is no error; it reads back without it.
  await save();
  expect((await view()).state).toEqual(started);
  // A draft whose task has come and gone counts as performed: its text is emptied, and no run is
  // selected as none is left to show.
  await save({ draft: 'say: done', draftMode: 'new', taskId: oldest });
  expect((await view()).state).toEqual({ ...started, draft: '' });
  // A vanished run as cursor gives an empty last page and does not fail, unlike another agent's
  // run in the next test.
  expect(await handlers['agent.local.history']({ cwd, agentId: agent.id, beforeRunId: oldest })).toEqual({
    tasks: [],
    nextCursor: null,
  });
});

test('an agent’s history comes in pages, newest first, without the tasks of others', async () => {
  const models = await startModels();
  const { handlers, cwd, saveModelAgent, startTask, ended } = await startAgent();
  const [agent, other] = [
    await saveModelAgent(models, 'follows-the-task'),
    await saveModelAgent(models, 'follows-the-task'),
  ];
  const ids: string[] = [];
  // The label is made before the push, so each task is named by its index: 0, 2 and 3 are the
  // agent's, 1 is the other's.
  for (const by of [agent, other, agent, agent]) ids.push((await ended(await startTask(by, `say: ${ids.length}`))).id);
  const page = (more: object) => handlers['agent.local.history']({ cwd, agentId: agent.id, limit: 2, ...more });

  // The cursor is the last task of the page, and the next page begins after it. From "say: 2" it
  // passes over the other agent's "say: 1" and ends at "say: 0".
  expect(await page({})).toMatchObject({ tasks: [{ label: 'say: 3' }, { label: 'say: 2' }], nextCursor: ids[2] });
  expect(await page({ beforeRunId: ids[2] })).toMatchObject({
    tasks: [{ label: 'say: 0', canContinue: true }],
    nextCursor: null,
  });
  // This task exists but is the other agent's, so it cannot serve as a cursor here.
  await expect(page({ beforeRunId: ids[1] })).rejects.toThrow('Local history cursor unavailable');
  await expect(page({ limit: 51 })).rejects.toThrow('Local history unavailable');
});
