/*
 * Checks the requests that the adapter sends in each protocol, from the address and headers to the
 * body. One conversation goes through all four protocols, and the smaller tests then cover saved
 * replies, empty texts, limits in a tool's schema and the effort. The adapter gets a stream
 * without events, so only the recorded request counts and the failure of the reply is ignored.
 */
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { expect, test } from 'vitest';
import type { ConversationMessage } from '../contract.ts';
import { callOptions, cannedAdapter, LOOK } from '../testing/calls.ts';

const { name, description, inputSchema } = LOOK;
/**
 * The same arguments as text and as an object. The two protocols of OpenAI send the text on;
 * Anthropic and Gemini get it parsed.
 */
const json = '{"at":"a"}';
const input = { at: 'a' };

/**
 * Each message is here for a difference between protocols: two system texts to join or to keep
 * apart, a reply that is nothing but a call, and a failed result directly before a user's message,
 * which must share one turn where roles alternate.
 */
const CONVERSATION: ConversationMessage[] = [
  { role: 'system', content: 'One.' },
  { role: 'system', content: 'Two.' },
  { role: 'user', content: 'Go.' },
  { role: 'assistant', content: '', calls: [{ id: 'c', name, arguments: json }] },
  { role: 'tool', callId: 'c', content: 'no', isError: true },
  { role: 'user', content: 'Again.' },
];

/**
 * The slash in the model's name shows where it is escaped: in Gemini's path it becomes "a%2Fb", in
 * the bodies of the others it stays.
 */
async function requestFor(
  protocol: WireProtocol,
  messages: ConversationMessage[],
  options = callOptions(protocol, 'a/b'),
) {
  const { adapter, sent } = cannedAdapter(protocol, []);
  // The tool is offered only for `CONVERSATION` itself, compared by identity; a copy of it would
  // go without. The stream has to be read for its failure to surface here, where it is swallowed.
  await Array.fromAsync(adapter.stream(messages, messages === CONVERSATION ? [LOOK] : [], options)).catch(() => {});
  // The first request is the one under test. Its body is parsed, so that the order of members does
  // not matter to the comparison.
  return { ...sent[0]!, body: JSON.parse(`${sent[0]!.body}`) };
}

// A row holds the protocol, the path, the headers for the key and the whole body. Anthropic and
// Gemini take the system texts joined, outside the messages, and OpenAI's protocols take them as
// two messages. That the tool failed is told by `is_error` or by an `error` member; the OpenAI
// bodies carry the content alone.
test.each<[WireProtocol, string, object, object]>([
  [
    'anthropic-messages',
    'messages',
    { 'x-api-key': 'k', 'anthropic-version': '2023-06-01' },
    {
      model: 'a/b',
      max_tokens: 1000,
      stream: true,
      system: 'One.\n\nTwo.',
      messages: [
        { role: 'user', content: [{ type: 'text', text: 'Go.' }] },
        { role: 'assistant', content: [{ type: 'tool_use', id: 'c', name, input }] },
        {
          role: 'user',
          content: [
            { type: 'tool_result', tool_use_id: 'c', content: 'no', is_error: true },
            { type: 'text', text: 'Again.' },
          ],
        },
      ],
      tools: [{ name, description, input_schema: inputSchema }],
    },
  ],
  [
    'openai-responses',
    'responses',
    { authorization: 'Bearer k' },
    {
      model: 'a/b',
      max_output_tokens: 1000,
      stream: true,
      store: false,
      include: ['reasoning.encrypted_content'],
      input: [
        ...CONVERSATION.slice(0, 3),
        { type: 'function_call', call_id: 'c', name, arguments: json },
        { type: 'function_call_output', call_id: 'c', output: 'no' },
        { role: 'user', content: 'Again.' },
      ],
      tools: [{ type: 'function', name, description, parameters: inputSchema, strict: false }],
    },
  ],
  [
    'google-gemini',
    'models/a%2Fb:streamGenerateContent?alt=sse',
    { 'x-goog-api-key': 'k' },
    {
      contents: [
        { role: 'user', parts: [{ text: 'Go.' }] },
        { role: 'model', parts: [{ functionCall: { id: 'c', name, args: input } }] },
        {
          role: 'user',
          parts: [{ functionResponse: { name, id: 'c', response: { error: 'no' } } }, { text: 'Again.' }],
        },
      ],
      systemInstruction: { parts: [{ text: 'One.\n\nTwo.' }] },
      generationConfig: { maxOutputTokens: 1000, candidateCount: 1 },
      store: false,
      tools: [{ functionDeclarations: [{ name, description, parametersJsonSchema: inputSchema }] }],
    },
  ],
  [
    'openai-chat',
    'chat/completions',
    { authorization: 'Bearer k' },
    {
      model: 'a/b',
      messages: [
        ...CONVERSATION.slice(0, 3),
        {
          role: 'assistant',
          content: null,
          tool_calls: [{ id: 'c', type: 'function', function: { name, arguments: json } }],
        },
        { role: 'tool', content: 'no', tool_call_id: 'c' },
        { role: 'user', content: 'Again.' },
      ],
      max_tokens: 1000,
      stream: true,
      stream_options: { include_usage: true },
      tools: [{ type: 'function', function: { name, description, parameters: inputSchema } }],
    },
  ],
])('a conversation in %s', async (protocol, path, keyHeaders, body) => {
  const request = await requestFor(protocol, CONVERSATION);
  // With `redirect` set to "error", fetch rejects a redirect and does not follow it with the key
  // in its headers.
  expect(request).toMatchObject({ url: `https://models.example/v1/${path}`, method: 'POST', redirect: 'error' });
  // The headers are compared whole, so a key sent under a second name would fail the test.
  expect(request.headers).toEqual({ 'content-type': 'application/json', accept: 'text/event-stream', ...keyHeaders });
  expect(request.body).toEqual(body);
});

test('merging leaves a saved reply as it is, and passes over one of another protocol and an empty one', async () => {
  // Frozen, because the saved value goes into the request as it is. Adding the next turn's block
  // to this very array would throw.
  const value = Object.freeze([{ type: 'text', text: 'saved' }]);
  const { body } = await requestFor('anthropic-messages', [
    { role: 'assistant', content: 'a', continuation: { protocol: 'anthropic-messages', value } },
    { role: 'user', content: '' },
    { role: 'assistant', content: 'b', continuation: { protocol: 'google-gemini', value } },
  ]);
  // The empty user message yields no turn, so the two assistant messages meet and become one. The
  // first is sent as its saved value, not as "a"; the second was saved by another protocol, so its
  // plain "b" is used.
  expect(body.messages).toEqual([{ role: 'assistant', content: [...value, { type: 'text', text: 'b' }] }]);
  // Without system texts or tools their members are absent, not empty.
  expect(Object.keys(body)).toEqual(['model', 'max_tokens', 'stream', 'messages']);
});

test('what only its server understands goes back on the message that brought it, and on no other', async () => {
  const reasoning = { reasoning_content: 'hm', reasoning_details: [{ type: 'reasoning.encrypted', data: 'x' }] };
  const extra_content = { google: { thought_signature: 's' } };
  // The saved value holds only what the run does not know. The name and the arguments come from
  // the message's own calls.
  const value = { ...reasoning, tool_calls: [{ id: 'signed-id', extra_content }] };
  const calls = [{ id: 'c', name, arguments: json }];
  const { body } = await requestFor('openai-chat', [
    { role: 'assistant', content: 'a', calls, continuation: { protocol: 'openai-chat', value } },
    { role: 'tool', callId: 'c', content: 'no' },
    { role: 'assistant', content: 'b', continuation: { protocol: 'openai-chat', value: null } },
  ]);
  // The server's id replaces the run's "c". The tool's answer below has to change with it, or it
  // would name a call that the request does not contain.
  const sentCall = { id: 'signed-id', type: 'function', function: { name, arguments: json }, extra_content };
  expect(body.messages).toEqual([
    { role: 'assistant', content: 'a', ...reasoning, tool_calls: [sentCall] },
    { role: 'tool', content: 'no', tool_call_id: 'signed-id' },
    { role: 'assistant', content: 'b' },
  ]);
});

// The first block of each list is the one to be dropped. An empty text or thought that carries a
// signature stays, and Gemini also keeps a text that is only a line break, which Anthropic's list
// loses.
test.each<[WireProtocol, object[]]>([
  [
    'anthropic-messages',
    [
      { type: 'text', text: '\n' },
      { type: 'thinking', thinking: '', signature: 's' },
    ],
  ],
  ['google-gemini', [{ text: '' }, { text: '', thoughtSignature: 's' }, { text: '\n' }]],
])('%s does not get an empty text back', async (protocol, value) => {
  const { body } = await requestFor(protocol, [{ role: 'assistant', content: '', continuation: { protocol, value } }]);
  // Anthropic names them `messages` and `content`, Gemini `contents` and `parts`; the pair that
  // does not apply is undefined.
  const [{ content, parts }] = body.messages ?? body.contents;
  expect(content ?? parts).toEqual(value.slice(1));
});

test('a text’s limit is told in words, however deep, and the tool stays as it was', async () => {
  const { adapter, sent } = cannedAdapter('openai-chat', []);
  // One object serves two places in the schema and is frozen, so a rewrite in place would throw
  // and not pass unnoticed.
  const text = Object.freeze({ type: 'string', minLength: 1, maxLength: 16_000 });
  // The second property is itself called `maxLength`. It is a name here, not a limit, so it must
  // survive while the limit inside it goes.
  const properties = Object.freeze({
    list: { type: 'array', maxItems: 64, items: text },
    maxLength: { ...text, description: 'Of a line.' },
  });
  const tool = { ...LOOK, inputSchema: Object.freeze({ type: 'object', properties }) };
  await Array.fromAsync(adapter.stream([], [tool], callOptions('openai-chat'))).catch(() => {});
  const rest = { type: 'string', minLength: 1 };
  // The sentence stands alone where there was no description and follows "Of a line." where there
  // was one. `minLength` and `maxItems` stay as they are.
  expect(JSON.parse(`${sent[0]!.body}`).tools[0].function.parameters.properties).toEqual({
    list: { type: 'array', maxItems: 64, items: { ...rest, description: 'At most 16000 characters.' } },
    maxLength: { ...rest, description: 'Of a line. At most 16000 characters.' },
  });
});

test('Responses is told the effort', async () => {
  const options = callOptions('openai-responses');
  const { body } = await requestFor('openai-responses', [], {
    ...options,
    model: { ...options.model, reasoningEffort: 'low' },
  });
  // The conversation above sets no effort, and its exact body for this protocol has no `reasoning`
  // member.
  expect(body.reasoning).toEqual({ effort: 'low' });
});
