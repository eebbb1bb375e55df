/*
 * Drives the run loop from its options to its `RunResult`, with scripted replies in place of a
 * provider. A scripted run keeps its journal entries, requests, executed tool inputs, reports and
 * guard events, so a test can start it again and see what is replayed and what is done anew. That
 * state is shared between starts, so counts add up over them. The expected numbers rest on replies
 * that use 100 input and 10 output tokens unless told otherwise, and on prices of 1 dollar per
 * million tokens in and 2 out.
 */
import type { Play } from '@tarrowind/stand-ins/models/reply.ts';
import { PROTOCOLS, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { describe, expect, test, vi } from 'vitest';
import { createProviderAdapter } from '../providers/adapter.ts';
import type { ProviderEvent } from '../providers/contract.ts';
import { operationDigest } from '../records/digests.ts';
import type { AgentLoopOptions, PriorMessage } from './options.ts';
import { BUDGET, CONTEXT, calls, MODEL, never, type Reply, says, scriptedRun, used } from './testing/scripted-run.ts';

const fails = () => Promise.reject(new Error('no'));
const stop = (reason: string) => ({ type: 'stop', reason }) as ProviderEvent;
const text = (piece: string): ProviderEvent => ({ type: 'text', text: piece });
/**
 * One pair is a user message and the answer to it, so `history(21)` makes 42 messages, beginning
 * with the user.
 */
const history = (pairs: number, content = 'x'): PriorMessage[] =>
  Array.from({ length: pairs * 2 }, (_, index) => ({ role: index % 2 ? 'assistant' : 'user', content }));

test('works through a tool round to the answer, and replays all of it under the same id', async () => {
  const run = scriptedRun([calls(['echo', { b: 'é', a: 1 }]), says('Done')]);
  const pieces: string[] = [];
  const options = { parentRunId: 'task', priorMessages: history(1), onText: (piece: string) => pieces.push(piece) };
  const result = await run.start(options);

  // Two turns of 100 and 10 tokens cost 200 × 1 + 20 × 2 = 240 millionths of a dollar.
  expect(result).toEqual({
    runId: 'run',
    status: 'completed',
    text: 'Done',
    context: CONTEXT,
    turns: 2,
    inputTokens: 200,
    outputTokens: 20,
    costUsd: 0.00024,
  });
  expect(pieces).toEqual(['Done']);
  const { messages, tools } = run.requests[1]!;
  expect(messages[0]!.content).toMatch(/^You are Vextal Agent\..*\n\nPrevious conversation.*\n\nThe project’s rules$/);
  // The system message and the two earlier messages come first, so the task is at index 3. The
  // tool echoes its input with sorted keys, although the call gave `b` before `a`.
  expect(messages.slice(3)).toMatchObject([
    { role: 'user', content: 'Do it' },
    { role: 'assistant', calls: [{ id: 'call-0' }], continuation: { protocol: 'openai-chat', value: null } },
    { role: 'tool', content: '{"a":1,"b":"é"}', callId: 'call-0' },
  ]);
  // The digest is rebuilt from what was really sent. A change in how these five parts are formed
  // would keep saved runs from being replayed.
  expect(run.entries.get('run:invocation:2')!.operation.digest).toBe(
    operationDigest({ model: MODEL, messages, tools, context: CONTEXT, maxOutputTokens: 1000 }),
  );
  // The loop aborts its own signal when it ends, even after success, so that nothing started for
  // the run outlives it.
  expect(run.requests[1]!.signal.aborted).toBe(true);

  expect(await run.start(options)).toEqual(result);
  // Still the numbers of the first start: the replay neither asked the provider nor ran the tool
  // again.
  expect([run.requests.length, run.executed.length]).toEqual([2, 1]);
  // Reports, in contrast, are sent again for replayed turns, and must be equal to the first ones.
  expect(run.reports.slice(2)).toEqual(run.reports.slice(0, 2));
  expect(run.reports[0]).toMatchObject({ id: 'run:invocation:1', parentRunId: 'task', status: 'complete' });
  // Another task changes the request and thus its digest, so the entry kept under this run id no
  // longer fits.
  expect((await run.start({ task: 'Another' })).reason).toMatch(/journal could not confirm whether this request/);
});

test.each<[string, Partial<AgentLoopOptions>, string]>([
  ['a blank task', { task: ' ' }, 'invalid_options'],
  ['an endless budget', { budget: { ...BUDGET, maxCostUsd: Infinity } }, 'invalid_options'],
  ['an effort that the protocol lacks', { model: { ...MODEL, reasoningEffort: 'low' } }, 'invalid_options'],
  ['a tool twice', { tools: Array(2).fill(scriptedRun([]).options.tools[0]) }, 'invalid_options'],
  ['no context', { resolve: fails }, 'resolve_failed'],
  ['a context of no manifest', { resolve: async () => ({ ...CONTEXT, manifestHash: '' }) }, 'resolve_failed'],
  ['too many earlier messages', { priorMessages: history(21) }, 'resolve_failed'],
  ['too long earlier messages', { priorMessages: history(1, 'é'.repeat(30_000)) }, 'resolve_failed'],
  ['earlier messages out of order', { priorMessages: history(1).reverse() }, 'resolve_failed'],
  ['a cancellation', { signal: AbortSignal.abort(), resolve: never }, 'aborted'],
])('does not begin with %s', async (_, changes, code) => {
  const run = scriptedRun([]);
  await expect(run.start(changes)).rejects.toMatchObject({ name: 'AgentRunError', code });
  // These failures are thrown before the first turn, so there is neither a journal entry nor a
  // guard event to clear up.
  expect([...run.entries, ...run.guards]).toEqual([]);
});

describe('the budget', () => {
  const RESPONSES = { ...MODEL, protocol: 'openai-responses' } as const;
  /** The most tokens that the last request of such a run may be counted as. */
  async function lastInputBound(...replies: Reply[]): Promise<number> {
    const run = scriptedRun(replies);
    await run.start();
    const { messages, tools } = run.requests.at(-1)!;
    // Follows the ledger's own bound and has to change with it: a token for each byte of JSON,
    // plus fixed allowances. Two messages add 256 + 64 × 3 = 448.
    return Buffer.byteLength(JSON.stringify({ messages, tools })) + 256 + 64 * (messages.length + 1);
  }

  test('limits the output to what is left, and starts no call that it cannot cover', async () => {
    const bound = await lastInputBound(says(''));
    // The token cases leave exactly 1 or 16 tokens for output, or just too few; the second
    // protocol is not started with less than 16. In money, 41 millionths left after the input buy
    // 20 output tokens at 2 each, while 1 buys none. Free models run on a budget of zero, and
    // 65,536 caps the output whatever the model allows. A window of 100 is always too small, as
    // the allowances alone exceed it.
    const cases: [Partial<AgentLoopOptions>, number | RegExp][] = [
      [{ budget: { ...BUDGET, maxTokens: bound + 1 } }, 1],
      [{ budget: { ...BUDGET, maxTokens: bound } }, /token budget cannot cover/],
      [{ budget: { ...BUDGET, maxTokens: bound + 16 }, model: RESPONSES }, 16],
      [{ budget: { ...BUDGET, maxTokens: bound + 15 }, model: RESPONSES }, /token budget cannot cover/],
      [{ budget: { ...BUDGET, maxCostUsd: (bound + 41) / 1e6 } }, 20],
      [{ budget: { ...BUDGET, maxCostUsd: (bound + 1) / 1e6 } }, /another output token/],
      [{ budget: { ...BUDGET, maxCostUsd: (bound - 1) / 1e6 } }, /cost budget cannot cover another invocation/],
      [
        { budget: { ...BUDGET, maxCostUsd: 0 }, model: { ...MODEL, inputUsdPerMillion: 0, outputUsdPerMillion: 0 } },
        1000,
      ],
      [{ model: { ...MODEL, maxOutputTokens: 1_000_000 } }, 65_536],
      [{ model: { ...MODEL, contextWindow: 100 } }, /context window/],
    ];
    for (const [changes, expected] of cases) {
      // One output token stays within even the smallest limit in the table.
      const run = scriptedRun([says('', used({ outputTokens: 1 }))]);
      const result = await run.start(changes);
      if (typeof expected === 'number') expect(run.requests[0]!.maxOutputTokens).toBe(expected);
      else
        expect([result.status, result.reason, run.reports]).toEqual(['limited', expect.stringMatching(expected), []]);
    }
  });

  // The first turn uses 100 + 10 = 110 tokens, or 100 + 2 × 10 = 120 millionths of a dollar. The
  // second must still cover its input bound, which leaves 20 tokens, or 41 millionths, again
  // enough for 20. Were the first turn's whole reservation kept, the second could not start.
  test.each([
    ['tokens', (bound: number) => ({ maxTokens: bound + 110 + 20 })],
    ['money', (bound: number) => ({ maxCostUsd: (bound + 120 + 41) / 1e6 })],
  ])('leaves a turn only the %s that the one before it did not use', async (_, limitFor) => {
    const replies = [calls(['echo', {}]), says('')];
    const limit = limitFor(await lastInputBound(...replies));
    const run = scriptedRun(replies);
    await run.start({ budget: { ...BUDGET, ...limit } });
    expect(run.requests[1]?.maxOutputTokens).toBe(20);
  });

  test('judges the context window by what the provider counted last', async () => {
    const run = scriptedRun([calls(['echo', {}]), says('')]);
    // The long context leaves the first turn at most 500 tokens of the window. The provider then
    // counts only 100 for it, which makes room for more than 500 in the second.
    await run.start({ render: () => 'x'.repeat(1800), model: { ...MODEL, contextWindow: 1500 } });
    expect(run.requests.map((request) => request.maxOutputTokens > 500)).toEqual([false, true]);
  });

  // The request allows 1000 output tokens, so 1001 overruns it. Reasoning is given some room: 1500
  // with 1400 of it reasoning passes, but two million does not, although only one token of that is
  // visible. An unknown count cannot be settled.
  test.each([
    [{ outputTokens: 1001 }, 'limited'],
    [{ inputTokens: 50_000 }, 'limited'],
    [{ outputTokens: 1500, reasoningTokens: 1400 }, 'completed'],
    [{ outputTokens: 2_000_000, reasoningTokens: 1_999_999 }, 'limited'],
    [{ outputTokens: null }, 'needs_attention'],
  ])('a usage of %j ends as %s', async (usage, status) => {
    const run = scriptedRun([says('Hi', used(usage))]);
    // The text is kept even when the usage ends the run.
    expect(await run.start()).toMatchObject({ status, text: 'Hi', ...('reasoningTokens' in usage ? {} : usage) });
    expect(run.reports).toHaveLength(1);
  });

  test('ends after the tool round of its last turn', async () => {
    const run = scriptedRun([calls(['echo', {}])]);
    expect(await run.start({ budget: { ...BUDGET, maxTurns: 1 } })).toMatchObject({ status: 'limited', turns: 1 });
    // The last turn's calls are still carried out. The limit is met only when another turn would
    // begin.
    expect([run.executed, run.guards]).toEqual([[{}], [{ kind: 'turn_limit', runId: 'run' }]]);
  });
});

describe('a turn that goes wrong', () => {
  const call = calls(['echo', {}]);

  // In a script, an `Error` makes the stream fail at that point, and the last event is the stop,
  // so `slice(0, -1)` leaves a reply without one. Only the broken stream counts as a failed
  // request; the others arrived but cannot be read. Nine pieces of 2 ** 20 characters make an
  // answer of over nine million.
  test.each<[string, Reply, string]>([
    ['a broken stream', [used(), new Error('reset')], 'request'],
    ['a malformed reply', [used(), Object.assign(new Error(), { code: 'malformed_reply' })], 'reply'],
    ['no stop', call.slice(0, -1), 'reply'],
    ['an event after the stop', [...call, text('more')], 'reply'],
    ['an unknown stop', [used(), stop('tired')], 'reply'],
    ['65 calls', calls(...Array(65).fill(['echo', {}])), 'reply'],
    ['an endless answer', [used(), ...Array(9).fill(text('x'.repeat(2 ** 20))), stop('complete')], 'reply'],
    [
      'the continuation of another protocol',
      [{ type: 'continuation', value: { protocol: 'google-gemini', value: [] } }, ...call],
      'reply',
    ],
  ])('%s is reported, not acted on and never asked again', async (_, reply, turnFailure) => {
    const run = scriptedRun([reply]);
    expect(await run.start()).toMatchObject({ status: 'needs_attention', turnFailure, text: '', turns: 1 });
    // The entry was prepared but never completed. The second start finds it pending and ends
    // there, without a second request or report.
    expect((await run.start()).reason).toMatch(/^A previous invocation is unconfirmed/);
    expect([run.requests.length, run.executed, run.reports.map(({ status }) => status)]).toEqual([1, [], ['error']]);
  });

  // The last column is the status reported for the turn, not for the run: calls that do not fit
  // the stop end the run, although the turn itself was complete.
  test.each<[Reply, string, RegExp, string]>([
    [[used(), stop('length')], 'limited', /reached its output limit/, 'limited'],
    [[used(), stop('refused')], 'error', /refused this request/, 'error'],
    [[used(), stop('tool_calls')], 'needs_attention', /without supplying/, 'complete'],
    [[...call.slice(0, -1), stop('complete')], 'needs_attention', /without a tool-call completion/, 'complete'],
  ])('stop %#', async (reply, status, reason, reported) => {
    const run = scriptedRun([reply]);
    expect(await run.start()).toMatchObject({ status, reason: expect.stringMatching(reason) });
    expect([run.reports[0]!.status, run.executed]).toEqual([reported, []]);
  });

  test('a reply that cannot be saved is not acted on', async () => {
    const run = scriptedRun([call]);
    // Only the saving is replaced, so the call is prepared as usual and the reply arrives. The
    // timeout of 1 ms keeps the test from waiting.
    const result = await run.start({ journal: { ...run.options.journal, complete: never }, journalTimeoutMs: 1 });
    expect([result.turnFailure, run.reports[0]!.status, run.executed]).toEqual(['receipt', 'complete', []]);
  });

  test('an unconfirmed report stops the run, which later goes on without asking again', async () => {
    const run = scriptedRun([call, says('Done')]);
    // The failing guard must not hide the reason: the loop ignores its rejection and still returns
    // the result.
    const stopped = await run.start({ report: never, reportTimeoutMs: 1, guard: fails });
    expect([stopped.reason, run.executed]).toEqual([expect.stringMatching(/^Usage reporting is unconfirmed/), []]);
    const onText = () => expect.unreachable();
    // Two requests over both starts: the first reply comes from the journal, and only the answer
    // is asked for anew.
    expect([(await run.start({ onText })).status, run.requests.length]).toEqual(['completed', 2]);
  });

  test('a cancelled call is reported with what it used, though its adapter hangs', async () => {
    const cancel = new AbortController();
    // A function in a script runs when the stream reaches it. The usage comes before the
    // cancellation, which is why the 100 input tokens are known.
    const run = scriptedRun([[used(), () => cancel.abort(), never]]);
    expect(await run.start({ signal: cancel.signal })).toMatchObject({ status: 'aborted', inputTokens: 100 });
    expect([run.reports[0]!.status, run.guards[0]!.kind]).toEqual(['aborted', 'cancelled']);
  });

  test.each([
    ['run:invocation:1', { digest: 'other' }, /saved invocation does not match/],
    ['run:invocation:1', { continuation: { protocol: 'openai-chat' } }, /continuation is incomplete/],
    ['run:tool:1:1', { content: 1 }, /saved tool result does not match/],
  ])('a damaged %s (%j) is not replayed', async (id, damage, reason) => {
    const run = scriptedRun([call, says('Done')]);
    await run.start();
    // Changes the saved record in place after a full run, so the next start replays from the
    // damaged entry.
    Object.assign(run.entries.get(id)!.result as object, damage);
    expect((await run.start()).reason).toMatch(reason);
  });
});

describe('the completion check', () => {
  // The ids are sorted and named once each. Stages are listed by their bare names, in brackets.
  test.each([
    [['b', 'a', 'b'], 'before finishing: a, b. Use'],
    [['stage:test', 'stage:build'], 'before finishing (build, test). Use'],
  ])('sends the model back to %j', async (pending, notice) => {
    // One answer for each check: work is pending after the first reply and none after the second.
    const answers = [pending, []];
    const run = scriptedRun([says('Too early \n'), says('Done')], { pendingWork: () => answers.shift()! });
    const result = await run.start();
    expect(result).toMatchObject({ status: 'completed', text: 'Done', turns: 2 });
    expect(run.requests[1]!.messages.slice(2)).toEqual([
      { role: 'assistant', content: 'Too early' },
      { role: 'user', content: expect.stringContaining(notice) },
    ]);
    // Both answers are used up by now, so the replay relies on the journalled outcome of the
    // checks.
    expect(await run.start()).toEqual(result);
  });

  test.each(PROTOCOLS)('%s: goes on after a silent reply, also in a run of an earlier version', async (protocol) => {
    // Plays three turns: a tool call, then thinking without text or calls, then the answer once
    // the notice of the completion check is among the messages.
    const silent: Play = ({ asked }) => {
      if (JSON.stringify(asked.messages).includes('Host completion check')) return { text: 'Done.' };
      return asked.messages.length > 1 ? { thinking: 'Hm.' } : { thinking: 'Look.', calls: [{ name: 'echo' }] };
    };
    const models = await startModels({ plays: { silent } });
    const provider = createProviderAdapter({ protocol, endpoint: models.endpoint(protocol).baseUrl, apiKey: '' });
    const model = models.model('silent', protocol);
    const answers = [['child'], []];
    const inputSchema = { type: 'object', properties: { at: { type: 'string', maxLength: 16_000 } } };
    const run = scriptedRun([], { inputSchema, pendingWork: () => answers.shift()! });
    const stream = vi.spyOn(provider, 'stream');
    const result = await run.start({ provider, model });
    expect(result).toMatchObject({ status: 'completed', text: 'Done.', turns: 3 });

    // That one left the silent reply out.
    const { name, description } = run.options.tools[0]!;
    // Takes out assistant messages with neither text nor calls. The digest must be the same
    // without them, or runs journalled that way could not be resumed.
    const messages = stream.mock.lastCall![0].filter(
      ({ role, content, calls }) => role !== 'assistant' || content || calls,
    );
    const request = { model, messages, tools: [{ name, description, inputSchema }], context: CONTEXT };
    const digest = operationDigest({ ...request, maxOutputTokens: model.maxOutputTokens });
    expect(run.entries.get('run:invocation:3')!.operation.digest).toBe(digest);
    // This start uses the scripted provider, which has no replies to give. It still reaches the
    // same result, and the empty list of requests shows that it was not asked.
    expect([await run.start({ model }), run.requests]).toEqual([result, []]);
  });

  // A check that fails and one that returns an unusable id end alike: the answer is not accepted
  // while open work cannot be ruled out.
  test.each([fails, () => ['not an id!']])('does not finish what it cannot check', async (pendingWork) => {
    const run = scriptedRun([says('Done')], { pendingWork });
    expect((await run.start()).reason).toMatch(/^Completion could not be checked/);
  });
});
