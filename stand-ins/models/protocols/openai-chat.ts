/*
 * Plays the server side of Chat Completions for the many hosts that speak it, each a little
 * differently. `read` first checks the shape of a request, then the refusals of single servers,
 * and last folds the flat list of turns into messages. `frames` streams a planned reply as chunks:
 * role, thinking, text, calls, finish reason, usage and end mark, in this order. The habits of the
 * reply choose between the variants of these steps. With the habit `signed`, thinking and calls
 * carry seals, which `signedThinking` checks when they come back.
 */
import { z } from 'zod';
import { emptyMessage, type Message } from '../conversation.ts';
import { checkThinkingCameBack, jsonPieces, type Planned, seal, words } from '../plan.ts';
import type { Usage } from '../reply.ts';
import { dataFrame, type Frame, hasLongText, type Protocol, type Refusals, takenByAll } from './protocol.ts';

const ToolCall = z.object({
  id: z.string(),
  type: z.literal('function'),
  function: z.object({ name: z.string(), arguments: z.string() }),
  extra_content: z.object({ google: z.object({ thought_signature: z.string() }) }).optional(),
});
const Detail = z.object({ type: z.literal('reasoning.text'), text: z.string(), signature: z.string() });

/**
 * Strict, so an assistant turn with a member of another dialect is refused. `reasoning_details`
 * takes exactly one entry: a client must have joined the streamed text pieces and the signature
 * into it.
 */
const Assistant = z.strictObject({
  role: z.literal('assistant'),
  content: z.string().nullish(),
  reasoning_content: z.string().optional(),
  reasoning_details: z.tuple([Detail]).optional(),
  tool_calls: z.array(ToolCall).min(1).optional(),
});

const Turn = z.discriminatedUnion('role', [
  z.strictObject({ role: z.enum(['system', 'user']), content: z.string() }),
  z.strictObject({ role: z.literal('tool'), content: z.string(), tool_call_id: z.string() }),
  Assistant,
]);

const Tool = z.object({
  type: z.literal('function'),
  function: z.object({ name: z.string(), parameters: z.unknown() }),
});

/**
 * Unknown members are dropped here, not refused. If both limits are given, `max_completion_tokens`
 * wins in `read`; with neither, the limit is 4096.
 */
const Request = z.object({
  model: z.string(),
  stream: z.literal(true),
  max_tokens: z.int().positive().default(4096),
  max_completion_tokens: z.int().positive().optional(),
  messages: z.array(Turn).min(1),
  tools: z.array(Tool).default([]),
});

/**
 * The key is the message of the error, and the first check that hits decides which one is thrown.
 * Null and empty content are separate entries because different servers refuse them; a turn with
 * `tool_calls` passes both.
 */
const REFUSALS: Refusals<z.output<typeof Request>> = {
  'failed to parse grammar': ({ tools }) => hasLongText(tools),
  // OpenAI, Ollama
  'invalid message content type: <nil>': ({ messages }) =>
    messages.some((turn) => turn.role === 'assistant' && turn.content == null && !turn.tool_calls),
  // Mistral, vLLM
  'Assistant message must have either content or tool_calls.': ({ messages }) =>
    messages.some((turn) => turn.role === 'assistant' && turn.content === '' && !turn.tool_calls),
  // Mistral
  "Unexpected role 'user' after role 'tool'": ({ messages }) =>
    messages.some(({ role }, index) => role === 'user' && messages[index - 1]?.role === 'tool'),
};

const FINISH_REASONS = { complete: 'stop', tool_calls: 'tool_calls', length: 'length', refused: 'stop' };

export const openaiChat: Protocol = {
  path: /\/chat\/completions$/,
  lineEnd: '\n',
  refused: ['stream_options', 'max_tokens', 'reasoning_effort', 'reasoning_content'],

  read({ body }) {
    const request = takenByAll(Request.parse(body), REFUSALS);
    const messages: Message[] = [];
    let system = '';
    for (const turn of request.messages) {
      if (turn.role === 'tool') {
        // Results belong to a user message. The first one after an assistant turn opens it, and
        // the results of parallel calls then join the same message.
        if (messages.at(-1)?.role !== 'user') messages.push(emptyMessage('user'));
        messages.at(-1)?.results.push({ callId: turn.tool_call_id, text: turn.content });
      } else if (turn.role === 'assistant') {
        // Arguments that are not JSON throw here, which refuses the request as a failed schema
        // does.
        const calls = (turn.tool_calls ?? []).map(({ id, function: { name, arguments: json } }) => ({
          id,
          name,
          input: JSON.parse(json),
        }));
        // Plain reasoning comes first; the signed form is looked at, and its seals checked, only
        // if `reasoning_content` is absent.
        messages.push({
          ...emptyMessage('assistant'),
          text: turn.content ?? '',
          thinking: turn.reasoning_content ?? signedThinking(turn),
          calls,
        });
      } else if (turn.role === 'user') messages.push({ ...emptyMessage('user'), text: turn.content });
      else system += turn.content;
    }
    // Waits until the list is complete, since `forEach` also hands over the index and the whole
    // list.
    messages.forEach(checkThinkingCameBack);
    const tools = request.tools.map((tool) => tool.function.name);
    const maxOutputTokens = request.max_completion_tokens ?? request.max_tokens;
    return { model: request.model, system, messages, tools, maxOutputTokens };
  },

  frames(reply) {
    const { id, model, thinking = '', pieces, stop, usage, habits } = reply;
    const chunk = { id: `chatcmpl-${id}`, object: 'chat.completion.chunk', created: 1_700_000_000, model };
    // A line that begins with a colon is a comment in server-sent events, so a client has to skip
    // it and not parse it as JSON.
    const frames: Frame[] = [{ lines: ': processing' }];
    const send = (delta: object, isText = false, finish_reason: string | null = null) =>
      frames.push(dataFrame({ ...chunk, choices: [{ index: 0, delta, finish_reason }] }, isText));

    // Opens the stream with the role and an empty text, which is not marked as a piece of the
    // answer.
    send({ role: 'assistant', content: '' });
    if (habits.includes('content-as-list')) {
      send({ content: [{ type: 'thinking', thinking: [{ type: 'text', text: thinking }] }] });
      for (const text of pieces) send({ content: [{ type: 'text', text }] }, true);
    } else {
      for (const text of words(thinking)) {
        send(habits.includes('signed') ? detail({ text }) : { content: null, reasoning_content: text });
      }
      // The seal covers the whole thinking, so it can follow only after the last of its words, in
      // a piece of its own without text.
      if (habits.includes('signed')) send(detail({ signature: seal(thinking) }));
      for (const text of pieces) send(stop === 'refused' ? { refusal: text } : { content: text }, true);
    }
    for (const piece of callPieces(reply)) send({ tool_calls: [piece] });
    const reason = habits.includes('plain-stop') ? 'stop' : FINISH_REASONS[stop];
    // A refusal with text ends like a normal answer and shows itself by `refusal`; without text
    // the reason is all that tells it, so `content_filter` wins even over `plain-stop`.
    send({}, false, stop === 'refused' && pieces.length === 0 ? 'content_filter' : reason);
    // The counts come after the finish reason in a chunk whose `choices` is empty, so a client
    // must not count on a first choice.
    if (usage) frames.push(dataFrame({ ...chunk, choices: [], usage: usageOf(usage, reply) }));
    // Not JSON, hence written without `dataFrame`.
    if (!habits.includes('no-end-mark')) frames.push({ lines: 'data: [DONE]' });
    return frames;
  },

  errorBody: (_status, message, param) => ({
    error: { message, type: 'invalid_request_error', param: param ?? null, code: null },
  }),
  errorFrame: (message) => dataFrame({ error: { message, type: 'server_error' } }),
};

function detail(piece: object): object {
  // The fixed index says that all pieces belong to one entry, the single one that `Assistant`
  // accepts on the way back.
  return { reasoning_details: [{ type: 'reasoning.text', index: 0, ...piece }] };
}

/** Gemini refuses a call of its own without the signature that came with it, as Claude does a thought. */
function signedThinking({ reasoning_details, tool_calls = [] }: z.output<typeof Assistant>): string | undefined {
  const [thought] = reasoning_details ?? [];
  if (!thought) return undefined;
  // Each call was sealed by its own id in `callPieces`, so one missing or swapped signature
  // refuses the turn. A turn without calls passes this step.
  const areSigned = tool_calls.every(({ id, extra_content }) => extra_content?.google.thought_signature === seal(id));
  if (!areSigned || thought.signature !== seal(thought.text)) throw new Error('A thought_signature is missing.');
  return thought.text;
}

function callPieces({ calls, habits }: Planned): object[] {
  // The first habit that matches decides the form, so the order of these lines counts if a reply
  // has several.
  return calls.flatMap((call, index): object[] => {
    const begun = (json: string) => ({ id: call.id, type: 'function', function: { name: call.name, arguments: json } });
    const extra_content = { google: { thought_signature: seal(call.id) } };
    if (habits.includes('signed')) return [{ index, ...begun(call.json), extra_content }];
    if (habits.includes('one-index')) return [{ index: 0, ...begun(call.json) }];
    if (habits.includes('calls-without-index')) return [begun(call.json)];
    if (habits.includes('null-arguments')) return [{ index, ...begun('null') }];
    if (habits.includes('whole-calls')) return [{ index, ...begun(call.json) }];
    // The id and name come once, with empty arguments; later pieces carry just the index, by which
    // a client must join them.
    return [{ index, ...begun('') }, ...jsonPieces(call).map((json) => ({ index, function: { arguments: json } }))];
  });
}

/**
 * Input 10, output 8 and reasoning 3 give 8 completion tokens, or 5 if reasoning is counted apart;
 * the total is 18 either way.
 */
function usageOf({ input, output, reasoning }: Usage, { habits }: Planned): object {
  return {
    prompt_tokens: input,
    completion_tokens: habits.includes('reasoning-counted-apart') ? output - reasoning : output,
    total_tokens: input + output,
    completion_tokens_details: { reasoning_tokens: reasoning },
  };
}
