/*
 * Translates between the neutral conversation and Anthropic's Messages API. On the way out, system
 * text goes into its own field, and the other messages become turns of content blocks. On the way
 * back, the accumulator rebuilds the reply's blocks from streamed events, by index, and gathers
 * text, calls, usage and the stop reason as it goes. The rebuilt blocks are also what is saved,
 * and a later request repeats them in place of the plain text and calls. So whatever changes a
 * block here changes what the model is shown of its own reply.
 */
import { countOrNull, fieldsOf, isFilled, isRecord } from '@tarrowind/shared/json.ts';
import type { ToolCall } from '../../records/model-run.ts';
import type { ConversationMessage, StopReason } from '../contract.ts';
import { inIndexOrder, StreamAccumulator, type WireObject } from '../stream-accumulator.ts';
import {
  answeredCallId,
  mergeByRole,
  type Protocol,
  parsedArguments,
  savedReply,
  systemText,
  type WireTurn,
} from './protocol.ts';
import { requireIndex, requireObject, sumOf, textOf } from './reading.ts';

const STOP_REASONS = new Map<unknown, StopReason>([
  ['end_turn', 'complete'],
  ['stop_sequence', 'complete'],
  ['tool_use', 'tool_calls'],
  ['max_tokens', 'length'],
  ['model_context_window_exceeded', 'length'],
  ['refusal', 'refused'],
]);

export const anthropicMessages: Protocol = {
  headers: (key) => ({ ...(key && { 'x-api-key': key }), 'anthropic-version': '2023-06-01' }),
  // Unasked, it lists only the first 20.
  modelList: 'models?limit=1000',
  leastOutputTokens: 1,
  hasToolStop: true,
  request({ messages, tools, model, maxOutputTokens }) {
    const system = systemText(messages);
    const declared = tools.map(({ name, description, inputSchema }) => ({
      name,
      description,
      input_schema: inputSchema,
    }));
    const body = {
      model: model.model,
      max_tokens: maxOutputTokens,
      stream: true,
      ...(system && { system }),
      messages: toAnthropicMessages(messages),
      ...(tools.length > 0 && { tools: declared }),
    };
    return { path: 'messages', body };
  },
  // A credit-funded call speaks it too, and must never be sent twice.
  remedies: [],
  accumulator: () => new AnthropicAccumulator(),
};

function toAnthropicMessages(messages: readonly ConversationMessage[]): object[] {
  const turns = messages.filter(({ role }) => role !== 'system').map(turnOf);
  // Tool results come out as `user` turns, so several turns in a row can share a role before they
  // are merged.
  return mergeByRole(turns).map(({ role, blocks }) => ({ role, content: blocks }));
}

function turnOf(message: ConversationMessage): WireTurn {
  const { role, content, calls = [], isError } = message;
  if (role === 'tool') {
    const result = { type: 'tool_result', tool_use_id: answeredCallId(message), content };
    return { role: 'user', blocks: [{ ...result, ...(isError && { is_error: true }) }] };
  }
  // Saved blocks come first because they hold thinking and signatures, for which `content` and
  // `calls` have no place. Only without them is the reply rebuilt from its text and calls.
  const blocks = savedReply(message, 'anthropic-messages') ?? [
    ...(content ? [{ type: 'text', text: content }] : []),
    ...calls.map((call) => ({ type: 'tool_use', id: call.id, name: call.name, input: parsedArguments(call) })),
  ];
  return { role, blocks: blocks.filter(isAccepted) };
}

/** Claude may begin with an empty text, and refuses to read one. */
function isAccepted(block: unknown): boolean {
  const { type, text } = fieldsOf(block);
  return type !== 'text' || isFilled(text);
}

class AnthropicAccumulator extends StreamAccumulator {
  readonly #blocks = new Map<number, WireObject>();
  /** The argument text so far of each block that has not stopped. */
  readonly #openBlocks = new Map<number, string>();
  #started = false;
  /**
   * Starts as null, for unknown. The two cache counts start at zero, so a server that never
   * mentions its cache adds nothing to the sum.
   */
  #anthropicInput: number | null = null;
  #anthropicCacheRead: number | null = 0;
  #anthropicCacheWrite: number | null = 0;

  override complete(): boolean {
    // A block still open at the end may hold half of its arguments, so the reply doesn't count as
    // whole.
    return super.complete() && this.#openBlocks.size === 0;
  }

  override finalCalls(): ToolCall[] {
    const calls = super.finalCalls();
    // Calls and `tool_use` blocks are paired by position, not by index. With text at 0 and calls
    // at 1 and 2, the filter leaves two blocks, at positions 0 and 1, to match the two calls.
    // Until this runs, a block's `input` is still what its start event gave.
    const blocks = inIndexOrder(this.#blocks).filter(({ type }) => type === 'tool_use');
    for (const [position, call] of calls.entries()) requireObject(blocks[position]).input = parsedArguments(call);
    return calls;
  }

  saved(): unknown {
    return inIndexOrder(this.#blocks);
  }

  protected read(event: WireObject): void {
    switch (event.type) {
      case 'content_block_delta':
        this.#addDelta(requireIndex(event.index), requireObject(event.delta));
        break;
      case 'content_block_start':
        this.#startBlock(requireIndex(event.index), requireObject(event.content_block));
        break;
      case 'content_block_stop':
        this.#stopBlock(requireIndex(event.index));
        break;
      case 'message_start':
        if (this.#started) throw new Error('The message starts twice.');
        this.#started = true;
        this.#readUsage(fieldsOf(event.message).usage);
        break;
      case 'message_delta':
        this.#readUsage(event.usage);
        // A missing or unknown stop reason keeps the one before it.
        this.reason = STOP_REASONS.get(fieldsOf(event.delta).stop_reason) ?? this.reason;
        break;
      case 'message_stop':
        this.ended = this.#started;
    }
  }

  #startBlock(index: number, block: WireObject): void {
    // A second start at the same index would throw away the block and the arguments gathered so
    // far.
    if (!this.#started || this.#blocks.has(index)) throw new Error('A block starts out of turn.');
    // The event's own object is kept, and later deltas write into it, so it grows into the
    // finished block.
    this.#blocks.set(index, block);
    this.#openBlocks.set(index, '');
    if (block.type === 'text' && textOf(block.text)) this.say(textOf(block.text));
  }

  #addDelta(index: number, delta: WireObject): void {
    const block = this.#openBlock(index);
    if (delta.type === 'text_delta') {
      block.text = textOf(block.text) + textOf(delta.text);
      this.say(textOf(delta.text));
    } else if (delta.type === 'input_json_delta') {
      // The pieces aren't valid JSON by themselves, so they are joined as text: `{"a":` and `1}`
      // give `{"a":1}`. They stay out of the block until `finalCalls`.
      this.#openBlocks.set(index, this.#openBlocks.get(index) + textOf(delta.partial_json));
    } else if (delta.type === 'thinking_delta') {
      block.thinking = textOf(block.thinking) + textOf(delta.thinking);
    } else if (delta.type === 'signature_delta') {
      block.signature = textOf(block.signature) + textOf(delta.signature);
    }
  }

  #stopBlock(index: number): void {
    const { type, id, name, input } = this.#openBlock(index);
    // The gathered text wins. If it is empty, the `input` from the block's start is used, and `{}`
    // if there was none, so that the arguments are still JSON.
    if (type === 'tool_use') {
      // A call without arguments has one empty piece.
      const json = this.#openBlocks.get(index) || JSON.stringify(input ?? {});
      this.calls.set(index, { id: textOf(id), name: textOf(name), arguments: json });
    }
    this.#openBlocks.delete(index);
  }

  #openBlock(index: number): WireObject {
    // For an index that never started or has already stopped, `requireObject` gets false instead
    // of a block.
    return requireObject(this.#openBlocks.has(index) && this.#blocks.get(index));
  }

  /** A count that is absent or null has not changed. */
  #readUsage(usage: unknown): void {
    if (!isRecord(usage)) return;
    const next = <Kept>(count: unknown, kept: Kept) =>
      count === undefined || count === null ? kept : countOrNull(count);
    // Anthropic's `input_tokens` leaves out what was read from or written to the cache, so the
    // three are added. If the start reports 10 input, 100 read and 0 written, the input is 110. A
    // later delta with only `output_tokens: 25` leaves that 110 alone.
    this.#anthropicInput = next(usage.input_tokens, this.#anthropicInput);
    this.#anthropicCacheRead = next(usage.cache_read_input_tokens, this.#anthropicCacheRead);
    this.#anthropicCacheWrite = next(usage.cache_creation_input_tokens, this.#anthropicCacheWrite);
    // Falls back to the count in `usage`, not to `#anthropicCacheRead`, whose initial zero would
    // look like a reported one.
    const cachedInputTokens = next(usage.cache_read_input_tokens, this.usage.cachedInputTokens);
    this.usage = {
      inputTokens: sumOf(this.#anthropicInput, this.#anthropicCacheRead, this.#anthropicCacheWrite),
      outputTokens: next(usage.output_tokens, this.usage.outputTokens),
      ...(cachedInputTokens !== undefined && { cachedInputTokens }),
    };
  }
}
