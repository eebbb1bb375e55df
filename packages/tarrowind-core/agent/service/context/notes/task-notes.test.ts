import { expect, test } from 'vitest';
import { runKey, type SavedRun } from '../../run/run.ts';
import { contextRuns } from '../testing/context-runs.ts';

const NOTE = { title: 'Refunds', content: 'Refunds take three days.' };
const TASK_NOTES = '/memory/task-notes';

async function setUp(kind: 'local agent' | 'ad hoc') {
  const made = await contextRuns();
  const started = await made.startRun(kind);
  // Without an operation id, `call` fills in a random one, so such writes count as separate notes
  // even when their texts are equal.
  const write = (operationId?: string, note = NOTE) => started.call('write_memory', note, operationId);
  return { ...made, ...started, write, notes: () => made.standIn.read('documents', { source: 'task' }) };
}

// The third column is how many documents the service holds before the task ends: none for a local
// agent, eight for an ad hoc run.
test.each([
  ['local agent', 'queued', 0, 'active'],
  ['ad hoc', 'pending', 8, 'background'],
] as const)(
  'the notes of a run (%s) are kept once each, eight at most, and found afterwards',
  async (kind, status, early, final) => {
    const { run, admitted, write, end, notes, startRun } = await setUp(kind);
    const answer = await write('first');
    expect(answer).toMatchObject({ status, title: NOTE.title });
    // Starts at 1 because 'first' is already in, so seven more make eight.
    for (let count = 1; count < 8; count++) await write();
    // Repeating an operation id returns the earlier answer even at the limit, while the new id
    // below is refused as a ninth note.
    expect(await write('first')).toEqual(answer);
    await expect(write()).rejects.toMatchObject({ name: 'ToolRefusal', message: expect.stringContaining('limit') });
    expect(admitted[0]).toBe('first');
    expect(await notes()).toHaveLength(early);

    await end('completed');
    const saved = await notes();
    expect(saved).toMatchObject(Array(8).fill({ status: final, body: NOTE.content }));
    expect(run.snapshot).toMatchObject({
      state: 'completed',
      memory: { state: 'saved', queued: 0, saved: saved.map(({ id, path }) => ({ documentId: id, path, version: 1 })) },
    });
    const found = await (await startRun()).call('vextal_search', { query: 'refunds' });
    expect(found).toMatchObject(Array(8).fill({ taskOrigin: { runId: run.snapshot.id, verified: true } }));
  },
);

// The outcomes are the task states expected on the service's documents. A local agent's list is
// empty because its note was never sent, and matching against an empty array requires that no
// document exists.
test.each([
  ['local agent', 'limited', []],
  ['ad hoc', 'limited', ['failed']],
  ['ad hoc', 'aborted', ['stopped']],
] as const)('a run (%s) that ends "%s" makes no note active', async (kind, state, outcomes) => {
  const { run, write, end, notes } = await setUp(kind);
  await write();
  // Stopping is more than a final state: the run's signal has to be aborted as well, as a real
  // stop would do.
  if (state === 'aborted') run.attempt.controller.abort();
  await end(state);
  expect(run.snapshot).toMatchObject({ state, memory: { state: 'not-saved', queued: 1, saved: [] } });
  expect(await notes()).toMatchObject(
    outcomes.map((outcome) => ({ status: 'proposed', metadata: { task_origin: { state: outcome } } })),
  );
});

// The last column is the state in which the first note stays on record after its reply was lost.
test.each([
  ['local agent', '/documents', 'saving'],
  ['ad hoc', TASK_NOTES, 'settling'],
] as const)('a save (%s) whose reply is lost needs attention, and is never repeated', async (kind, path, left) => {
  const { standIn, store, run, write, end } = await setUp(kind);
  await write();
  await write();
  await standIn.clearRequests();
  await standIn.fault({ method: 'POST', path, loseReply: true, times: 1 });
  await end('completed');
  // The second ending finds the first note in its unconfirmed state and fails before sending. One
  // POST in total also shows that the second note was not tried after the first had failed.
  await end('completed');
  expect(await standIn.requests({ method: 'POST' })).toHaveLength(1);
  expect(await store.read<SavedRun>(runKey(run.snapshot.id))).toMatchObject({
    snapshot: {
      state: 'needs_attention',
      error: expect.stringContaining('could not be confirmed'),
      memory: { state: 'not-saved' },
    },
    pendingMemories: [{ state: left }, {}],
  });
});

test.each(['local agent', 'ad hoc'] as const)('no key in a note (%s) reaches the service', async (kind) => {
  const { standIn, write, end, notes } = await setUp(kind);
  // 'AKIA' and eight times 'Q7' make 20 characters, the shape of an AWS access key id that the
  // redaction recognises.
  const key = `AKIA${'Q7'.repeat(8)}`;
  await write('first', { title: `The key ${key}`, content: `Deploy with ${key}.` });
  await end('completed');
  const marker = '[REDACTED-aws-access-key-id]';
  expect(await notes()).toMatchObject([{ title: `The key ${marker}`, body: `Deploy with ${marker}.` }]);
  expect(JSON.stringify(await standIn.requests())).not.toContain(key);
});

test('switching Remember off counts at once, also for a note that is already queued', async () => {
  const { run, write, end, notes, setMemoryMode } = await setUp('local agent');
  await write();
  await setMemoryMode('read');
  await expect(write()).rejects.toThrow('Memory permission is no longer available');
  // The queued note is checked again when it is settled, so the mode changed in between stops it
  // before a document is written.
  await end('completed');
  expect(run.snapshot.state).toBe('needs_attention');
  expect(await notes()).toEqual([]);
});

test('a note that may or may not be held is not sent again', async () => {
  const { standIn, write } = await setUp('ad hoc');
  await standIn.fault({ path: TASK_NOTES, loseReply: true, times: 1 });
  // The error must not be a ToolRefusal, since a refusal would mean that nothing was saved, and
  // here that is unknown.
  await expect(write('first')).rejects.toMatchObject({ name: expect.not.stringContaining('ToolRefusal') });
  await expect(write('first')).rejects.toThrow('A memory save is unconfirmed; do not repeat it.');
  expect(await standIn.requests({ path: TASK_NOTES })).toHaveLength(1);
});

test('a note that the service does not release stays held, and the task completed', async () => {
  const { standIn, run, write, end, notes } = await setUp('ad hoc');
  await write();
  const [note] = await notes();
  const body = {
    document_id: note?.id,
    version_number: 1,
    status: 'proposed',
    task_state: 'completed',
    released: false,
  };
  // The reply is well formed and successful but says `released: false`, so the note counts as held
  // instead of failed and the task stays completed.
  await standIn.fault({ path: TASK_NOTES, status: 200, body });
  await end('completed');
  expect(run.snapshot).toMatchObject({ state: 'completed', memory: { state: 'queued', held: 1, saved: [] } });
});
