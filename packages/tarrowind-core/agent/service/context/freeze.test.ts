import { randomUUID } from 'node:crypto';
import { nativeErrorMessage } from '@tarrowind/shared/agent/errors.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { newAttempt } from '../run/run.ts';
import { cachedSelection, cacheSelection } from './offline-context.ts';
import { contextRuns } from './testing/context-runs.ts';

// The pauses between two attempts come to minutes. Each is over at once, and has taken its time on the clock.
let pausedMs = 0;
vi.mock('node:timers/promises', async (original) => ({
  ...(await original<object>()),
  async setTimeout(ms: number) {
    // Pauses under a second really happen, through the global timer, which this mock does not
    // replace.
    if (ms < 1000) return new Promise((resolve) => setTimeout(resolve, ms));
    pausedMs += ms;
  },
}));
beforeEach(() => {
  // Taken before the spy is set, since the replacement calls it and would otherwise call itself.
  const { now } = performance;
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + pausedMs);
});

const DAY_MS = 24 * 60 * 60 * 1000;

test.each([
  ['local agent', 'local'],
  ['CLI agent', 'hosted'],
] as const)(
  'the context of a %s is bound to its session, and stays as it is when the run goes on',
  async (kind, source) => {
    const { standIn, add, context, newRun } = await contextRuns();
    const [rule, login] = [await add('Prices', { required: true }), await add('Login', { kind: 'decision' })];
    const run = newRun(kind);
    const frozen = await context.freeze(run);

    const [bound] = await standIn.read('contexts');
    expect(frozen).toMatchObject({ sessionId: bound?.session_id, documents: [{ id: rule.id }, { id: login.id }] });
    expect(frozen.context).toMatchObject({ source, auditId: bound?.audit_id, bundleId: bound?.id, generation: 1 });
    expect(frozen.context.bundle).toMatchObject({
      audit_id: bound?.audit_id,
      bundle: { decisions: [{ body: login.body }] },
    });
    expect(bound?.document_versions.map(({ document_id }) => document_id)).toEqual([rule.id, login.id]);

    // The rule changes on the service and the log of requests is emptied. A new attempt must still
    // give the same text without one request, which shows that it comes from the run's own store.
    await standIn.update('documents', rule.id, { body: 'Changed' });
    await standIn.clearRequests();
    expect(JSON.stringify(await context.freeze({ ...run, attempt: newAttempt() }))).toBe(JSON.stringify(frozen));
    expect(await standIn.requests()).toEqual([]);

    // The first artifact is where the frozen context is kept. One that names another working
    // folder must be refused, not used or replaced.
    await run.store.write(run.artifacts[0]!, { ...frozen, cwd: '/elsewhere' });
    await expect(context.freeze(run)).rejects.toMatchObject({ stage: 'cache' });
  },
);

test('a context that changes before the session opens is chosen anew, but not for ever', async () => {
  const { standIn, identity, add, context, newRun } = await contextRuns();
  const { request } = identity;
  let changesBefore = /\/agent\/sessions/;
  // Adds a required rule just before each request whose path matches, so the project changes
  // between two steps of the same freeze.
  identity.request = async (path, ...rest) => {
    if (changesBefore.test(path)) await add('A new rule', { required: true });
    return request(path, ...rest);
  };
  expect((await context.freeze(newRun())).documents).toMatchObject([{ title: 'A new rule' }]);

  // A failing registration is an outage, not a change, so it must surface with its own stage and
  // status.
  await standIn.fault({ path: '/agent/native/sessions/*', status: 503 });
  await expect(context.freeze(newRun())).rejects.toMatchObject({ stage: 'registration', status: 503 });
  await standIn.clearFaults();
  // The loop assigns the outer variable, which the wrapped request reads at each call. Every
  // matching request now brings another change, so the choice never settles and the freeze has to
  // give up.
  for (changesBefore of [/\/agent\/sessions|inventory/, /\/context$/]) {
    expect(await context.freeze(newRun()).catch(nativeErrorMessage)).toMatch(/^Project context changed while loading/);
  }
});

test.each(['local agent', 'CLI agent'] as const)(
  'a %s that starts while memory is being synced waits until that is done',
  async (kind) => {
    const { standIn, identity, add, context, newRun } = await contextRuns();
    const { request } = identity;
    const notes = ['one', 'two', 'three', 'four', 'five'];
    identity.request = async (path, ...rest) => {
      // Each request for the context takes one note from the end, 'five' first. After five such
      // requests the list is empty and nothing changes any more.
      const note = path.endsWith('/context') && notes.pop();
      if (note) await add(note, { required: true });
      return request(path, ...rest);
    };
    const { sessionId, documents } = await context.freeze(newRun(kind));
    // However many rounds it took, one context is bound, and to the session that was returned.
    expect(await standIn.read('contexts')).toMatchObject([{ session_id: sessionId }]);
    expect([notes, documents.length]).toEqual([[], kind === 'local agent' ? 5 : 0]);
  },
);

test('a receipt for another inventory is refused', async () => {
  const { standIn, context, newRun } = await contextRuns();
  // Well formed and sent with status 200, but with random ids and a made-up hash, so only a
  // comparison with the chosen selection can expose it.
  const ids = { audit_id: randomUUID(), context_bundle_id: randomUUID() };
  const body = { ...ids, context_manifest_hash: 'a'.repeat(64), context_generation: 1 };
  await standIn.fault({ path: '/agent/native/sessions/*', status: 200, body });
  await expect(context.freeze(newRun())).rejects.toMatchObject({ stage: 'contextReceipt' });
});

test('without the service a model’s task goes on from a recent selection of its own, without a session', async () => {
  const { standIn, add, store, context, newRun } = await contextRuns();
  await add('Login');
  const { documents } = await context.freeze(newRun());
  await standIn.stop();
  expect(await context.freeze(newRun())).toMatchObject({
    documents,
    sessionId: null,
    context: { auditId: null, bundleId: null, bundle: { audit_id: 'local' } },
  });
  // The cached selection belongs to its task: another task finds none and fails at the list. The
  // same task on a feature fails too, at the session.
  await expect(context.freeze(newRun('local agent', { task: 'Another' }))).rejects.toMatchObject({ stage: 'list' });
  const onFeature = newRun('local agent', { featureId: randomUUID() });
  await expect(context.freeze(onFeature)).rejects.toMatchObject({ stage: 'session' });

  const [key = ''] = (await store.read<string[]>('context-inventory-keys')) ?? [];
  const cached = await store.read<object>(key);
  // Eight days is too old. The negative age puts `syncedAt` one day ahead of now, and a date in
  // the future is refused as well.
  for (const age of [8 * DAY_MS, -DAY_MS]) {
    await store.write(key, { ...cached, syncedAt: new Date(Date.now() - age).toISOString() });
    await expect(context.freeze(newRun())).rejects.toMatchObject({ stage: 'list' });
  }
});

test('who has just started a task hears of an outage within ten seconds, and a stage waits it out', async () => {
  const { standIn, identity, context, newRun } = await contextRuns();
  const startedAt = performance.now();
  // Both runs draw on the same twelve failures. The first gives up after some of them, and the
  // stage has to outlast the rest.
  await standIn.fault({ path: '/resolve/v2', status: 503, times: 12 });
  await expect(context.freeze(newRun('CLI agent'))).rejects.toMatchObject({ reason: 'SERVER_UNAVAILABLE' });
  expect(performance.now() - startedAt).toBeLessThan(10_000);
  const stage = newRun('CLI agent');
  // This flag is all that sets the second run apart: it waits where the first one gave up.
  stage.attempt.isStage = true;
  await context.freeze(stage);
  expect(performance.now() - startedAt).toBeGreaterThan(30_000);

  // One that hung in the network has taken its time already.
  identity.request = vi.fn(async () => {
    pausedMs += 45_000;
    throw Object.assign(new Error('silent'), { name: 'TimeoutError' });
  });
  // A single call is expected: the 45 seconds added by the hung request leave no time for another
  // try.
  await expect(context.freeze(newRun())).rejects.toMatchObject({ code: 'NATIVE_CONTEXT_TIMEOUT' });
  expect(identity.request).toHaveBeenCalledTimes(1);
});

test('a refusal is no outage, and a CLI’s task never goes on without its session', async () => {
  const { standIn, context, newRun } = await contextRuns();
  await context.freeze(newRun());
  // The first freeze left a selection for this very task. A 403 must still fail, not fall back on
  // it.
  await standIn.fault({ path: '/agent/native/context-inventory', status: 403, times: 1 });
  await expect(context.freeze(newRun())).rejects.toMatchObject({ status: 403 });
  await standIn.fault({ path: '/agent/sessions', status: 503 });
  await expect(context.freeze(newRun('CLI agent'))).rejects.toMatchObject({ stage: 'session', status: 503 });
});

test('only the selections of the last hundred tasks are kept', async () => {
  const { newRun } = await contextRuns();
  const digest = 'a'.repeat(64);
  const selection = { documents: [], manifestHash: digest, inventoryRevision: digest, inventoryPolicyHash: digest };
  const runOf = (task: number) => newRun('ad hoc', { task: `Task ${task}` });
  // Saves tasks 0 to 99, then 0 again, then 100. Renewing 0 makes 1 the oldest, so the 101st task
  // pushes out 1 while 0 stays.
  for (const task of [...Array(100).keys(), 0, 100]) await cacheSelection(runOf(task), selection);
  const kept = await Promise.all([0, 1, 2, 100].map((task) => cachedSelection(runOf(task))));
  expect(kept.map(Boolean)).toEqual([true, false, true, true]);
});
