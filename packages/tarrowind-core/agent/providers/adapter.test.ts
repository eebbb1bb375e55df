import { inspect } from 'node:util';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { TRICKLED_TEXT } from '@tarrowind/stand-ins/models/plays/all-plays.ts';
import type { ModelServerOptions } from '@tarrowind/stand-ins/models/server.ts';
import { leadToModels, PROTOCOLS, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { describe, expect, test, vi } from 'vitest';
import { createProviderAdapter } from './adapter.ts';
import type { ConversationMessage, ProviderAdapterOptions, StreamOptions } from './contract.ts';
import { callOptions, cannedAdapter, LOOK, replyOf, responseOf, TASK } from './testing/calls.ts';

const KEY = 'sk-striking-key-0042';
const BROKEN = { code: 'provider_error', message: 'The model stream failed.' };
const INCOMPLETE = { code: 'incomplete_stream', message: 'The model stream ended before a complete response.' };
const INVALID = { code: 'invalid_request', message: 'The provider configuration or conversation is invalid.' };
const CANCELLED = { code: 'aborted', message: 'The model request was cancelled.' };
const http = (status: number) => ({
  code: 'provider_error',
  status,
  message: `The model request failed (HTTP ${status}).`,
});

async function setUp(
  protocol: WireProtocol,
  changes: Partial<ProviderAdapterOptions> = {},
  server: ModelServerOptions = {},
) {
  const models = await startModels({ key: KEY, ...server });
  const adapter = createProviderAdapter({
    protocol,
    endpoint: models.endpoint(protocol).baseUrl,
    apiKey: KEY,
    ...changes,
  });
  const stream = (play: string, options?: Partial<StreamOptions>, messages = TASK) =>
    adapter.stream(messages, [LOOK], callOptions(protocol, play, options));
  const ask = (play: string, options?: Partial<StreamOptions>) => replyOf(stream(play, options));
  /** A reply with calls, and the one after their results. */
  const twoTurns = async (play: string) => {
    const first = await ask(play);
    const answered: ConversationMessage[] = [
      ...TASK,
      { role: 'assistant', content: first.text, calls: first.calls, continuation: first.continuation },
      ...first.calls.map(({ id }) => ({ role: 'tool' as const, callId: id, content: '{"seen":true}' })),
    ];
    return { first, second: await replyOf(stream(play, {}, answered)) };
  };
  return { models, stream, ask, twoTurns };
}

describe.each(PROTOCOLS)('%s', (protocol) => {
  test('a reply with calls comes in order, and goes back with its reasoning', async () => {
    const { models, twoTurns } = await setUp(protocol);
    const { first, second } = await twoTurns('uses-two-tools');
    expect(first.events.slice(-5).map(({ type }) => type)).toEqual([
      'usage',
      'continuation',
      'tool_call',
      'tool_call',
      'stop',
    ]);
    expect(first).toMatchObject({ text: 'Looking.', stop: 'tool_calls' });
    expect(first.calls.map((call) => JSON.parse(call.arguments).at)).toEqual(['ä "quoted" 😀', 'b']);
    expect(first.usage.inputTokens).toBe(Math.ceil(Buffer.byteLength(models.requests[0]!.text) / 4));
    expect(second).toMatchObject({ text: 'Both are done.', stop: 'complete', usage: { outputTokens: 4 } });
    expect(models.asked[1]).toMatchObject({ system: 'Be brief.', tools: ['look'], maxOutputTokens: 1000 });
  });

  test('text that comes a byte at a time arrives exactly', async () => {
    const { ask } = await setUp(protocol);
    expect((await ask('trickles')).text).toBe(TRICKLED_TEXT);
  });

  test.each([
    ['refuses', { stop: 'refused' }],
    ['is-blocked', { stop: 'refused', usage: { outputTokens: 0 } }],
    ['is-cut-in-a-call', { stop: 'length', text: 'Looking.', calls: [], usage: { outputTokens: 1000 } }],
    ['only-thinks', { stop: 'length', usage: { outputTokens: 1000 } }],
    ['fills-its-window', { stop: 'length' }],
    ['forgets-usage', { stop: 'complete', usage: { inputTokens: null, outputTokens: null } }],
    ['counts-reasoning-apart', { usage: { outputTokens: 291 } }],
    ['sends-null-counts', { usage: { inputTokens: expect.any(Number), outputTokens: 3 } }],
    ['omits-the-end-mark', { stop: 'complete', text: 'All is well.' }],
    ['sends-content-as-a-list', { stop: 'complete', text: 'All is well.' }],
  ])('%s is read rightly', async (play, expected) => {
    const { ask, models } = await setUp(protocol);
    expect(await ask(play)).toMatchObject(expected);
    expect(models.requests).toHaveLength(1);
  });

  test.each([
    ['calls-without-arguments', ['{}']],
    ['sends-null-arguments', ['{}']],
    ...[
      'names-its-calls',
      'ends-with-an-empty-part',
      'wants-its-reasoning-back',
      'calls-without-index',
      'sends-whole-calls',
      'counts-every-call-as-the-first',
      'stops-plainly-after-calls',
      'lists-nothing-at-its-end',
      'counts-no-items',
      'begins-with-an-empty-text',
      'signs-its-calls',
    ].map((play): [string, string[]] => [play, ['{"at":"a"}', '{"at":"b"}']]),
  ])('a task goes on after %s', async (play, inputs) => {
    const { first, second } = await (await setUp(protocol)).twoTurns(play);
    expect(first.calls.map((call) => call.arguments)).toEqual(inputs);
    expect(second.text).toBe('All is well.');
  });

  test.each([
    ['breaks-off', BROKEN],
    ['reports-an-error', BROKEN],
    ['sends-garbage', BROKEN],
    ['redirects', BROKEN],
    ['ends-early', INCOMPLETE],
    ['sends-broken-json', protocol === 'google-gemini' ? BROKEN : { code: 'malformed_reply' }],
    ['rejects-the-key', http(401)],
    ['is-busy', http(429)],
    ['is-down', http(503)],
    ['no-such-model', http(404)],
  ])('%s fails after one request, and the key stays in its header', async (play, failure) => {
    const { ask, models } = await setUp(protocol);
    await expect(ask(play)).rejects.toMatchObject({ name: 'AgentProviderError', ...failure });
    expect(models.requests).toHaveLength(1);
    expect(JSON.stringify({ ...models.requests[0], headers: {} })).not.toContain(KEY);
  });

  test.each([
    ['quoted by the server', 'sk-striking-but-wrong'],
    ['quoted by Node', 'sk-striking\nkey'],
  ])('a failure does not carry a key that was %s', async (_, apiKey) => {
    const { ask } = await setUp(protocol, { apiKey });
    const failure = await ask('says-hello').catch((error) => error);
    expect(failure.code).toBe('provider_error');
    expect(inspect(failure, { showHidden: true, depth: 9 })).not.toContain('striking');
  });

  test('one call after the other keeps its connection', async () => {
    const { ask, models } = await setUp(protocol);
    for (let call = 0; call < 20; call++) await ask('says-hello');
    // Under load the end of a body may come too late now and then.
    expect(models.connections).toBeLessThan(10);
  });

  test("without an endpoint it speaks to the protocol's own provider", async () => {
    const { models, ask } = await setUp(protocol, { endpoint: undefined });
    await leadToModels({ providers: models });
    const [provider, host] = (
      {
        'anthropic-messages': ['anthropic', 'api.anthropic.com'],
        'openai-responses': ['openai', 'api.openai.com'],
        'google-gemini': ['google', 'generativelanguage.googleapis.com'],
        'openai-chat': ['xai', 'api.x.ai'],
      } as const
    )[protocol];
    await expect(ask('says-hello')).rejects.toMatchObject(INVALID);
    await ask('', { model: models.model('says-hello', protocol, { provider }) });
    expect(models.requests.map(({ headers }) => headers.host)).toEqual([host]);
  });
});

describe('a request that is refused for one of its members', () => {
  test.each([
    ['openai-responses', 'refuses-include', 'include', { max_output_tokens: 1000 }],
    ['openai-chat', 'refuses-stream-options', 'stream_options', { max_tokens: 1000 }],
    ['openai-chat', 'refuses-max-tokens', 'max_tokens', { max_completion_tokens: 1000, stream_options: {} }],
  ] as const)('%s, %s: is sent once more without it', async (protocol, play, member, kept) => {
    const { ask, models } = await setUp(protocol);
    expect((await ask(play)).text).toBe('All is well.');
    expect(models.requests.map(({ body }) => member in (body as object))).toEqual([true, false]);
    expect(models.requests[1]!.body).toMatchObject(kept);
  });

  test('OpenAI names one member at a time, and takes tools over Chat Completions only without reasoning', async () => {
    const { ask, models } = await setUp('openai-chat');
    expect((await ask('refuses-tools-with-reasoning')).text).toBe('All is well.');
    expect(models.requests).toHaveLength(3);
    expect(models.requests[2]!.body).toMatchObject({ max_completion_tokens: 1000, reasoning_effort: 'none' });
  });

  test('DeepSeek gets a space for the reasoning that an earlier answer lacks, and only there', async () => {
    const { stream, models } = await setUp('openai-chat');
    const answers = ['Hm.', '', undefined].map((reasoning_content): ConversationMessage => {
      const continuation = { protocol: 'openai-chat', value: { reasoning_content } } as const;
      return { role: 'assistant', content: 'One.', continuation };
    });
    const conversation = [...answers.flatMap((answer) => [...TASK, answer]), ...TASK];
    expect((await replyOf(stream('wants-all-reasoning-back', {}, conversation))).text).toBe('All is well.');
    const reasoning = models.requests.map(({ body }) =>
      (body as { messages: { reasoning_content?: string }[] }).messages.map((message) => message.reasoning_content),
    );
    expect(reasoning.map((all) => all.filter((one) => one !== undefined))).toEqual([
      ['Hm.', ''],
      ['Hm.', ' ', ' '],
    ]);
  });

  test('a call that is cancelled while its refusal arrives is not sent again', async () => {
    const caller = new AbortController();
    async function* body() {
      yield Buffer.from('Unknown parameter: stream_options');
      caller.abort();
    }
    const fetch = vi.fn(async () => ({
      ok: false,
      status: 400,
      body: Object.assign(body(), { cancel: async () => {} }),
    }));
    const { adapter } = cannedAdapter('openai-chat', [], { fetch });
    const options = callOptions('openai-chat', 'm', { signal: caller.signal });
    await expect(replyOf(adapter.stream(TASK, [], options))).rejects.toMatchObject(CANCELLED);
    expect(fetch).toHaveBeenCalledTimes(1);
  });

  test.each([
    ['openai-chat', 400, 'Unknown parameter: stream_options', 2],
    ['openai-chat', 422, '1 validation error for Request\nstream_options\n  Extra inputs are not permitted', 2],
    ['openai-chat', 400, '{"message":"\\u0027max_tokens\\u0027 is not supported, says the provider behind"}', 2],
    ['openai-chat', 400, 'max_tokens is not supported by orange-7b', 2],
    ['openai-chat', 400, 'max_tokens: 100000 > 64000, which is the maximum allowed', 1],
    ['openai-chat', 400, '`max_tokens` must be \\u003c= 8192', 1],
    ['openai-responses', 400, "Invalid value: 'reasoning.encrypted_content'.", 2],
    ['openai-chat', 500, 'Unknown parameter: stream_options', 1],
    ['openai-chat', 400, 'The prompt is too long.', 1],
    ['openai-chat', 400, 'Invalid max_tokens value, the valid range of max_tokens is [1, 8192]', 1],
    ['openai-chat', 400, 'Unknown parameter: top_k. Known are tools, reasoning_effort, temperature', 1],
    ['openai-chat', 400, "property 'reasoning_content' is unsupported", 1],
    ['openai-responses', 400, 'The input must include a message.', 1],
    ['google-gemini', 400, 'Invalid JSON payload received. Unknown name "store": Cannot find field.', 2],
    ['google-gemini', 400, 'store is not supported by this platform', 2],
    ['google-gemini', 400, '{"fieldViolations":[{"field":"store"}]}', 2],
    ['google-gemini', 500, 'Unknown name "store": Cannot find field.', 1],
    ['google-gemini', 400, 'Unknown name "store" at \'tools[0].function_declarations[0]\': Cannot find field.', 1],
    ['google-gemini', 400, 'An unknown error: the file was not found in the store. Got {"store": false}', 1],
    ['anthropic-messages', 400, 'max_tokens: not supported', 1],
    // What these quote of the request is the project's text, not the server's.
    ['openai-chat', 400, 'No user. Got {"messages":[{"role":"user","content":"max_tokens is not supported"}]}', 1],
    ['openai-chat', 422, "[{'msg': 'Field required', 'input': ['stream_options', 'reasoning_effort to none']}]", 1],
    ['openai-chat', 400, "user\n  Field required [type=missing, input_value='stream_options', input_type=str]", 1],
    ['google-gemini', 400, '{"contents":[{"parts":[{"text":"Unknown name \'store\': Cannot find field."}]}]}', 1],
  ] as const)('%s, %i "%s": fails after %i', async (protocol, status, message, requests) => {
    const fetch = vi.fn(async () => responseOf([JSON.stringify({ error: { message } })], status));
    const { adapter } = cannedAdapter(protocol, [], { fetch });
    await expect(replyOf(adapter.stream(TASK, [], callOptions(protocol)))).rejects.toMatchObject(http(status));
    expect(fetch).toHaveBeenCalledTimes(requests);
  });
});

describe('ending a call early', () => {
  const never = () => new Promise<never>(() => {});

  test.each([
    ['falls-silent', { idleTimeoutMs: 50 }, 'The model connection stopped sending data and timed out.'],
    ['answers-late', { idleTimeoutMs: 50 }, 'The model connection stopped sending data and timed out.'],
    ['types-slowly', { timeoutMs: 50 }, 'The model request reached its configured time limit.'],
    ['says-hello', { timeoutMs: 50, apiKey: never }, 'The model request reached its configured time limit.'],
    ['says-hello', { timeoutMs: 50, fetch: never }, 'The model request reached its configured time limit.'],
  ])('%s with %o', async (play, limits, message) => {
    const { ask } = await setUp('openai-chat', limits);
    await expect(ask(play)).rejects.toMatchObject({ code: 'aborted', message });
  });

  test('comments keep a call alive past the limit of silence, and no timer outlives it', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    async function* body() {
      for (let minute = 0; minute < 5; minute++) {
        vi.advanceTimersByTime(60_000);
        yield Buffer.from(': still here\n\n');
      }
      yield Buffer.from('data: {"choices":[{"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n');
    }
    const fetch = async () => ({ ok: true, status: 200, body: Object.assign(body(), { cancel: async () => {} }) });
    const { adapter } = cannedAdapter('openai-chat', [], { fetch });
    expect((await replyOf(adapter.stream(TASK, [], callOptions('openai-chat')))).stop).toBe('complete');
    expect(vi.getTimerCount()).toBe(0);
  });

  test.each([
    ['before its response', never],
    ['within it', async () => ({ ok: true, status: 200, body: new ReadableStream<Uint8Array>() })],
  ])('a model may think for ten minutes without a word %s', async (_, fetch) => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const { adapter } = cannedAdapter('openai-chat', [], { fetch });
    const ended = vi.fn();
    replyOf(adapter.stream(TASK, [], callOptions('openai-chat'))).catch(({ message }) => ended(message));
    await vi.advanceTimersByTimeAsync(10 * 60_000 - 1);
    expect(ended).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(ended).toHaveBeenCalledWith('The model connection stopped sending data and timed out.');
  });

  test.each(['falls-silent', 'says-hello'])('a cancellation in the middle of %s is its last word', async (play) => {
    const { stream } = await setUp('anthropic-messages');
    const caller = new AbortController();
    const reading = async () => {
      for await (const { type } of stream(play, { signal: caller.signal })) if (type === 'text') caller.abort();
    };
    await expect(reading()).rejects.toMatchObject(CANCELLED);
  });

  test('a call that is cancelled already asks for no key and sends nothing', async () => {
    const apiKey = vi.fn(() => KEY);
    const { ask, models } = await setUp('openai-chat', { apiKey });
    await expect(ask('says-hello', { signal: AbortSignal.abort() })).rejects.toMatchObject(CANCELLED);
    expect([apiKey.mock.calls, models.requests]).toEqual([[], []]);
  });

  test.each([
    ['its reader leaves', 'data: {"choices":[{"delta":{"content":"a"}}]}\n\n'],
    ['the reply has ended', 'data: {"choices":[{"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n'],
  ])('a body that stays open is hung up on when %s', async (_, text) => {
    const cancel = vi.fn(async () => {});
    async function* body() {
      yield Buffer.from(text);
      await never();
    }
    const fetch = async () => ({ ok: true, status: 200, body: Object.assign(body(), { cancel }) });
    for await (const _ of cannedAdapter('openai-chat', [], { fetch }).adapter.stream(
      TASK,
      [],
      callOptions('openai-chat'),
    ))
      break;
    expect(cancel).toHaveBeenCalled();
  });
});

test.each<Partial<ProviderAdapterOptions>>([
  { protocol: 'other' as WireProtocol },
  { endpoint: 'models' },
  { endpoint: 'ftp://models.example' },
  { endpoint: 'https://me:secret@models.example' },
  { endpoint: 'https://models.example/?key=1' },
  { timeoutMs: 2 ** 31 },
  { idleTimeoutMs: 0 },
  { maxEventBytes: 2000, maxResponseBytes: 1999 },
])('no adapter is made with %o', (changes) => {
  expect(() => cannedAdapter('openai-chat', [], changes)).toThrow(INVALID.message);
});

const { model } = callOptions('openai-chat');

test.each<[string, Partial<StreamOptions>, ConversationMessage[]?]>([
  ['another protocol', { model: { ...model, protocol: 'google-gemini' } }],
  ['the provider of another protocol', { model: { ...model, provider: 'openai' } }],
  ['a provider without a key', { model: { ...model, provider: 'xai' } }],
  ['an effort outside Responses', { model: { ...model, reasoningEffort: 'low' } }],
  ['a blank model', { model: { ...model, model: ' ' } }],
  ["more output than the model's", { model: { ...model, maxOutputTokens: 999 } }],
  ['more output than any call may ask for', { model: { ...model, maxOutputTokens: 100_000 }, maxOutputTokens: 65_537 }],
  ['no invocation id', { invocationId: '' }],
  ['a result without its call', {}, [{ role: 'tool', content: '1' }]],
  [
    'arguments that are a list',
    {},
    [{ role: 'assistant', content: '', calls: [{ id: 'a', name: 'b', arguments: '[]' }] }],
  ],
  ['more than 16 MiB', {}, [{ role: 'user', content: 'ä'.repeat(8 * 1024 * 1024) }]],
])('nothing is sent for %s', async (_, changes, messages = TASK) => {
  const { adapter, sent } = cannedAdapter('openai-chat', [], { apiKey: ' ' });
  await expect(replyOf(adapter.stream(messages, [], callOptions('openai-chat', 'm', changes)))).rejects.toMatchObject(
    INVALID,
  );
  expect(sent).toEqual([]);
});

test('text that came in one chunk with a failure is still told', async () => {
  const { adapter } = cannedAdapter('openai-chat', [{ choices: [{ delta: { content: 'so far' } }] }, 'no JSON']);
  const events = adapter.stream(TASK, [], callOptions('openai-chat'))[Symbol.asyncIterator]();
  expect((await events.next()).value).toEqual({ type: 'text', text: 'so far' });
  await expect(events.next()).rejects.toMatchObject(BROKEN);
});
