/** Streams written by hand: what the stand-in would never send, and what must not rest on its writers alone. */
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { describe, expect, test } from 'vitest';
import { callOptions, cannedAdapter, replyOf, TASK } from '../testing/calls.ts';

/**
 * Plays the events to an adapter made for this one stream, with no tools on offer, and gathers the
 * whole reply. A stream that fails rejects the promise, which the cases with a code rest on.
 */
const read = (protocol: WireProtocol, events: unknown[]) =>
  replyOf(cannedAdapter(protocol, events).adapter.stream(TASK, [], callOptions(protocol)));

/** Each case is a stream, and what is read from it or the code with which it fails. */
function cases(protocol: WireProtocol, table: [string, unknown[], object | string][]): void {
  // Only the first member of a row goes into the test's name; the stream and the expectation
  // follow it.
  test.each(table)('%s', async (_, events, expected) => {
    // A string is the expected code, and the error's sentence is not compared. An object names
    // only the members that matter to its case. Arrays inside it must still agree in length, so
    // `calls: []` does demand that there are none.
    if (typeof expected === 'string') await expect(read(protocol, events)).rejects.toMatchObject({ code: expected });
    else expect(await read(protocol, events)).toMatchObject(expected);
  });
}

describe('Anthropic', () => {
  // Without an argument the start carries no counts, which must not hinder the reply.
  const start = (usage?: object) => ({ type: 'message_start', message: { usage } });
  // The index defaults to 0, the one that `delta` and `close` are fixed to, so these three speak
  // of the same block unless a case says otherwise.
  const open = (content_block: unknown, index = 0) => ({ type: 'content_block_start', index, content_block });
  const delta = (value: unknown) => ({ type: 'content_block_delta', index: 0, delta: value });
  const close = { type: 'content_block_stop', index: 0 };
  // Two events, to be spread into a stream: the stop reason and the last counts come first, then
  // the event that ends the message.
  const end = (stop_reason: string, usage?: object) => [
    { type: 'message_delta', delta: { stop_reason }, usage },
    { type: 'message_stop' },
  ];
  // The block brings a text of its own, so a reader that took only the deltas would lose the "a"
  // of "ab".
  const text = open({ type: 'text', text: 'a' });
  // The input is already whole here. Pieces that follow replace it and are not added to it:
  // `{"at":1}` here and a delta of `{"at":2}` leave `{"at":2}`.
  const tool = open({ type: 'tool_use', id: 't', name: 'look', input: { at: 1 } });

  test('cached input counts as input, and usage is told when it changes and at the end', async () => {
    // The three input counts exclude one another, so they are added: 10 + 5 + 2 = 17. Only the 5
    // that were read from the cache are told as cached.
    const counts = { input_tokens: 10, cache_read_input_tokens: 5, cache_creation_input_tokens: 2, output_tokens: 1 };
    // A null, or a count left out like that of the cache's creation, does not erase what the start
    // told. Only the output moves, from 1 to 50.
    const last = { input_tokens: null, cache_read_input_tokens: null, output_tokens: 50 };
    const { events } = await read('anthropic-messages', [start(counts), { type: 'ping' }, ...end('end_turn', last)]);
    // One usage comes from the start with 1, one from the changed counts with 50, and one more at
    // the end with the same 50. The ping adds none.
    expect(events.filter((event) => event.type === 'usage').map(({ usage }) => usage)).toEqual(
      [1, 50, 50].map((outputTokens) => ({ inputTokens: 17, cachedInputTokens: 5, outputTokens })),
    );
  });

  // The stop reason and the calls must agree both ways: a call that ends with "end_turn" is as
  // malformed as "tool_use" without a call. Events out of order are a provider's error, while a
  // reply that merely lacks its start, its end or the close of a block is incomplete. Once the
  // message has stopped nothing more is read, so even text that is no JSON does no harm there. A
  // count of -1 or of "2" becomes null and does not fail the reply.
  cases('anthropic-messages', [
    [
      'text in the block and in deltas',
      [start(), text, delta({ type: 'text_delta', text: 'b' }), delta({ type: 'new' }), close, ...end('stop_sequence')],
      { text: 'ab', continuation: { value: [{ text: 'ab' }] } },
    ],
    ['input whole in the block', [start(), tool, close, ...end('tool_use')], { calls: [{ arguments: '{"at":1}' }] }],
    [
      'input in pieces is saved in the block',
      [start(), tool, delta({ type: 'input_json_delta', partial_json: '{"at":2}' }), close, ...end('tool_use')],
      { continuation: { value: [{ input: { at: 2 } }] } },
    ],
    ['whatever follows the end', [start(), ...end('end_turn'), 'no JSON'], { stop: 'complete' }],
    [
      'a count that is none',
      [start({ input_tokens: -1, output_tokens: '2' }), ...end('end_turn')],
      { usage: { inputTokens: null, outputTokens: null } },
    ],
    ['calls without a stop for them', [start(), tool, close, ...end('end_turn')], 'malformed_reply'],
    ['a stop for calls without any', [start(), ...end('tool_use')], 'malformed_reply'],
    ['a paused turn', [start(), ...end('pause_turn')], 'incomplete_stream'],
    ['a block left open', [start(), text, ...end('end_turn')], 'incomplete_stream'],
    ['an end without a start', end('end_turn'), 'incomplete_stream'],
    ['a second start', [start(), start()], 'provider_error'],
    ['a block before the start', [text], 'provider_error'],
    ['an index used twice', [start(), text, close, text], 'provider_error'],
    ['a delta for a closed block', [start(), text, close, delta({})], 'provider_error'],
    ['the end mark of Chat', [start(), '[DONE]'], 'provider_error'],
    ['data that is no object', [[1]], 'invalid_request'],
  ]);
});

describe('Chat Completions', () => {
  // The null usage and error stand in each such piece and must be read as absent, not as a count
  // or a failure. The choice has no index, which is accepted as the first answer.
  const delta = (value: object) => ({ choices: [{ delta: value }], usage: null, error: null });
  // A piece without an id has no name either, unless the case gives one. That is how a piece that
  // continues a call differs from one that opens it.
  const piece = (index: unknown, id: unknown, json: unknown, name = id && 'look') =>
    delta({ tool_calls: [{ index, id, function: { name, arguments: json } }] });
  const finish = (finish_reason: string) => ({ choices: [{ index: 0, finish_reason }] });
  const called = [finish('tool_calls'), '[DONE]'];
  // The finish reason comes first, so that a case can cut it off with `slice(1)`. Reasoning is
  // fixed at 290 and the prompt at 10. With an output of 1 and a total of 301, 10 + 1 + 290 fits
  // the total, so the output is told as 291. With an output of 291 the sum would be 591, so the
  // 290 are already in it.
  const counted = (completion_tokens: number, total_tokens?: number) => [
    finish('stop'),
    {
      usage: {
        prompt_tokens: 10,
        completion_tokens,
        total_tokens,
        completion_tokens_details: { reasoning_tokens: 290 },
      },
    },
    '[DONE]',
  ];

  /** Of two calls. */
  const SEALED = ['x', 'y'].map((data) => ({ type: 'reasoning.encrypted', data, index: 0 }));

  // Calls are told by index, not by arrival, and pieces join by index even when they interleave.
  // With neither index nor id, a name opens a call and a nameless piece continues the last one;
  // with no call to continue, it is an error. Ids and names may be cut, "ca" and "ll", or repeated
  // whole, "a" and "a", which must not become "aa". An id of 201 characters gives way to "R-1" in
  // the run, but the continuation keeps it for the server. A name of 129 characters has no such
  // substitute and fails the reply.
  cases('openai-chat', [
    [
      'interleaved calls',
      [piece(1, 'b', '{"at"'), piece(0, 'a', null), piece(1, null, ':1}'), piece(0, undefined, '{"at":0}'), ...called],
      {
        calls: [
          { id: 'a', arguments: '{"at":0}' },
          { id: 'b', arguments: '{"at":1}' },
        ],
        continuation: { value: null },
      },
    ],
    [
      'a call without an index after one with',
      [piece(3, 'a', '{}'), piece(undefined, 'b', null), ...called],
      { calls: [{ id: 'a' }, { id: 'b', arguments: '{}' }] },
    ],
    [
      'an id and a name in pieces',
      [piece(0, 'ca', '{', 'lo'), piece(0, 'll', '}', 'ok'), ...called],
      { calls: [{ id: 'call', name: 'look' }] },
    ],
    [
      'an id and a name that every piece repeats',
      [piece(0, 'a', '{"at"'), piece(0, 'a', ':0}'), ...called],
      { calls: [{ id: 'a', name: 'look', arguments: '{"at":0}' }] },
    ],
    ['no arguments', [piece(0, 'a', ''), ...called], { calls: [{ arguments: '{}' }] }],
    ['arguments that are no text', [piece(0, 'a', { at: 1 }), ...called], { calls: [{ arguments: '{"at":1}' }] }],
    [
      'calls with neither an index nor an id',
      [
        piece(undefined, '', '{"at"', 'look'),
        piece(undefined, '', ':1}'),
        piece(undefined, '', '{}', 'look'),
        ...called,
      ],
      { calls: [{ id: 'R-0', arguments: '{"at":1}' }, { id: 'R-1' }], continuation: { value: null } },
    ],
    [
      'an id that no run could keep',
      [piece(0, 'a', '{}'), piece(1, 'a'.repeat(201), '{}'), ...called],
      { calls: [{ id: 'a' }, { id: 'R-1' }], continuation: { value: { tool_calls: [{}, { id: 'a'.repeat(201) }] } } },
    ],
    ['an older name for calls', [piece(0, 'a', '{}'), finish('function_call'), '[DONE]'], { stop: 'tool_calls' }],
    [
      'reasoning in pieces',
      [
        delta({ reasoning_details: [{ type: 'reasoning.text', text: 'a', signature: null, index: 0 }] }),
        delta({ reasoning_details: [{ type: 'reasoning.text', text: 'b', index: 0 }] }),
        delta({ reasoning_details: [{ type: 'reasoning.text', signature: 's', index: 0 }, ...SEALED] }),
        ...counted(1),
      ],
      {
        continuation: {
          value: { reasoning_details: [{ type: 'reasoning.text', text: 'ab', signature: 's', index: 0 }, ...SEALED] },
        },
      },
    ],
    ['no end mark and a usage without counts', [finish('stop'), { usage: {} }], 'incomplete_stream'],
    ['reasoning beside the output', counted(1, 301), { usage: { outputTokens: 291, reasoningTokens: 290 } }],
    ['reasoning in the output', counted(291, 301), { usage: { outputTokens: 291 } }],
    ['reasoning without a total', counted(291), { usage: { outputTokens: 291 } }],
    ['no end mark and no usage', [delta({ content: 'a' }), finish('stop')], 'incomplete_stream'],
    ['no finish reason', counted(1).slice(1), 'incomplete_stream'],
    ['a piece with neither index nor id', [piece(undefined, undefined, '{}')], 'provider_error'],
    ['a second answer', [{ choices: [{ index: 1 }] }], 'provider_error'],
    ['an error after the finish reason', [finish('stop'), { error: 'late' }], 'provider_error'],
    ['one id twice', [piece(0, 'a', '{}'), piece(1, 'a', '{}'), ...called], 'malformed_reply'],
    ['arguments that are a list', [piece(0, 'a', '[]'), ...called], 'malformed_reply'],
    ['a name that no run could keep', [piece(0, 'a', '{}', 'a'.repeat(129)), ...called], 'malformed_reply'],
  ]);
});

describe('Responses', () => {
  const item = { type: 'function_call', call_id: 'c', name: 'look', arguments: '' };
  // The index is 2 although no item comes before it in some cases, so indexes must not be taken
  // for positions in a list without gaps.
  const added = { type: 'response.output_item.added', output_index: 2, item };
  // The delta has no call id. Only the output index ties it to the item that was added.
  const piece = (delta: string) => ({ type: 'response.function_call_arguments.delta', output_index: 2, delta });
  // The status follows the name of the event, but `rest` is spread last, so a case can make the
  // two disagree.
  const end = (status: string, rest: object = {}) => ({ type: `response.${status}`, response: { status, ...rest } });

  // The final output may lack what the events brought, so a call that was added counts even when
  // the output omits it. "completed" is also the status of a reply with calls, and the calls alone
  // turn the stop into "tool_calls". A refusal outweighs them: the call beside it is dropped. An
  // index must be a number, so "2" is not read as 2.
  cases('openai-responses', [
    [
      'an end without output',
      [added, piece('{"at"'), piece(':1}'), end('completed')],
      { stop: 'tool_calls', continuation: { value: [{ ...item, arguments: '{"at":1}' }] } },
    ],
    [
      'an output without the call',
      [
        { ...added, output_index: 0, item: { type: 'message' } },
        added,
        end('completed', { output: [{ type: 'message' }] }),
      ],
      { stop: 'tool_calls', calls: [{ id: 'c' }] },
    ],
    [
      'a refusal only in the output',
      [end('completed', { output: [{ content: [{ type: 'refusal' }] }, item] })],
      { stop: 'refused', calls: [] },
    ],
    ['a filter', [end('incomplete', { incomplete_details: { reason: 'content_filter' } })], { stop: 'refused' }],
    ['a failure', [end('failed')], 'provider_error'],
    ['a status against its event', [end('completed', { status: 'failed' })], 'provider_error'],
    ['an item whose index is no number', [{ ...added, output_index: null }], 'provider_error'],
    ['a piece whose index is no number', [added, { ...piece('{}'), output_index: '2' }], 'provider_error'],
  ]);
});

describe('Gemini', () => {
  // All but the last chunk leave the finish reason undefined.
  const chunk = (parts: object[], finishReason?: string) => ({ candidates: [{ content: { parts }, finishReason }] });
  // A whole stream in one chunk: no parts, a regular stop and 10 tokens of prompt, to which each
  // case adds its counts.
  const counted = (usageMetadata: object) => [
    { ...chunk([], 'STOP'), usageMetadata: { promptTokenCount: 10, ...usageMetadata } },
  ];
  // It has neither an id nor arguments, so the reader has to supply both.
  const call = { functionCall: { name: 'look' } };
  const thought = { text: 'hm', thought: true };

  // Ids run on across chunks, "R-0" in the first and "R-1" in the second. The thought stays out of
  // the text but is kept in the continuation, in its place before the calls. Output includes
  // thoughts, 100 + 20 = 120. Where the output's count is missing, the total has to explain it: 10
  // + 20 leaves 1 of 31 over, so the output is null and not 20, while a blocked prompt with 7 of 7
  // has an output of 0.
  cases('google-gemini', [
    [
      'calls without ids, after a thought',
      [chunk([thought, call]), chunk([call], 'STOP')],
      {
        text: '',
        calls: [{ id: 'R-0', arguments: '{}' }, { id: 'R-1' }],
        continuation: { value: [thought, call, call] },
      },
    ],
    [
      'thoughts count as output',
      counted({ candidatesTokenCount: 100, thoughtsTokenCount: 20 }),
      { usage: { outputTokens: 120, reasoningTokens: 20 } },
    ],
    [
      'a missing count that the total does not explain',
      counted({ thoughtsTokenCount: 20, totalTokenCount: 31 }),
      { usage: { outputTokens: null } },
    ],
    [
      'a blocked prompt',
      [{ promptFeedback: { blockReason: 'OTHER' }, usageMetadata: { promptTokenCount: 7, totalTokenCount: 7 } }],
      { stop: 'refused', usage: { inputTokens: 7, outputTokens: 0 } },
    ],
    ['a call in pieces', [chunk([{ functionCall: { name: 'look', willContinue: true } }])], 'provider_error'],
    ['an unknown finish reason', [chunk([], 'OTHER')], 'provider_error'],
  ]);
});
