import { randomUUID } from 'node:crypto';
import type { CreditUsageView } from '@tarrowind/shared/agent/views/run-status.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { creditTexts } from '@tarrowind/shared/failures/credit.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { apiCaller } from '@tarrowind/stand-ins/service/testing/api-caller.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import type { CreditGateway } from '../../engine/identity/folder-identity.ts';
import type { ConversationMessage } from '../providers/contract.ts';
import { invocationUuid } from '../records/digests.ts';
import { AgentStore } from '../store/agent-store.ts';
import { memoryVault } from '../testing/memory-vault.ts';
import { type CreditCallContext, createCreditAdapter } from './adapter.ts';
import { reconcileCreditRecords } from './reconcile.ts';
import { type CreditTaskHost, listCreditRecords } from './records.ts';

const CALL = { invocationId: 'run:invocation:1' };
/**
 * The service's row and the local record go by this id, derived from the invocation id, so the
 * tests can address both without looking them up.
 */
const UUID = invocationUuid(CALL.invocationId);
const NOT_SENT = /^This credit-funded model call was not sent/;
const TASK: ConversationMessage[] = [
  { role: 'system', content: 'Be brief.' },
  { role: 'user', content: 'Go' },
];

/**
 * The changes go over the defaults of the call context, which lets a test lower the cap or break
 * it.
 */
async function creditTask(changes: Partial<CreditCallContext> = {}) {
  const standIn = await startStandIn();
  const { api, open } = await apiCaller(standIn);
  // The account starts on credits. Tests that need a refusal change it after this set-up.
  await standIn.update('accounts', demo.accountId, { access_mode: 'credits' });
  const request = { mode: 'sidecar', agent_kind: 'a', project_id: demo.projects[0].id, metadata: { native: true } };
  const session = (await api('POST /agent/sessions', request)).body;
  const creditGateway: CreditGateway = {
    baseUrl: buildSettings.apiBaseUrl,
    // The body comes as JSON text and is parsed again for the caller, which takes a value; a
    // request without one passes undefined on.
    send: (path, { method, body }) => open(`${method} ${path}`, body && JSON.parse(body)),
  };
  // What the adapter reports ends up here, in the order of the reports.
  const task = {
    artifacts: [] as string[],
    admitted: [] as string[],
    stops: [] as unknown[][],
    views: [] as CreditUsageView[],
  };
  const host: CreditTaskHost = {
    taskId: randomUUID(),
    // Returns the live array, so a test that pushes or pops a name changes what the host knows
    // from then on.
    artifacts: () => task.artifacts,
    firstModelRunId: randomUUID(),
    localOnly: false,
    store: new AgentStore(temporaryFolder(), memoryVault(), 'ann'),
    save: async () => {},
    assertWritable() {},
    // The views are kept as a history, and the current notice is the one of the latest view.
    setSummary: (view) => void task.views.push(view),
    notice: () => task.views.at(-1)?.notice,
    gateway: async () => creditGateway,
    inspectDelaysMs: [1, 1, 1, 1, 1],
  };
  const credit = createCreditAdapter(host, {
    sessionId: session.id,
    modelRunId: host.firstModelRunId,
    runCapUsd: 1,
    manifestHash: session.context_manifest_hash,
    // Gives out the same object that creditTask returns, so a test can replace its send and the
    // adapter will use the new one.
    check: async () => ({ creditGateway }),
    admit: async (id) => task.admitted.push(id),
    // Both kinds of stop share one list, but their second item differs: here whether a cost limit
    // was hit, below the id of the call.
    refused: (message, costLimit) => task.stops.push([message, costLimit]),
    failed: (message, _, invocationId) => task.stops.push([message, invocationId]),
    ...changes,
  });
  const call = (play: string, messages = TASK, { invocationId } = CALL) => {
    const limits = { maxOutputTokens: 1000, inputUsdPerMillion: 3, outputUsdPerMillion: 15 };
    const model = { provider: 'anthropic', protocol: 'anthropic-messages', model: play, ...limits } as const;
    const tools = [{ name: 'look', description: 'Looks.', inputSchema: { type: 'object' } }];
    const signal = new AbortController().signal;
    return Array.fromAsync(
      credit.adapter.stream(messages, tools, { model, signal, maxOutputTokens: 1000, invocationId }),
    );
  };
  const paths = `/agent/native/sessions/${session.id}/model`;
  // A POST is a model call that reached the service, a GET a question about one. The tests count
  // them apart.
  const sent = () => standIn.requests({ method: 'POST', path: `${paths}/*` });
  const asked = () => standIn.requests({ method: 'GET', path: `${paths}/*` });
  return { standIn, host, task, credit, call, sent, asked, paths, creditGateway, sessionId: session.id as string };
}

test('a conversation with thinking and tools is paid call by call, at what the service charged', async () => {
  const { standIn, task, credit, call, sent } = await creditTask();
  const events = await call('uses-two-tools');
  const calls = events.flatMap((event) => (event.type === 'tool_call' ? [event.call] : []));
  // The continuation belongs to the first answer and goes back with it in the second turn, beside
  // the tool results.
  const continuation = events.find((event) => event.type === 'continuation')?.value;
  expect(await credit.charge(CALL)).toMatchObject({ state: 'settled', admitted: true, replied: true });

  // The next turn needs an id of its own, or it would count as a repeat of the first.
  const second = { invocationId: 'run:invocation:2' };
  const results = calls.map(({ id }) => ({ role: 'tool' as const, content: 'seen', callId: id }));
  const answer = await call(
    'uses-two-tools',
    [...TASK, { role: 'assistant', content: 'Looking.', calls, continuation }, ...results],
    second,
  );
  expect(answer.at(-1)).toEqual({ type: 'stop', reason: 'complete' });
  // The charge is fetched before the totals are compared, since the view is to cover both calls.
  await credit.charge(second);

  // A call without an actual price makes the sum NaN, so a missing charge cannot pass as zero.
  const charged = (await standIn.read('creditCalls')).reduce(
    (sum, { actual_usd }) => sum + (actual_usd ?? Number.NaN),
    0,
  );
  expect(task.views.at(-1)).toMatchObject({ chargedUsd: charged, uncertainCalls: 0 });
  expect(task.views.filter(({ notice }) => notice)).toEqual([]);
  expect([task.admitted, task.stops]).toEqual([[CALL.invocationId, second.invocationId], []]);
  // What goes to the service must hold neither a provider's key header nor the word used in place
  // of a key.
  expect(JSON.stringify(await sent())).not.toMatch(/paid-with-credits|x-api-key/);
});

test('the same call is never sent twice', async () => {
  const { call, sent } = await creditTask();
  // Two at the same moment and a third afterwards cover both the race and the later repeat.
  // allSettled is used because a rejection is expected here.
  await Promise.allSettled([call('says-hello'), call('says-hello')]);
  await expect(call('says-hello')).rejects.toThrow();
  expect(await sent()).toHaveLength(1);
});

// The third column changes the account, the fourth the call context. With a cap of 0.001, the 1000
// output tokens at 15 dollars per million would alone cost 0.015. Of the three, only this refusal
// is reported as a cost limit.
test.each([
  [402, 'credit_balance', { credit_usd: 0 }, {}, 'does not have enough Vextal credit', false],
  [402, 'run_cap', {}, { runCapUsd: 0.001 }, 'reached the spending cap', true],
  [403, 'credits_mode_required', { access_mode: 'byok' as const }, {}, 'is not paying with Vextal credits', false],
])('a refusal %i %s costs nothing and says why', async (status, reason, account, context, words, costLimit) => {
  const { standIn, host, task, credit, call } = await creditTask(context);
  // The row's account comes last, so its access mode can replace "credits".
  await standIn.update('accounts', demo.accountId, { access_mode: 'credits', ...account });
  await expect(call('says-hello')).rejects.toThrow(`The model request failed (HTTP ${status}).`);
  expect(task.stops[0]).toEqual([expect.stringContaining(words), costLimit]);
  // A refused call has no charge to report, though its record stays with the reason.
  expect(await credit.charge(CALL)).toBeNull();
  expect([await listCreditRecords(host), task.admitted]).toMatchObject([[{ state: 'refused', reason }], []]);
});

test('a call that the service has sent already is not taken for free', async () => {
  const { host, task, credit, call } = await creditTask();
  await call('says-hello');
  // Takes the record from the store and its name from the list, so the device has forgotten the
  // call while the service still knows it.
  await host.store.remove(task.artifacts.pop() ?? '');
  await expect(call('says-hello')).rejects.toThrow('HTTP 409');
  expect(task.stops[0]?.[0]).toMatch(/^Vextal already sent this model call once\./);
  // The 409 is no refusal: the new record stays "dispatched", and its charge can still be asked
  // for below.
  expect(await listCreditRecords(host)).toMatchObject([{ state: 'dispatched' }]);
  expect(await credit.interrupted(CALL.invocationId)).toMatch(/Vextal charged \$0\.\d{4} for it\./);
});

// The last column is the id passed on with the stop. It is given while the charge is uncertain,
// and left out once the money is released.
test.each([
  [
    'breaks-off',
    'uncertain',
    /^The reply to this credit-funded call stopped before it finished\. Vextal may still/,
    UUID,
  ],
  ['is-down', 'released', /^The model provider did not complete this credit-funded call \(HTTP 503\)/, undefined],
])('a model that %s leaves the charge %s', async (play, state, message, named) => {
  const { task, credit, call } = await creditTask();
  await expect(call(play)).rejects.toThrow();
  expect(task.stops).toEqual([[expect.stringMatching(message), named]]);
  expect(await credit.charge(CALL)).toMatchObject({ state });
  // Compared with a boolean, so the released charge must also not produce the warning.
  expect(credit.unconfirmed().startsWith('Vextal has not confirmed')).toBe(state === 'uncertain');
});

test('an answer for another call is not read, and its turn is not admitted', async () => {
  const { task, call, creditGateway } = await creditTask();
  const { send } = creditGateway;
  // Every header now reads as a random id, so the answer seems to belong to some other call,
  // although its body is right.
  creditGateway.send = async (...request) => ({ ...(await send(...request)), headers: { get: () => randomUUID() } });
  await expect(call('says-hello')).rejects.toThrow();
  expect([task.admitted, task.stops[0]?.[1]]).toEqual([[], UUID]);
});

test('a call that cannot be recorded, or has no cap, is not sent', async () => {
  const full = await creditTask();
  // With 1024 artifacts in the list there is no room for the call's record, and without a record
  // nothing may be sent.
  full.task.artifacts.push(...Array.from({ length: 1024 }, (_, at) => `journal:${at}`));
  await expect(full.call('says-hello')).rejects.toThrow();
  expect([full.task.stops[0]?.[0], await full.sent()]).toEqual([expect.stringMatching(NOT_SENT), []]);

  // A cap of NaN stops the call even earlier: no record is left either.
  const uncapped = await creditTask({ runCapUsd: Number.NaN });
  await expect(uncapped.call('says-hello')).rejects.toThrow();
  expect([uncapped.task.stops[0]?.[0], uncapped.task.artifacts]).toEqual([expect.stringMatching(NOT_SENT), []]);
});

test('a charge that stays held is asked for six times, and later twice a minute until it is known', async () => {
  const { standIn, host, task, credit, call, asked, paths, sessionId } = await creditTask();
  await call('says-hello');
  const [row] = await standIn.read('creditCalls');
  // Puts the finished call back to "held"; the row read before keeps the true price for later.
  await standIn.update('creditCalls', UUID, { ...row, state: 'held' });
  expect(await credit.charge(CALL)).toMatchObject({ state: 'held', chargedUsd: null });
  // One question at once and one after each of the five delays in inspectDelaysMs make six.
  expect(await asked()).toHaveLength(6);

  // Remembers when each call was last asked about. It must be the same map in every round, or the
  // waiting time would be lost.
  const checkedAt = new Map<string, number>();
  await standIn.fault({ path: `${paths}/*`, status: 503, times: 1 });
  await standIn.update('creditCalls', UUID, { ...row, state: 'settled' });
  // The first round uses up the single 503. The second comes too soon to ask again; had it asked,
  // the record would be settled and not "unreadable".
  for (const _ of [1, 2]) await reconcileCreditRecords(host, sessionId, checkedAt);
  expect(await listCreditRecords(host)).toMatchObject([{ state: 'unreadable', reason: 'record_unavailable' }]);
  // Moving the last check back by 30 seconds makes the call due again without waiting.
  checkedAt.set(UUID, Date.now() - 30_000);
  await reconcileCreditRecords(host, sessionId, checkedAt);
  expect(task.views.at(-1)).toMatchObject({ chargedUsd: row?.actual_usd, uncertainCalls: 0 });
  expect(credit.unconfirmed()).toBe(creditTexts.retry);
});

test('a call whose record was lost counts as sent, even while nothing can be written', async () => {
  const { host, task, credit } = await creditTask();
  // The list names a record that the store does not hold. The name alone is enough to treat the
  // call as sent.
  task.artifacts.push(`credit:${UUID}`);
  host.save = () => Promise.reject(new Error('The disk is full.'));
  expect(await credit.interrupted(CALL.invocationId)).toContain('Vextal has not confirmed its charge');
  // No artifact names this second call, so it can be said plainly that it was not sent, even
  // though saving fails.
  expect(await credit.interrupted('run:invocation:2')).toContain('It was not sent');
});
