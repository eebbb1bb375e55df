/*
 * Plays whole runs against scripted model replies and checks what becomes of the tool calls in
 * them: invalid, forbidden, refused, failed or repeated. Each test builds a run from its replies,
 * starts it, and compares the result with what the script recorded, such as requests, executed
 * calls, journal entries and guards. Several tests start the same run twice. The second start
 * meets the journal of the first, so the order of the starts matters.
 */
import { expect, test } from 'vitest';
import { calls, never, type Reply, says, scriptedRun } from '../testing/scripted-run.ts';
import { type ModelTool, ToolDeclined, ToolRefusal } from '../tool.ts';

/**
 * Reads the tool messages of the last request, which is what the model was told. A request carries
 * the whole conversation, so results of earlier rounds would be included.
 */
const toldLast = (run: ReturnType<typeof scriptedRun>) =>
  run.requests
    .at(-1)!
    .messages.filter(({ role }) => role === 'tool')
    .map(({ content }) => JSON.parse(content));

test('one invalid call keeps the whole reply from running, and the model is told of each', async () => {
  // Only the first call is valid. The others are cut-off JSON, an array instead of an object, and
  // two refusals by the tool itself. In "two\n\tlines " the newline and tab are one run of control
  // characters and become one space, the end is trimmed, and the empty text gets the default
  // sentence.
  const run = scriptedRun([
    calls(['echo', {}], ['echo', '{"a":'], ['echo', '[]'], ['echo', { bad: 'two\n\tlines ' }], ['echo', { bad: '' }]),
    says('Sorry'),
  ]);
  const result = await run.start();
  // Four of the five calls are bad, yet the count is 1: it counts replies, not calls.
  expect([result.status, result.invalidToolCalls, run.executed]).toEqual(['completed', 1, []]);
  expect(toldLast(run).map(({ error, problem }) => `${error}: ${problem}`)).toEqual([
    expect.stringMatching(/^not_executed: Another tool call/),
    'invalid_tool_call: The arguments are not valid JSON. Send one JSON object.',
    'invalid_tool_call: The arguments must be one JSON object.',
    'invalid_tool_call: two lines',
    'invalid_tool_call: The arguments do not match this tool’s input schema.',
  ]);
  expect(await run.start()).toEqual(result);
});

test('four invalid replies in a row end the run; a valid one starts the count anew', async () => {
  const bad = calls(['echo', { bad: 'no' }]);
  const run = scriptedRun([bad, bad, bad, calls(['echo', {}]), bad, bad, bad, bad]);
  // Three bad replies, a valid one and four more bad ones make 8 turns and 3 + 4 = 7 invalid
  // replies. The guard reports 4, the length of the last streak.
  expect(await run.start()).toMatchObject({ toolFailure: 'invalid_calls', turns: 8, invalidToolCalls: 7 });
  expect(run.guards).toEqual([{ kind: 'invalid_tool', runId: 'run', count: 4 }]);
});

// In the first row the valid call comes first, which shows that the names are checked before
// anything runs. The second row puts one event of a reply in front of a whole reply, so that the
// same call id occurs twice.
test.each<[string, Reply]>([
  ['an unknown tool', calls(['echo', {}], ['other', {}])],
  ['one call id twice', [calls(['echo', {}])[2]!, ...calls(['echo', {}])]],
])('%s runs nothing of its reply', async (_, reply) => {
  const run = scriptedRun([reply]);
  expect([(await run.start()).reason, run.executed]).toEqual([expect.stringMatching(/failed validation/), []]);
});

// The string "yes" is truthy but not `true`, so a loose test for truth would let it through. A
// rejected promise counts as a no.
test.each([async () => false, async () => 'yes' as never, () => Promise.reject(new Error())])(
  'only a plain yes is a permission',
  async (permission) => {
    const run = scriptedRun([calls(['echo', {}])]);
    expect((await run.start({ permission })).reason).toBe('Permission was not granted for echo.');
    // The missing entry shows that permission is settled before the tool operation reaches the
    // journal.
    expect([run.executed, run.entries.has('run:tool:1:1')]).toEqual([[], false]);
  },
);

test.each([
  [ToolRefusal, 'Call this tool again'],
  [ToolDeclined, 'Do not ask for this again'],
])('a refusal is a result that the model can read, also in a replay (%#)', async (Refusal, advice) => {
  let asked = 0;
  const run = scriptedRun([calls(['echo', {}]), says('I see')], {
    execute() {
      asked++;
      throw new Refusal('No such file.');
    },
  });
  // Two starts but one execution: the second start takes the refusal from the journal.
  expect([(await run.start()).status, (await run.start()).status, asked]).toEqual(['completed', 'completed', 1]);
  expect(toldLast(run)).toMatchObject([
    { tool: 'echo', executed: false, problem: 'No such file.', next: expect.stringContaining(advice) },
  ]);
});

// The second row returns a bigint, which JSON cannot hold. In the third, `cancel()` returns
// undefined, so `??` goes on to `never()` and the tool is still at work when the signal fires.
test.each<[string, (cancel: () => void) => unknown, string, RegExp]>([
  ['fails', () => Promise.reject(new Error('half done')), 'needs_attention', /durable receipt is unconfirmed/],
  ['gives no JSON', () => 1n, 'needs_attention', /durable receipt is unconfirmed/],
  ['is cancelled', (cancel) => cancel() ?? never(), 'aborted', /pending tool effect must be reconciled/],
])('a tool that %s is never run again', async (_, work, status, reason) => {
  const cancel = new AbortController();
  const run = scriptedRun([calls(['echo', {}])], { execute: () => work(() => cancel.abort()) });
  expect(await run.start({ signal: cancel.signal })).toMatchObject({ status, reason: expect.stringMatching(reason) });
  // Started without the cancelled signal, so it is the unconfirmed entry alone that stops this
  // run.
  expect((await run.start()).reason).toBe('A previous tool operation is unconfirmed. It will not be replayed.');
});

// The arguments are the same in every row, so the results decide. The same result or refusal four
// times stops the run, while changing, cut or still pending results do not.
test.each<[string, Partial<ModelTool>, boolean]>([
  ['the same result', {}, true],
  ['the same refusal', { execute: () => Promise.reject(new ToolRefusal('No.')) }, true],
  ['new results', { execute: (_, { operationId }) => operationId }, false],
  ['results that were cut', { execute: () => 'x'.repeat(70_000) }, false],
  ['work that is still pending', { isPendingObservation: () => true }, false],
])('the same call four times, with %s', async (_, echo, stopped) => {
  // "Done" is reached only if the guard lets the fourth call pass.
  const run = scriptedRun([...Array(4).fill(calls(['echo', { a: 1 }])), says('Done')], echo);
  expect((await run.start()).status).toBe(stopped ? 'needs_attention' : 'completed');
  expect(run.guards).toEqual(stopped ? [{ kind: 'repeated_tools', runId: 'run', count: 4 }] : []);
});
