/*
 * Checks when `verifyDelegatedCheckpoint` accepts a checkpoint taken while a run was observing
 * delegated work. `parkedRun` plays a scripted loop, turns its entries and reports into stored
 * records, and builds a run and a checkpoint that agree with them. Each case then spoils one
 * detail and expects a refusal.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { canonicalDigest } from '../records/digests.ts';
import { DELEGATION_TOOL, type ObservationCheckpoint, verifyDelegatedCheckpoint } from './delegated-checkpoint.ts';
import { calls, says, scriptedRun } from './testing/scripted-run.ts';

const requestId = randomUUID();
const OBSERVE: [string, object] = [DELEGATION_TOOL, { action: 'observe', requestId }];

/** What a real loop leaves behind when it dies in its last call. */
async function parkedRun(lastCalls = [OBSERVE]) {
  // `pendingWork` keeps naming the request, so the text answer "Early" does not end the loop and a
  // third turn follows.
  const loop = scriptedRun([calls([DELEGATION_TOOL, { action: 'request' }]), says('Early'), calls(...lastCalls)], {
    name: DELEGATION_TOOL,
    pendingWork: () => [requestId],
    // Only the first call gets an answer. Every later one rejects, which leaves the last
    // observation without a result.
    execute: (_, { operationId }) => (operationId === 'run:tool:1:1' ? 'asked' : Promise.reject(new Error('killed'))),
  });
  await loop.start({ parentRunId: 'task' });

  const boundary = { accountId: 'a', projectId: 'p', subject: 's', cwd: '/work' };
  const saved = new Map<string, object>([['context-run:task', { ...boundary }]]);
  for (const [id, entry] of loop.entries) {
    // The state is derived from the result: call 1:1 is saved as completed, call 3:1 as pending.
    saved.set(`journal:run:${id}`, { ...entry, state: entry.result ? 'completed' : 'pending' });
  }
  for (const report of loop.reports) saved.set(`invocation:${report.id}`, report);
  // `artifacts` lists exactly the keys saved so far, so a key pushed later names a record that the
  // store does not have.
  const run = {
    ...boundary,
    snapshot: { id: 'task' },
    request: { task: 'Do it' },
    childIds: ['run'],
    destinations: ['there'],
    artifacts: [...saved.keys()],
    workflowBinding: { step: 1 },
    pendingMemories: [] as object[],
  };
  // The digests are taken now, so a later change to the request or to the saved context no longer
  // matches them.
  const checkpoint: ObservationCheckpoint = {
    version: 1,
    binding: { step: 1 },
    runId: 'task',
    modelRunId: 'run',
    requestDigest: canonicalDigest(run.request),
    contextDigest: canonicalDigest(boundary),
    destination: 'there',
    operation: loop.entries.get('run:tool:3:1')!.operation,
    childRequestId: requestId,
  };
  const store = { read: async (key: string) => (saved.get(key) ?? null) as never };
  // Changes the stored object in place, so the next read by `verify` sees it.
  const change = (key: string, members: object) => Object.assign(saved.get(key)!, members);
  return { run, checkpoint, change, verify: () => verifyDelegatedCheckpoint(store, run, checkpoint) };
}

// Each change touches one side only. Raising the step makes the run's binding 2 while the
// checkpoint still says 1, and a fourth invocation has no place in a loop of three turns.
test.each<[string, (parked: Awaited<ReturnType<typeof parkedRun>>) => unknown]>([
  ['another binding', ({ run }) => run.workflowBinding.step++],
  ['another request', ({ run }) => Object.assign(run.request, { task: 'More' })],
  ['another child', ({ checkpoint }) => Object.assign(checkpoint, { childRequestId: randomUUID() })],
  ['another context', ({ change }) => change('context-run:task', { documents: [] })],
  ['an unsaved note', ({ run }) => run.pendingMemories.push({})],
  ['an unexplained journal entry', ({ run }) => run.artifacts.push('journal:run:run:invocation:4')],
  ['an unexplained turn', ({ run }) => run.artifacts.push('invocation:run:invocation:4')],
  ['an earlier call that is pending', ({ change }) => change('journal:run:run:tool:1:1', { state: 'pending' })],
  ['a turn of unknown cost', ({ change }) => change('invocation:run:invocation:2', { costUsd: null })],
  ['an observation that ended', ({ change }) => change('journal:run:run:tool:3:1', { state: 'completed' })],
])('a checkpoint holds until it meets %s', async (_, spoil) => {
  const parked = await parkedRun();
  // Accepted first, so that the refusal below can only come from the change. Every case builds its
  // own run because the changes are made in place.
  expect(await parked.verify()).toBe(true);
  spoil(parked);
  expect(await parked.verify()).toBe(false);
});

test('the observation must be the only call of its turn', async () => {
  // With two observations in the last turn, the checkpoint names only the first, `run:tool:3:1`,
  // and must be refused without any further change.
  expect(await (await parkedRun([OBSERVE, OBSERVE])).verify()).toBe(false);
});
