import { expect, test, vi } from 'vitest';
import { demo } from '../data/demo-ids.ts';
import { apiCaller } from '../testing/api-caller.ts';
import { startStandIn } from '../testing/start-stand-in.ts';

const [shop, tides] = demo.projects;
const turn = { turn_id: 't', session_id: 's' };
/**
 * No project_id is given: the shop must be found by its remote.
 */
const request = { ...turn, resolve_id: 'r', task: 'Handle the refund webhook', git_remote: shop.remote };
/**
 * Turn and session repeat those of the request, because a replay that names others is a 404.
 */
const REPLAY = 'GET /resolve/v2/r?turn_id=t&session_id=s';

async function setUp() {
  const standIn = await startStandIn();
  const { api, open } = await apiCaller(standIn);
  // Waits for the end of the body and then parses one event from each line, so it suits only
  // streams that finish.
  const events = async (call: string, body?: unknown) =>
    (await (await open(call, body)).text())
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
  return { standIn, api, open, events };
}

test('a task gets the rules of its project and the documents that fit it, best first', async () => {
  const { api } = await setUp();
  const resolve = async (task: string, project_id: string) =>
    (await api('POST /resolve', { task, project_id })).body.bundle;
  // `toMatchObject` wants arrays of equal length, so each list also shows that no further document
  // got in.
  expect(await resolve('Why are webhooks for refunds handled twice?', shop.id)).toMatchObject({
    required_core: [{ title: 'Money is whole cents' }],
    required_core_status: { complete: true },
    pinned: [{ title: 'Before you push' }],
    primary_skill: null,
    memory: [{ title: 'Payment webhooks arrive twice' }],
    work_in_flight: [{ number: 214 }],
  });
  expect(await resolve('deploy the release', shop.id)).toMatchObject({
    primary_skill: { title: 'Deploy a release' },
    supporting_skills: [{ title: 'Add a database migration' }],
  });
  expect(await resolve('caching webhooks', tides.id)).toMatchObject({
    memory: [],
    decisions: [{ title: 'Predictions are cached for a day' }],
  });
  expect((await api('POST /resolve', { task: 'x', project_id: 'unknown' })).status).toBe(404);
});

test('a document beyond the budget is cut between characters', async () => {
  const { standIn, api } = await setUp();
  // Each wave takes two UTF-16 units. A cut through the middle of one would leave half a pair,
  // which the pattern with its `u` flag does not accept.
  await standIn.seed('documents', { kind: 'memory', title: 'Waves', body: '🌊'.repeat(5000) });
  const { body } = await api('POST /resolve', { task: 'waves', max_tokens: 100 });
  expect(body.bundle.memory[0].body).toMatch(/^🌊+\n…\[truncated\]$/u);
  expect(body.token_budget).toEqual({ used: 100, limit: 100, truncated: true });
});

test('hot comes before full is ready; replay and reports know when the run has ended', async () => {
  const { standIn, api, open, events } = await setUp();
  // Ten minutes put the full phase out of reach of the real clock, so the test can look at the
  // state in between.
  await standIn.switches({ fullDelayMs: 600_000 });
  // Read by hand, since waiting for the whole body would take the full delay.
  const reader = (await open('POST /resolve/v2', request)).body![Symbol.asyncIterator]();
  const hot = JSON.parse(String((await reader.next()).value));
  expect(hot).toMatchObject({ type: 'hot', resolve_id: 'r', project_id: shop.id, payload: { bundle: { memory: [] } } });
  expect(await events(REPLAY)).toMatchObject([hot, { type: 'failed', error: { code: 'PENDING' } }]);
  const report = () => api('POST /resolve/v2/r/delivery', { ...turn, outcome: 'inline_hot', latency_ms: 3 });
  expect((await report()).status).toBe(409);

  // Without fake timers this moves only the date. The open stream goes on waiting for its real
  // timer, but replay and report compare with `Date.now()` and so find the run ended.
  vi.setSystemTime(Date.now() + 600_000);
  expect(await events(REPLAY)).toMatchObject([hot, { type: 'full', payload: { bundle: { memory: [{}] } } }]);
  expect((await report()).status).toBe(200);
  expect(await standIn.read('deliveries')).toMatchObject([{ resolve_id: 'r', outcome: 'inline_hot' }]);
  expect((await api('GET /resolve/v2/r?turn_id=other&session_id=s')).status).toBe(404);
  expect((await api('GET /resolve/v2/never?turn_id=t&session_id=s')).status).toBe(404);
});

test('a stream that is told to break does so after hot, and its replay is whole', async () => {
  const { standIn, open, events } = await setUp();
  await standIn.switches({ breakAfterHot: true });
  const reader = (await open('POST /resolve/v2', request)).body![Symbol.asyncIterator]();
  expect(JSON.parse(String((await reader.next()).value)).type).toBe('hot');
  // The client sees a connection cut short, not the error text thrown in the generator.
  await expect(reader.next()).rejects.toThrow('terminated');
  // The replay reads the stored events and does not look at the break switch.
  expect(await events(REPLAY)).toMatchObject([{ type: 'hot' }, { type: 'full' }]);
});

test('switches size, replace, fail and take away the stream', async () => {
  const { standIn, api, events } = await setUp();
  // Index 0 is the hot event, so index 1 is the closing one, full or failed. The caller passes a
  // new id to start a new resolution.
  const last = async (resolve_id: string) =>
    (await events('POST /resolve/v2', { ...request, task: 'zzz', resolve_id }))[1];
  await standIn.switches({ payloadBytes: 100_000, payloadDocuments: 4 });
  const sized = await last('a');
  // 100,000 bytes shared among 4 documents are 25,000 for each.
  expect(sized.payload.bundle.memory.map(({ body }: { body: string }) => body.length)).toEqual(Array(4).fill(25_000));

  const payload = { bundle: { memory: [{ id: 'given' }] }, audit_id: null };
  await standIn.switches({ payload });
  expect((await last('b')).payload).toMatchObject(payload);
  // Id "a" is stored already, so it keeps its first payload although the switch has changed since.
  expect(await last('a')).toEqual(sized);

  const resolveFailure = { code: 'DEADLINE_EXCEEDED', message: 'late', retryable: true };
  await standIn.switches({ resolveFailure });
  expect(await last('c')).toMatchObject({ type: 'failed', error: resolveFailure });
  await standIn.switches({ resolveV2: false });
  expect((await api('POST /resolve/v2', request)).status).toBe(404);
});
