/*
 * Reads requests in the form of Anthropic's Messages and writes a planned reply as that protocol's
 * events. `read` checks the shape, then the refusals, then each turn, and whatever it throws
 * becomes a 400 in `perform`. `frames` is its counterpart: the ids and signatures it sends out are
 * what `messageOf` checks when the client returns them.
 */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import { emptyMessage, type Message } from '../conversation.ts';
import { checkThinkingCameBack, jsonPieces, seal } from '../plan.ts';
import { type Frame, hasLongText, namedFrame, type Protocol, type Refusals, takenByAll } from './protocol.ts';

const JsonObject = z.record(z.string(), z.unknown());

/**
 * An empty text block is refused, while a tool result without content counts as an empty string.
 */
const Block = z.discriminatedUnion('type', [
  z.object({ type: z.literal('text'), text: z.string().min(1) }),
  z.object({ type: z.literal('thinking'), thinking: z.string(), signature: z.string() }),
  z.object({ type: z.literal('tool_use'), id: z.string(), name: z.string(), input: JsonObject }),
  z.object({ type: z.literal('tool_result'), tool_use_id: z.string(), content: z.string().default('') }),
]);

const Turn = z.object({ role: z.enum(['user', 'assistant']), content: z.union([z.string(), z.array(Block).min(1)]) });

const Request = z.object({
  model: z.string(),
  max_tokens: z.int().positive(),
  stream: z.literal(true),
  system: z.string().default(''),
  messages: z.array(Turn).min(1),
  tools: z.array(z.object({ name: z.string(), input_schema: JsonObject })).default([]),
});

const REFUSALS: Refusals<z.output<typeof Request>> = {
  'failed to parse grammar': ({ tools }) => hasLongText(tools),
  // Anthropic
  'The final block in an assistant message cannot be `thinking`.': ({ messages }) =>
    messages.some(({ role, content }) => role === 'assistant' && fieldsOf(content.at(-1)).type === 'thinking'),
};

const STOP_REASONS = { complete: 'end_turn', tool_calls: 'tool_use', length: 'max_tokens', refused: 'refusal' };
/**
 * Other statuses fall back to `api_error`, for example 503.
 */
const ERROR_TYPES: Record<number, string> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  404: 'not_found_error',
  429: 'rate_limit_error',
};

export const anthropicMessages: Protocol = {
  path: /\/messages$/,
  lineEnd: '\n',

  read({ headers, body }) {
    if (!headers['anthropic-version']) throw new Error('anthropic-version: header is required');
    const { model, system, messages, tools, max_tokens } = takenByAll(Request.parse(body), REFUSALS);
    return {
      model,
      system,
      messages: messages.map(messageOf),
      tools: tools.map(({ name }) => name),
      maxOutputTokens: max_tokens,
    };
  },

  // The message's start and end enclose the blocks, which come one after the other: thinking, then
  // text, then one for each call.
  frames({ id, model, thinking, pieces, calls, stop, usage, habits }) {
    // The input is known at the start, but the output count there is only a placeholder of 1; the
    // total follows in `message_delta`. A reply without usage has null in both places.
    const counts = { input_tokens: usage?.input ?? null, cache_creation_input_tokens: 0, cache_read_input_tokens: 0 };
    const message = { id: `msg_${id}`, type: 'message', role: 'assistant', model, content: [], stop_reason: null };
    const frames: Frame[] = [
      namedFrame('message_start', { message: { ...message, usage: { ...counts, output_tokens: usage ? 1 : null } } }),
      namedFrame('ping'),
    ];
    let index = 0;
    const block = (content_block: { type: string; [member: string]: unknown }, deltas: object[]) => {
      // Only the deltas of a text block are marked. `perform` counts them to place its pauses and
      // midway faults, so marking a start or stop would shift both.
      const isText = content_block.type === 'text';
      frames.push(namedFrame('content_block_start', { index, content_block }));
      for (const delta of deltas) frames.push(namedFrame('content_block_delta', { index, delta }, isText));
      // The index rises only after the stop frame, so all frames of a block share one number.
      frames.push(namedFrame('content_block_stop', { index: index++ }));
    };

    if (thinking) {
      // The signature is a seal of the thinking, so a changed thought is noticed later without
      // anything being stored.
      block({ type: 'thinking', thinking: '', signature: '' }, [
        { type: 'thinking_delta', thinking },
        { type: 'signature_delta', signature: seal(thinking) },
      ]);
    }
    const textDeltas = pieces.map((text) => ({ type: 'text_delta', text }));
    // `plan` drops empty pieces, so a reply without text has no text block, unless the habit asks
    // for one that opens and closes with no delta.
    if (textDeltas.length > 0 || habits.includes('empty-first-text')) block({ type: 'text', text: '' }, textDeltas);
    for (const call of calls) {
      // The input always begins with an empty piece, and a call without arguments has no other.
      const input = ['', ...(call.json === '{}' ? [] : jsonPieces(call))];
      const deltas = input.map((partial_json) => ({ type: 'input_json_delta', partial_json }));
      block({ type: 'tool_use', id: call.id, name: call.name, input: {} }, deltas);
    }

    const stop_reason = habits.includes('window-exceeded') ? 'model_context_window_exceeded' : STOP_REASONS[stop];
    const nulls = { input_tokens: null, cache_creation_input_tokens: null, cache_read_input_tokens: null };
    // Without the habit `false` is spread, which adds nothing, and only the output count is sent.
    const last = { ...(habits.includes('null-counts') && nulls), output_tokens: usage?.output ?? null };
    frames.push(namedFrame('message_delta', { delta: { stop_reason, stop_sequence: null }, usage: last }));
    frames.push(namedFrame('message_stop'));
    return frames;
  },

  errorBody: (status, message) => ({ type: 'error', error: { type: ERROR_TYPES[status] ?? 'api_error', message } }),
  // Used once the stream has begun, when the status can no longer tell of the error.
  errorFrame: (message) => namedFrame('error', { error: { type: 'overloaded_error', message } }),
};

function messageOf({ role, content }: z.output<typeof Turn>, index: number): Message {
  // Even positions belong to the user and odd ones to the assistant. Results travel in user turns,
  // so results and a further text must share one turn.
  if (role !== (index % 2 ? 'assistant' : 'user')) throw new Error('Roles must alternate, beginning with "user".');
  const message = emptyMessage(role);
  // Plain content is handled as a single text block. It skips the check for empty text, which
  // applies to blocks only.
  for (const block of typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content) {
    if (block.type === 'text') message.text += block.text;
    else if (block.type === 'tool_use') message.calls.push({ id: block.id, name: block.name, input: block.input });
    else if (block.type === 'tool_result') message.results.push({ callId: block.tool_use_id, text: block.content });
    else if (block.signature === seal(block.thinking)) message.thinking = block.thinking;
    else throw new Error('Invalid `signature` in `thinking` block');
  }
  // The signature shows a changed thought, but not a missing one. This compares the thought with
  // the seal in the first call's id, so it must run after all blocks are read.
  checkThinkingCameBack(message);
  return message;
}
