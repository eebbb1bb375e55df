import type { RunStopCause } from '@tarrowind/shared/agent/views/run-status.ts';
import { allPlays } from '@tarrowind/stand-ins/models/plays/all-plays.ts';
import type { Play } from '@tarrowind/stand-ins/models/reply.ts';
import { expect, test } from 'vitest';
import { spawnEngine } from '../../../../testing/spawn-engine.ts';
import { AMPLE_BUDGET, type ModelChoice, startModelAgent } from '../../../testing/start-model-agent.ts';

const SEARCH = 'tool: vextal_search {"query":"login"}';

/**
 * The same call comes back on every turn, so a task with such a play never finishes by itself.
 * With `query` it ends as a repetition, with `question` as a call that cannot be formed.
 */
const searching =
  (raw: string): Play =>
  () => ({ calls: [{ name: 'vextal_search', raw }] });
const plays: Record<string, Play> = {
  ...allPlays,
  'goes-in-circles': searching('{"query":"again"}'),
  'never-learns': searching('{"question":"again"}'),
  crashes: () => ({ text: '', fault: { status: 500 } }),
  'signs-its-search': ({ turn }) =>
    turn > 0
      ? { text: 'Found.' }
      : { thinking: 'It is known.', calls: [{ name: 'vextal_search', input: { query: 'a' } }], habits: ['signed'] },
};

test('each way of failing has its sentence and its cause, and is never tried again', async () => {
  const agent = await startModelAgent({ server: { plays } });
  const unavailable: RunStopCause = { reason: 'endpoint_unavailable' };
  // The intersection with string takes undefined out of the optional field's type.
  const limit = (which: RunStopCause['limit'] & string): RunStopCause => ({ reason: 'guard_limit', limit: which });
  // The last number counts model requests. It is 0 where a limit already forbids the first call
  // and 1 where the first reply ends the task without a retry. Both looping plays end at the
  // fourth request, unless a budget of two turns ends one sooner.
  const cases: [string, ModelChoice, state: string, RegExp, RunStopCause | undefined, requests: number][] = [
    ['rejects-the-key', {}, 'needs_attention', /rejected the saved API key/, undefined, 1],
    ['unheard-of', {}, 'needs_attention', /could not find this model/, undefined, 1],
    ['is-busy', {}, 'needs_attention', /rate limiting/, undefined, 1],
    ['is-down', {}, 'needs_attention', /reported an internal error/, unavailable, 1],
    ['breaks-off', {}, 'needs_attention', /did not complete this turn/, unavailable, 1],
    ['sends-broken-json', {}, 'needs_attention', /could not be read/, { reason: 'model_reply_unreadable' }, 1],
    ['forgets-usage', {}, 'needs_attention', /did not report complete token usage/, undefined, 1],
    ['refuses', {}, 'error', /This task did not complete/, undefined, 1],
    [
      'never-learns',
      {},
      'needs_attention',
      /could not form a valid call.*model\.$/,
      { reason: 'tool_call_invalid' },
      4,
    ],
    ['goes-in-circles', {}, 'needs_attention', /repeated the same tool requests/, limit('repeated_steps'), 4],
    ['goes-in-circles', { budget: { maxTurns: 2 } }, 'limited', /did not complete/, limit('turns'), 2],
    ['writes-a-book', {}, 'limited', /did not complete/, limit('output'), 1],
    ['says-hello', { budget: { maxTokens: 100 } }, 'limited', /total token limit/, limit('tokens'), 0],
    ['says-hello', { budget: { maxCostUsd: 0 } }, 'limited', /saved cost limit/, limit('cost'), 0],
    ['says-hello', { model: { contextWindow: 100 } }, 'limited', /context window/, limit('context_window'), 0],
  ];
  for (const [play, choice, state, error, cause, requests] of cases) {
    // The cases share one agent, so the list is emptied in place to let each count start from
    // zero.
    agent.models.requests.length = 0;
    // A case replaces only the limits that it names; the ample ones keep the others from ending
    // the run first.
    const run = { models: [await agent.selection(play, choice)], budget: { ...AMPLE_BUDGET, ...choice.budget } };
    const status = await agent.ended(await agent.startRun(run));
    const seen = [status.state, status.error, status.stopCause, agent.models.requests.length];
    expect.soft(seen, play).toEqual([state, expect.stringMatching(error), cause, requests]);
    // A budget warning may come before the notice of the limit itself, so it is passed over.
    // Without a limit in the expected cause, both sides are undefined.
    const notice = status.guardNotices?.find(({ kind }) => kind !== 'budget_warning');
    expect.soft(notice?.limit, play).toBe(cause?.limit);
  }
});

test('after Stop the call’s usage still arrives; after a sign-out nothing does', async () => {
  const agent = await startModelAgent();
  const helper = await agent.agentPlaying('follows-the-task', { protocol: 'anthropic-messages' });
  // Returns only when the first words have been shown while the long wait holds the reply open, so
  // what follows interrupts a call that is under way.
  async function streaming() {
    const runId = await agent.startTask(helper, 'say: Begun\nwait: 600');
    await agent.statusWhen(runId, ({ text }) => text === 'Begun');
    return runId;
  }

  const stopped = await streaming();
  await agent.handlers['agent.cancel']({ runId: stopped });
  expect(await agent.ended(stopped)).toMatchObject({ state: 'aborted', text: 'Begun' });
  const reported = [{ response_status: 'aborted', input_tokens: expect.any(Number) }];
  expect(await agent.standIn.read('usage')).toMatchObject(reported);

  const signedOut = await streaming();
  agent.engine.nativeAgent.endSession();
  expect(await agent.ended(signedOut)).toMatchObject({ state: 'aborted', stopCause: { detail: 'signed_out' } });
  // The array must match in length too, so the one report of the stopped task is still the only
  // one.
  expect(await agent.standIn.read('usage')).toMatchObject(reported);
});

test('a call that the service does not admit is not sent', async () => {
  const agent = await startModelAgent();
  const helper = await agent.agentPlaying();
  // The context's receipt passes.
  await agent.standIn.fault({ path: '/agent/native/sessions/*', delayMs: 0, times: 1 });
  // The first request to this path has used up the fault without delay, so the second one gets the
  // 403.
  await agent.standIn.fault({ path: '/agent/native/sessions/*', status: 403, times: 1 });
  expect(await agent.ended(await agent.startTask(helper, 'say: Hi'))).toMatchObject({
    state: 'needs_attention',
    stopCause: { reason: 'access_changed', detail: 'access_revoked' },
  });
  expect(agent.models.requests).toEqual([]);
});

// The number says how many matching requests pass before the refused one. For the note it is 3:
// the context's receipt, the turn and that turn's usage report go through, and the fourth request
// is refused.
test.each([
  ['a call', '/agent/native/sessions/*', 1, 'say: Hi'],
  ['a search', '/agent/native/context-inventory', 1, SEARCH],
  ['a note', '/agent/native/sessions/*', 3, 'tool: write_memory {"title":"Port","content":"It is 8080."}'],
])('a refusal just before %s leaves a task that can be resumed', async (_, path, earlier, task) => {
  const agent = await startModelAgent();
  const { standIn, models } = agent;
  const helper = await agent.agentPlaying('follows-the-task', { agent: { memoryMode: 'read-write' } });
  await standIn.fault({ path, delayMs: 0, times: earlier });
  await standIn.fault({ path, status: 422, times: 1 });
  const runId = await agent.startTask(helper, task);
  expect(await agent.ended(runId)).toMatchObject({ state: 'needs_attention', recovery: { state: 'available' } });

  await agent.request('agent.local.resume', { agentId: helper.id, runId });
  const { state, results } = await agent.ended(runId);
  // Had the refused step cost a model request of its own, there would be more requests than turns.
  expect([state, models.requests.length]).toEqual(['completed', results[0]!.turns]);
  expect(await standIn.read('usage')).toHaveLength(models.requests.length);
});

test.each([
  ['its server turned down', 'wrong'],
  ['had a key with dots in its middle, as an earlier version saved it,', 'r•••t'],
])('a call that %s is made again when the task is resumed, and counted once', async (_, refusedKey) => {
  const agent = await startModelAgent({ server: { key: 'right' } });
  const { standIn, models, vault } = agent;
  const helper = await agent.agentPlaying();
  // The id of the saved key is found by its value. Only the vault's copy is then changed; the
  // server goes on expecting 'right', so putting that back is enough for the resumed task.
  const [keyId] = [...vault.secrets].find(([, secret]) => secret === 'right')!;
  await vault.set(keyId, refusedKey);
  const runId = await agent.startTask(helper, SEARCH);
  expect(await agent.ended(runId)).toMatchObject({
    state: 'needs_attention',
    error: expect.stringMatching(/rejected the saved API key/),
    recovery: { state: 'available' },
  });

  await vault.set(keyId, 'right');
  await agent.request('agent.local.resume', { agentId: helper.id, runId });
  expect(await agent.ended(runId)).toMatchObject({ state: 'completed', results: [{ turns: 2 }] });
  // A search takes two turns, one to ask for it and one to answer. Two and two therefore mean that
  // the refused attempt was added to neither count.
  expect([models.asked.length, (await standIn.read('usage')).length]).toEqual([2, 2]);
});

test('a task is resumed only if its model surely did not work on the last call, and never to the same end', async () => {
  const agent = await startModelAgent({ server: { plays } });
  // The values are the expected recovery states. A reply that broke off leaves open whether the
  // model worked, so it needs a review. Undefined stands for no recovery at all, as with a task
  // that would only go in circles again.
  const ways = {
    'unheard-of': 'available',
    'is-busy': 'available',
    'is-down': 'available',
    'is-given-up-by-its-gateway': 'review_required',
    crashes: 'review_required',
    'breaks-off': 'review_required',
    refuses: undefined,
    'never-learns': undefined,
    'goes-in-circles': undefined,
  };
  for (const [play, state] of Object.entries(ways)) {
    const { recovery } = await agent.ended(await agent.startTask(await agent.agentPlaying(play), 'Go.'));
    expect.soft(recovery?.state, play).toBe(state);
  }
});

test('a reply that came in is kept through an outage', async () => {
  const agent = await startModelAgent({ settings: { checkFreshMs: 0 } });
  const { standIn, models } = agent;
  const runId = await agent.startTask(await agent.agentPlaying(), 'say: Begun\nwait: 1');
  // The outage must begin after the model was asked, or the task would be held up before its call.
  await expect.poll(() => models.requests).toHaveLength(1);
  await standIn.clearRequests();
  await standIn.fault({ path: '/me', status: 503 });
  // The fault has no count and lasts until it is cleared. Waiting for a fourth request makes sure
  // that the task outlives several failed checks and not just one.
  await expect.poll(async () => (await standIn.requests({ path: '/me' })).length).toBeGreaterThan(3);
  await standIn.clearFaults();
  expect(await agent.ended(runId)).toMatchObject({ state: 'completed', results: [{ turns: 1 }] });
});

test('who has just started a task hears of an outage before its first call, and can resume it', async () => {
  const agent = await startModelAgent();
  const helper = await agent.agentPlaying('says-hello');
  // The context's receipt passes.
  await agent.standIn.fault({ path: '/agent/native/sessions/*', delayMs: 0, times: 1 });
  // Without a count this fault meets repeated attempts as well, so it has to be cleared before the
  // task is resumed.
  await agent.standIn.fault({ path: '/agent/native/sessions/*', status: 503 });
  const runId = await agent.startTask(helper, 'Go.');
  expect(await agent.ended(runId)).toMatchObject({ state: 'needs_attention', recovery: { state: 'available' } });
  await agent.standIn.clearFaults();
  await agent.request('agent.local.resume', { agentId: helper.id, runId });
  expect(await agent.ended(runId)).toMatchObject({ state: 'completed', results: [{ turns: 1 }] });
});

test('a refused usage report stops the task; resumed, it goes on where it was and is counted once', async () => {
  const agent = await startModelAgent({ server: { plays } });
  const { standIn, models } = agent;
  // Without its own signatures, which were saved, the model would refuse to go on.
  const helper = await agent.agentPlaying('signs-its-search');
  // The context's receipt and the first turn pass.
  await standIn.fault({ path: '/agent/native/sessions/*', delayMs: 0, times: 2 });
  // The third request, the usage report of the first turn, is the one refused; the model's reply
  // is there by then.
  await standIn.fault({ path: '/agent/native/sessions/*', status: 422, times: 1 });
  const runId = await agent.startTask(helper, 'Look it up.');
  expect(await agent.ended(runId)).toMatchObject({
    state: 'needs_attention',
    stopCause: { reason: 'usage_unconfirmed' },
    recovery: { state: 'available' },
  });

  await agent.request('agent.local.resume', { agentId: helper.id, runId });
  expect(await agent.ended(runId)).toMatchObject({ state: 'completed', results: [{ turns: 2 }] });
  // One request was made before the stop and one after it, so the first turn was not asked for
  // again although its report had failed.
  expect([models.requests.length, (await standIn.read('usage')).length]).toEqual([2, 2]);
});

test('after a kill, what was recorded is resumed and what was under way is not repeated', async () => {
  const agent = await startModelAgent();
  const { standIn, models, cwd } = agent;
  const { id: agentId } = await agent.agentPlaying('follows-the-task', { agent: { maxConcurrentRuns: 2 } });
  // The first task is killed while its model is replying, the second while the usage report of a
  // finished reply is held up. Only the second can be resumed without a review.
  const [inCall, betweenCalls] = [crypto.randomUUID(), crypto.randomUUID()];
  const again = await agent.restart(async () => {
    const doomed = await spawnEngine({ secrets: [...agent.vault.secrets] });
    // The request ids chosen by the test serve as run ids later, so the next engine can be asked
    // about these runs.
    const start = (clientRequestId: string, task: string) =>
      doomed.request('agent.local.start', { cwd, agentId, clientRequestId, task });
    try {
      await start(inCall, 'say: Begun\nwait: 600');
      await expect.poll(() => models.requests).toHaveLength(1);
      // Clears away what the first task sent, so that the usage request awaited below can only be
      // the second task's.
      await standIn.clearRequests();
      await standIn.fault({ path: '/agent/native/sessions/*', delayMs: 0, times: 2 });
      // Two requests pass and the third hangs for 600,000 ms, ten minutes, far longer than the
      // engine lives.
      await standIn.fault({ path: '/agent/native/sessions/*', delayMs: 600_000, times: 1 });
      await start(betweenCalls, SEARCH);
      const requested = async () => (await standIn.requests()).map(({ path }) => path);
      await expect.poll(requested).toContainEqual(expect.stringMatching(/\/usage$/));
    } finally {
      // The engine is killed even if a wait above fails, or it would outlive the test.
      await doomed.kill();
    }
  });
  const resume = (runId: string) => again.handlers['agent.local.resume']({ cwd, agentId, runId });

  const needsReview = { state: 'review_required', reason: 'uncertain_operation' };
  expect(await again.status(inCall)).toMatchObject({ state: 'needs_attention', recovery: needsReview });
  await expect(resume(inCall)).rejects.toThrow(/requires review/);
  await again.handlers['agent.resume']({ cwd, runId: inCall });
  expect((await again.ended(inCall)).results[0]!.reason).toMatch(/^A previous invocation is unconfirmed/);
  // Still one request for each task: the unconfirmed call was not sent again.
  expect(models.requests).toHaveLength(2);

  expect((await again.status(betweenCalls)).recovery).toEqual({ state: 'available', reason: 'interrupted' });
  await resume(betweenCalls);
  expect(await again.ended(betweenCalls)).toMatchObject({ state: 'completed', results: [{ turns: 2 }] });
  // The third request is the second turn of the resumed search. Both of its turns are reported;
  // the call that was cut off by the kill never is.
  expect([models.requests.length, (await standIn.read('usage')).length]).toEqual([3, 2]);
});
