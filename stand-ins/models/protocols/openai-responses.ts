/*
 * Plays the server side of the Responses protocol, in which a conversation is a flat list of items
 * and not of turns. `read` checks the request, applies the refusals of single servers and gathers
 * neighbouring items into messages. `frames` builds a reply from items in the order thinking,
 * message, calls; each runs through `sendItem`, which announces it, streams its deltas and closes
 * it. The finished items pile up in `output`, which the last event repeats as a whole.
 */
import { z } from 'zod';
import { emptyMessage, type Message } from '../conversation.ts';
import { checkThinkingCameBack, jsonPieces } from '../plan.ts';
import { openaiChat } from './openai-chat.ts';
import { type Frame, hasLongText, namedFrame, type Protocol, type Refusals, takenByAll } from './protocol.ts';

/**
 * A message may lack its `type`; `REFUSALS` depends on seeing that. A content part without `text`
 * counts as empty text.
 */
const Item = z.union([
  z.object({ type: z.literal('reasoning'), encrypted_content: z.base64() }),
  z.object({ type: z.literal('function_call'), call_id: z.string(), name: z.string(), arguments: z.string() }),
  z.object({ type: z.literal('function_call_output'), call_id: z.string(), output: z.string() }),
  z.object({
    type: z.literal('message').optional(),
    role: z.enum(['system', 'user', 'assistant']),
    content: z.union([z.string(), z.array(z.object({ text: z.string().default('') }))]),
  }),
]);

/**
 * `store` must be sent as false: leaving it out is refused as well.
 */
const Request = z.object({
  model: z.string(),
  stream: z.literal(true),
  store: z.literal(false),
  max_output_tokens: z.int().min(16),
  input: z.array(Item).min(1),
  tools: z.array(z.object({ type: z.literal('function'), name: z.string(), parameters: z.unknown() })).default([]),
});

const REFUSALS: Refusals<z.output<typeof Request>> = {
  'failed to parse grammar': ({ tools }) => hasLongText(tools),
  // llama.cpp
  "Cannot determine type of 'item'": ({ input }) => input.some((item) => !item.type && item.role === 'assistant'),
  // OpenAI
  "Item of type 'reasoning' was provided without its required following item.": ({ input }) =>
    input.some(({ type }, index) => type === 'reasoning' && !isOfReply(input[index + 1])),
};

function isOfReply(item: z.output<typeof Item> | undefined): boolean {
  // Messages are the only items with a `role`. Of the others, a call or further reasoning
  // continues the reply, whereas a call's output belongs to the user's side.
  return item !== undefined && ('role' in item ? item.role === 'assistant' : item.type !== 'function_call_output');
}

export const openaiResponses: Protocol = {
  path: /\/responses$/,
  lineEnd: '\n',
  refused: ['include'],

  read({ body }) {
    const { model, input, tools, max_output_tokens } = takenByAll(Request.parse(body), REFUSALS);
    const messages: Message[] = [];
    // Goes on with the last message if it has this role, else opens one. Reasoning followed by two
    // calls thus becomes a single assistant message.
    const turnOf = (role: Message['role']) => {
      if (messages.at(-1)?.role !== role) messages.push(emptyMessage(role));
      return messages.at(-1) as Message;
    };
    let system = '';
    for (const item of input) {
      if (item.type === 'reasoning') {
        // The counterpart of `frames`, which sends the thinking in base64: `SG0u` reads as `Hm.`.
        turnOf('assistant').thinking = Buffer.from(item.encrypted_content, 'base64').toString();
      } else if (item.type === 'function_call') {
        turnOf('assistant').calls.push({ id: item.call_id, name: item.name, input: JSON.parse(item.arguments) });
      } else if (item.type === 'function_call_output') {
        turnOf('user').results.push({ callId: item.call_id, text: item.output });
      } else {
        const text = typeof item.content === 'string' ? item.content : item.content.map((part) => part.text).join('');
        // A user's text opens a message of its own, even right after tool results, while assistant
        // text is added to the turn that is open.
        if (item.role === 'system') system += text;
        else if (item.role === 'user') messages.push({ ...emptyMessage('user'), text });
        else turnOf('assistant').text += text;
      }
    }
    messages.forEach(checkThinkingCameBack);
    return { model, system, messages, tools: tools.map(({ name }) => name), maxOutputTokens: max_output_tokens };
  },

  frames({ id, model, thinking, pieces, calls, stop, usage, habits }) {
    const frames: Frame[] = [];
    const output: object[] = [];
    // The number is read before the frame is pushed, so events count 0, 1, 2 without a gap.
    const send = (type: string, rest: object, isText = false) =>
      frames.push(namedFrame(`response.${type}`, { sequence_number: frames.length, ...rest }, isText));
    /** An item between its "added", in which `blank` hides what is still to come, and its "done". */
    const sendItem = (item: { id: string }, blank: object, sendDeltas: (place: object) => void) => {
      // Taken before the item joins `output`, so it equals the item's later place there and holds
      // for all its events. An undefined index vanishes from the JSON.
      const output_index = habits.includes('no-index') ? undefined : output.length;
      // `blank` is spread last so that it overrides the finished values; a client that reads the
      // item here gets no content yet.
      send('output_item.added', { output_index, item: { ...item, ...blank } });
      sendDeltas({ item_id: item.id, output_index });
      send('output_item.done', { output_index, item });
      output.push(item);
    };
    const response = { id: `resp_${id}`, object: 'response', created_at: 1_700_000_000, model };

    send('created', { response: { ...response, status: 'in_progress', output: [] } });
    if (thinking) {
      const encrypted_content = Buffer.from(thinking).toString('base64');
      const item = { type: 'reasoning', id: `rs_${id}`, summary: [], encrypted_content };
      sendItem(item, { encrypted_content: '' }, () => {});
    }
    // A refusal without any text still sends its message, with an empty `refusal`.
    if (pieces.length > 0 || stop === 'refused') {
      const partOf = (text: string) =>
        stop === 'refused' ? { type: 'refusal', refusal: text } : { type: 'output_text', text, annotations: [] };
      const part = partOf(pieces.join(''));
      const item = { type: 'message', id: `msg_${id}`, role: 'assistant', status: 'completed', content: [part] };
      sendItem(item, { status: 'in_progress', content: [] }, (itemPlace) => {
        const place = { ...itemPlace, content_index: 0 };
        send('content_part.added', { ...place, part: partOf('') });
        for (const delta of pieces) send(`${part.type}.delta`, { ...place, delta }, true);
        // A part has either `text` or `refusal`; the other is undefined here and so left out of
        // the JSON.
        send(`${part.type}.done`, { ...place, text: part.text, refusal: part.refusal });
        send('content_part.done', { ...place, part });
      });
    }
    for (const call of calls) {
      // When the limit cuts a reply, the cut falls in its last call; those before it are complete.
      const status = stop === 'length' && call === calls.at(-1) ? 'incomplete' : 'completed';
      const { name, json } = call;
      const item = { type: 'function_call', id: `fc_${call.id}`, call_id: call.id, name, arguments: json, status };
      sendItem(item, { arguments: '', status: 'in_progress' }, (place) => {
        for (const delta of jsonPieces(call)) send('function_call_arguments.delta', { ...place, delta });
        send('function_call_arguments.done', { ...place, name, arguments: json });
      });
    }

    // The status is also the name of the closing event: `response.completed` or
    // `response.incomplete`. A refusal counts as completed.
    const status = stop === 'length' ? 'incomplete' : 'completed';
    const incomplete_details = stop === 'length' ? { reason: 'max_output_tokens' } : null;
    const counts = usage && {
      input_tokens: usage.input,
      input_tokens_details: { cached_tokens: 0 },
      output_tokens: usage.output,
      output_tokens_details: { reasoning_tokens: usage.reasoning },
      total_tokens: usage.input + usage.output,
    };
    // With this habit the last event lists nothing, and a client must have kept the items from
    // their own events.
    const listed = habits.includes('empty-output') ? [] : output;
    send(status, { response: { ...response, status, incomplete_details, output: listed, usage: counts ?? null } });
    return frames;
  },

  errorBody: openaiChat.errorBody,
  // Named plainly `error`, without the `response.` prefix and without a sequence number.
  errorFrame: (message) => namedFrame('error', { code: 'server_error', message, param: null }),
};
