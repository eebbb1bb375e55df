import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { contextRuns } from './testing/context-runs.ts';

const INVENTORY = '/agent/native/context-inventory';

test('each kind of run is offered its own tools', async () => {
  const { startRun } = await contextRuns();
  // Passes its arguments on to `startRun`, so each expectation below differs only in the kind of
  // run. The comparison is exact, and covers the order of the tools too.
  const names = async (...order: Parameters<typeof startRun>) =>
    (await startRun(...order)).tools.map(({ name }) => name);
  const reading = ['vextal_search', 'get_document'];
  expect(await names()).toEqual(['list_project_files', 'read_project_file', ...reading, 'write_memory']);
  expect(await names('CLI agent')).toEqual([...reading, 'write_memory']);
  expect(await names('ad hoc', { allowMemoryWrites: false })).toEqual(reading);
});

test('a model’s mistakes are told to it, and end nothing', async () => {
  const { cwd, startRun } = await contextRuns();
  await writeFile(join(cwd, 'a.txt'), 'one\ntwo');
  await writeFile(join(cwd, '.env'), 'hidden');
  const { run, call } = await startRun();
  // The folder also holds `.env`, which must be missing from the listing.
  expect(await call('list_project_files', { directory: '.' })).toMatchObject({ entries: [{ name: 'a.txt' }] });
  expect(await call('read_project_file', { path: 'a.txt', start_line: '2' })).toMatchObject({ content: 'two' });

  // Wrong shapes are answered with a sentence and do not reject. They cover a missing field, a
  // blank one, a number in place of a string, an unknown field, and a path one character over the
  // limit of 16,000.
  for (const input of [
    {},
    { path: ' ' },
    { path: 'a', start_line: 2 },
    { path: 'a', more: '' },
    { path: 'a'.repeat(16_001) },
  ]) {
    expect(await call('read_project_file', input)).toBe(
      'Send one object with only these string fields: path, start_line. Required and not empty: path. Each is at most 16000 characters.',
    );
  }
  // These have the right shape but values the tools refuse, such as `02`, which has a leading
  // zero, or a note of 8,001 characters.
  for (const [name, input] of [
    ['read_project_file', { path: 'b.txt' }],
    ['read_project_file', { path: '.env' }],
    ['read_project_file', { path: 'a.txt', start_line: '02' }],
    ['list_project_files', { directory: '..' }],
    ['get_document', { document_id: 'login.md' }],
    ['get_document', { document_id: randomUUID(), start_offset: '-1' }],
    ['write_memory', { title: 'Long', content: 'x'.repeat(8001) }],
  ] as const) {
    // The refusal's text goes to the model, so it must not reveal the project's absolute folder.
    const refusal = { name: 'ToolRefusal', message: expect.not.stringContaining(cwd) };
    await expect(call(name, input)).rejects.toMatchObject(refusal);
  }
  expect(run.snapshot.error).toBeUndefined();
});

test('a local agent searches and reads the project as it is now, page by page, and its terms stay here', async () => {
  const { standIn, add, startRun } = await contextRuns();
  const { run, call } = await startRun();
  // Added after the run started, so finding it proves that the lookup is live. The body has 20,000
  // characters: one full page of 16,000 and a rest of 4,000.
  const { id } = await add('Refunds', { body: `${'a'.repeat(16_000)}${'b'.repeat(4000)}` });

  expect(await call('vextal_search', { query: 'REFUNDS zebra' })).toEqual([
    { id, title: 'Refunds', kind: 'memory', path: null, version: 1, referenceOnly: false },
  ]);
  expect(await call('get_document', { document_id: id })).toMatchObject({
    body: 'a'.repeat(16_000),
    next_offset: '16000',
  });
  const rest = await call('get_document', { document_id: id, start_offset: '16000' });
  // The second page would end at 32,000, beyond the body's 20,000, so no further offset is given.
  expect(rest).toMatchObject({ body: 'b'.repeat(4000), next_offset: null });
  expect(await call('get_document', { document_id: randomUUID() })).toMatchObject({ status: 'unavailable' });
  // Three calls to `get_document` make one read: the second continued a document, and the third
  // found none.
  expect(run.snapshot.memory).toMatchObject({ searches: 1, reads: 1 });
  expect(JSON.stringify(await standIn.requests())).not.toContain('zebra');
});

test('any other run sees only what was frozen', async () => {
  const { standIn, add, startRun } = await contextRuns();
  const { id } = await add('Login', { body: 'Sessions are rows.' });
  const { call } = await startRun('ad hoc');
  // Both changes come after the freeze. The new title would match the search too, so a single
  // result shows that the live project was not consulted.
  await standIn.update('documents', id, { body: 'Changed' });
  await add('Sessions');
  expect(await call('vextal_search', { query: 'sessions' })).toMatchObject([{ id }]);
  expect(await call('get_document', { document_id: id })).toMatchObject({ body: 'Sessions are rows.' });
});

test('a lookup is tried twice while memory is changing, and then says so', async () => {
  const { standIn, add, falsify, startRun } = await contextRuns();
  const { id } = await add('Refunds');
  const { run, call } = await startRun();
  const unavailable = { status: 'unavailable', reason: 'context_changed_during_lookup' };
  // Three faults cover two searches: the first uses up both of its tries, and the second meets the
  // last fault and then succeeds on its retry.
  await standIn.fault({ path: INVENTORY, status: 409, body: { code: 'inventory_changed' }, times: 3 });
  expect(await call('vextal_search', { query: 'refunds' })).toMatchObject(unavailable);
  expect(await call('vextal_search', { query: 'refunds' })).toMatchObject([{ id }]);
  await falsify(id, { version_number: 2 });
  // The run does not rely on this document, so a version that cannot be confirmed only makes it
  // unavailable. For a frozen document the same falsified version stops the run, as the next test
  // shows.
  expect(await call('get_document', { document_id: id })).toMatchObject(unavailable);
  expect(run.snapshot.error).toBeUndefined();
});

test.each(['listed', 'read back'])('a frozen document that is %s in another version stops the run', async (how) => {
  const { standIn, add, falsify, startRun } = await contextRuns();
  const { id } = await add('Login');
  const { run, call } = await startRun();
  // One way changes the document itself, so the listing has moved on. The other makes only the
  // version that is read back disagree.
  await (how === 'listed' ? standIn.update('documents', id, { body: 'New' }) : falsify(id, { version_number: 2 }));
  await expect(call('get_document', { document_id: id })).rejects.toMatchObject({ reason: 'inventory_changed' });
  expect(run.snapshot).toMatchObject({
    stopCause: { reason: 'context_changed' },
    error: expect.stringContaining('context changed'),
  });
});

test('a lookup that is refused says why the run ends; one that the user stopped does not', async () => {
  const { standIn, startRun } = await contextRuns();
  // Both runs are started before any fault is set, so that the faults meet the lookups and not the
  // freezing.
  const [refused, stopped] = [await startRun(), await startRun()];
  await standIn.fault({ path: INVENTORY, status: 403, times: 1 });
  await expect(refused.call('vextal_search', { query: 'login' })).rejects.toMatchObject({ status: 403 });
  expect(refused.run.snapshot.stopCause).toEqual({ reason: 'access_changed', detail: 'access_revoked' });

  const { call, run } = stopped;
  await standIn.clearRequests();
  // Ten minutes of delay keep the request open until the abort.
  await standIn.fault({ path: INVENTORY, delayMs: 600_000 });
  // The expectation is attached before the abort, so the rejection already has a handler when it
  // comes.
  const ended = expect(call('vextal_search', { query: 'login' })).rejects.toThrow();
  // Waits for the request to arrive, so that the abort interrupts a lookup under way. Earlier
  // requests were cleared to make the count exactly one.
  await expect.poll(() => standIn.requests()).toHaveLength(1);
  run.attempt.controller.abort();
  await ended;
  expect(run.snapshot.error).toBeUndefined();
});
