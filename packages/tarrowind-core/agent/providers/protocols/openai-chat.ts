/** Chat Completions, as OpenAI and the many who follow it speak it. */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ToolCall } from '../../records/model-run.ts';
import type { ConversationMessage, StopReason } from '../contract.ts';
import { StreamAccumulator, type WireObject } from '../stream-accumulator.ts';
import { openaiUsage } from './openai-usage.ts';
import { answeredCallId, bearerToken, checkedArguments, type Protocol } from './protocol.ts';
import { objectsOf, requireFirstCandidate, requireIndex, textOf } from './reading.ts';

const STOP_REASONS = new Map<unknown, StopReason>([
  ['stop', 'complete'],
  ['tool_calls', 'tool_calls'],
  ['length', 'length'],
  ['content_filter', 'refused'],
]);

/** Such a refusal is about the number. Under a name that the server passes over, the reply would have no limit at all. */
const LIMIT_IS_TOO_HIGH =
  /too (large|big|high)|\b(range|between|maximum|at most|exceed)|(less|greater|larger) than|[<>]=/i;

export const openaiChat: Protocol = {
  headers: bearerToken,
  modelList: 'models',
  leastOutputTokens: 1,
  hasToolStop: true,
  endMark: '[DONE]',
  request({ messages, tools, model, maxOutputTokens }) {
    const declared = tools.map(({ name, description, inputSchema }) => ({
      type: 'function',
      function: { name, description, parameters: inputSchema },
    }));
    const body = {
      model: model.model,
      messages: toChatMessages(messages),
      max_tokens: maxOutputTokens,
      stream: true,
      stream_options: { include_usage: true },
      ...(tools.length > 0 && { tools: declared }),
    };
    return { path: 'chat/completions', body };
  },
  afterRefusal({ stream_options, max_tokens, ...rest }, refusal) {
    const refusesOptions = /\bstream_options\b/.test(refusal);
    const refusesLimit = /\bmax_tokens\b/.test(refusal) && !LIMIT_IS_TOO_HIGH.test(refusal);
    if (!refusesOptions && !refusesLimit) return undefined;
    return {
      ...rest,
      [refusesLimit ? 'max_completion_tokens' : 'max_tokens']: max_tokens,
      ...(!refusesOptions && { stream_options }),
    };
  },
  accumulator: () => new ChatAccumulator(),
};

function toChatMessages(messages: readonly ConversationMessage[]): object[] {
  return messages.map((message) => {
    const { role, content, calls = [], continuation } = message;
    if (role === 'system') return { role, content };
    if (role === 'tool') return { role, content, tool_call_id: answeredCallId(message) };
    const { reasoning_content } = fieldsOf(continuation?.protocol === 'openai-chat' && continuation.value);
    const tool_calls = calls.map((call) => ({
      id: call.id,
      type: 'function',
      function: { name: call.name, arguments: checkedArguments(call) },
    }));
    return {
      role,
      content: content || null,
      ...(typeof reasoning_content === 'string' && { reasoning_content }),
      ...(calls.length > 0 && { tool_calls }),
    };
  });
}

class ChatAccumulator extends StreamAccumulator {
  #refused = false;
  #reasoning: string | undefined;
  #nextCallIndex = 0;
  readonly #callsWithNull = new Set<ToolCall>();

  /** Some servers just hang up after the finish reason and the usage. Nothing is missing then. */
  override complete(): boolean {
    return this.reason !== undefined && (this.ended || this.usage.outputTokens !== null);
  }

  override finalCalls(): ToolCall[] {
    for (const call of this.#callsWithNull) call.arguments ||= '{}';
    return super.finalCalls();
  }

  /** DeepSeek refuses the next turn unless its reasoning comes back. */
  saved(): unknown {
    return this.#reasoning === undefined ? null : { reasoning_content: this.#reasoning };
  }

  protected read({ usage, choices }: WireObject): void {
    if (isRecord(usage)) this.usage = openaiUsage(usage, 'prompt_tokens', 'completion_tokens');
    for (const choice of objectsOf(choices)) {
      requireFirstCandidate(choice);
      this.#readDelta(fieldsOf(choice.delta));
      const reason = STOP_REASONS.get(choice.finish_reason);
      if (reason) this.reason = reason === 'complete' && this.#refused ? 'refused' : reason;
    }
  }

  #readDelta({ content, reasoning_content, refusal, tool_calls }: WireObject): void {
    if (typeof content === 'string') this.say(content);
    // Mistral sends a list of thinking and text.
    else for (const { type, text } of objectsOf(content)) if (type === 'text') this.say(textOf(text));
    if (typeof reasoning_content === 'string') this.#reasoning = (this.#reasoning ?? '') + reasoning_content;
    if (refusal) this.#refused = true;
    for (const piece of objectsOf(tool_calls)) this.#addToCall(piece);
  }

  #addToCall(piece: WireObject): void {
    // Mistral's whole calls have an id and no index.
    const index = requireIndex(piece.index ?? (textOf(piece.id) ? this.#nextCallIndex : undefined));
    this.#nextCallIndex = Math.max(this.#nextCallIndex, index + 1);
    const call = this.calls.get(index) ?? { id: '', name: '', arguments: '' };
    const { name, arguments: json } = fieldsOf(piece.function);
    // Some servers repeat the whole id and name with every piece of the arguments.
    if (piece.id !== call.id) call.id += textOf(piece.id);
    if (name !== call.name) call.name += textOf(name);
    call.arguments += textOf(json);
    if (json === null) this.#callsWithNull.add(call);
    this.calls.set(index, call);
  }
}
