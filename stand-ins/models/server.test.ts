/** The stand-in is worth what it refuses: a client that passes here must not fail with a real provider. */
import { createProviderAdapter } from '@tarrowind/core/agent/providers/adapter.ts';
import type { ConversationMessage, ModelFetch } from '@tarrowind/core/agent/providers/contract.ts';
import { callOptions, LOOK, replyOf, TASK } from '@tarrowind/core/agent/providers/testing/calls.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { expect, test } from 'vitest';
import { seal } from './plan.ts';
import { PROTOCOLS, startModels } from './testing/start-models.ts';

/** Plays a task to its end, with every call answered alike. */
async function play(
  protocol: WireProtocol,
  name: string,
  messages: ConversationMessage[],
  result: object,
  fetch?: ModelFetch,
) {
  const { baseUrl } = (await startModels()).endpoint(protocol);
  const adapter = createProviderAdapter({ protocol, endpoint: baseUrl, apiKey: '', fetch });
  const steps: unknown[] = [];
  // Works on a copy, as the loop appends to it and the caller's list, such as `TASK`, serves
  // several tests.
  for (const conversation = [...messages]; ; ) {
    const { text, calls, continuation } = await replyOf(
      adapter.stream(conversation, [LOOK], callOptions(protocol, name)),
    );
    // Arguments are compared as parsed values, so spacing does not matter, and arguments that are
    // not JSON make the test fail. Empty text adds no step.
    steps.push(...(text ? [text] : []), ...calls.map((call) => JSON.parse(call.arguments)));
    if (calls.length === 0) return steps;
    // The turn goes back with the `continuation` that the adapter gave, followed by one result per
    // call under the call's own id.
    conversation.push({ role: 'assistant', content: text, calls, continuation });
    for (const { id } of calls) conversation.push({ role: 'tool', callId: id, content: JSON.stringify(result) });
  }
}

test.each(PROTOCOLS)("%s: a task's lines are followed in order", async (protocol) => {
  // The two `say` lines arrive as one text, and `wait` leaves no step. `write` shows as three
  // calls, the last of which takes its `expectedHash` from the result given to all calls. The
  // closing text repeats that result.
  const content = 'say: one\nwait: 0.01\nsay: two\nwrite: a.md = A\nrun: node --test a.js\ntool: look {"at":1}';
  expect(await play(protocol, 'follows-the-task', [{ role: 'user', content }], { sha256: 'abc' })).toEqual([
    'one\n\ntwo',
    { action: 'prepare' },
    { action: 'read', path: 'a.md' },
    { action: 'edit', path: 'a.md', expectedHash: 'abc', content: 'A\n' },
    { action: 'command', args: ['--test', 'a.js'], files: ['a.js'] },
    { at: 1 },
    '{"sha256":"abc"}',
  ]);
});

/**
 * `$&` stands for the matched text, so the limit is added behind the type. 2000 is the lowest
 * number that `hasLongText` catches; 1999 would pass.
 */
const LONG_TEXT = [/"type":\["string","null"\]/, '$&,"maxLength":2000'] as const;
/**
 * Sealed over its own text, so the signature matches the thought.
 */
const THOUGHT = `{"type":"thinking","thinking":"Hm.","signature":"${seal('Hm.')}"}`;

// Each row spoils one detail of a request that is otherwise the adapter's own. A pattern that
// never matches leaves the play to succeed, and the row fails, so rows must follow the adapter's
// spelling and order of members. Patterns for signatures, results or returned thinking can match
// only from the second request on.
test.each<[WireProtocol, RegExp, string]>([
  ['anthropic-messages', ...LONG_TEXT],
  ['openai-responses', ...LONG_TEXT],
  ['openai-chat', ...LONG_TEXT],
  [
    'anthropic-messages',
    /"messages":\[/,
    `$&{"role":"user","content":"a"},{"role":"assistant","content":[${THOUGHT}]},`,
  ],
  ['openai-responses', /"input":\[/, '$&{"type":"reasoning","encrypted_content":"SG0u"},'],
  ['openai-responses', /"input":\[/, '$&{"role":"assistant","content":"a"},'],
  ['openai-chat', /"messages":\[/, '$&{"role":"assistant","content":null},'],
  ['openai-chat', /"messages":\[/, '$&{"role":"assistant","content":""},'],
  ['openai-chat', /("tool_call_id":"\w+"\})\]/, '$1,{"role":"user","content":"Host completion check: a"}]'],
  ['anthropic-messages', /"signature":"/, '$&x'],
  ['anthropic-messages', /\{"type":"thinking".*?\},/, ''],
  ['anthropic-messages', /\{"type":"tool_result".*?\},(?=\{)/, ''],
  ['openai-responses', /\{"type":"reasoning".*?\},/, ''],
  ['openai-responses', /"max_output_tokens":1000/, '"max_output_tokens":15'],
  ['google-gemini', /,"thoughtSignature":"\w+"/, ''],
  ['google-gemini', /parametersJsonSchema/, 'parameters'],
  ['google-gemini', /"store":false,/, ''],
  ['openai-chat', /"reasoning_content":".*?",/, ''],
  ['openai-chat', /"tool_call_id":"/, '$&x'],
])('%s refuses a request with %s changed', async (protocol, pattern, replacement) => {
  const careless: ModelFetch = (url, request) => {
    // Without the `g` flag, only the first match in a body is replaced.
    const body = `${request.body}`.replace(pattern, replacement);
    // A replacement that breaks the JSON must show up here and not pass for a refusal of the
    // content.
    JSON.parse(body);
    return serviceFetch(url, { ...request, body });
  };
  // The status is part of the check: a play that fails for another reason, such as a lost
  // connection, does not count as refused.
  await expect(play(protocol, 'uses-two-tools', TASK, {}, careless)).rejects.toMatchObject({ status: 400 });
});
