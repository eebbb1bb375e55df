/** Chat Completions, as OpenAI and the many who follow it speak it. */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ToolCall } from '../../records/model-run.ts';
import type { ConversationMessage, StopReason } from '../contract.ts';
import { StreamAccumulator, type WireObject } from '../stream-accumulator.ts';
import { ChatCalls, type SavedCall } from './chat-calls.ts';
import { openaiUsage } from './openai-usage.ts';
import { answeredCallId, bearerToken, checkedArguments, type Protocol } from './protocol.ts';
import { objectsOf, requireFirstCandidate, textOf } from './reading.ts';

const STOP_REASONS = new Map<unknown, StopReason>([
  ['stop', 'complete'],
  ['tool_calls', 'tool_calls'],
  ['length', 'length'],
  ['content_filter', 'refused'],
  // An older name of OpenAI's, and those of Together, TGI and Mistral.
  ['function_call', 'tool_calls'],
  ['eos', 'complete'],
  ['eos_token', 'complete'],
  ['stop_sequence', 'complete'],
  ['model_length', 'length'],
]);

/** But not its number: under a name that the server passes over, the reply would have no limit at all. */
const NAMES_MAX_TOKENS =
  /^(?!.*(too (large|big|high)|\b(range|between|maximum|at most|exceed)|(less|greater|larger) than|[<>]=)).*\bmax_tokens\b/is;

export const openaiChat: Protocol = {
  headers: bearerToken,
  modelList: 'models',
  leastOutputTokens: 1,
  hasToolStop: false,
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
  remedies: [
    [/\bstream_options\b/, ({ stream_options: _, ...rest }) => rest],
    [NAMES_MAX_TOKENS, ({ max_tokens, ...rest }) => ({ ...rest, max_completion_tokens: max_tokens })],
    [/\breasoning_content\b/, (body) => ({ ...body, messages: objectsOf(body.messages).map(withReasoning) })],
    // OpenAI's models take tools here only so, or not at all.
    [/\btools with reasoning|\breasoning_effort to \W*none\b/i, (body) => ({ ...body, reasoning_effort: 'none' })],
  ],
  accumulator: (invocationId) => new ChatAccumulator(invocationId),
};

/** What a reply had besides its text and its calls, to go back with it. Stored runs hold it. */
interface SavedReply {
  /** DeepSeek refuses the next turn without it. */
  reasoning_content?: string;
  /** OpenRouter's, with the signatures that Gemini and Claude ask for. */
  reasoning_details?: WireObject[];
  tool_calls?: SavedCall[];
}

function toChatMessages(messages: readonly ConversationMessage[]): object[] {
  const serverIds = new Map<string, string>();
  return messages.map((message) => {
    const { role, content, calls = [], continuation } = message;
    if (role === 'system') return { role, content };
    if (role === 'tool') {
      const id = answeredCallId(message);
      return { role, content, tool_call_id: serverIds.get(id) ?? id };
    }
    const saved: SavedReply = fieldsOf(continuation?.protocol === 'openai-chat' && continuation.value);
    const { tool_calls: savedCalls = [], ...reasoning } = saved;
    const tool_calls = calls.map((call, position) => {
      const own = savedCalls[position];
      if (own?.id) serverIds.set(call.id, own.id);
      return {
        id: call.id,
        type: 'function',
        function: { name: call.name, arguments: checkedArguments(call) },
        ...own,
      };
    });
    // Without calls, most servers refuse null, and Mistral and vLLM an empty text too.
    if (calls.length === 0) return { role, content: content || '[No answer.]', ...reasoning };
    return { role, content: content || null, ...reasoning, tool_calls };
  });
}

/** DeepSeek and Kimi want each earlier answer's. Of a task before this one only the texts are kept. */
function withReasoning(message: WireObject): WireObject {
  if (message.role !== 'assistant') return message;
  // Some of their hosts take an empty text for a missing one.
  return { ...message, reasoning_content: message.reasoning_content || ' ' };
}

class ChatAccumulator extends StreamAccumulator {
  readonly #saved: SavedReply = {};
  readonly #begun = new ChatCalls();
  readonly #invocationId: string;
  #refused = false;

  constructor(invocationId: string) {
    super();
    this.#invocationId = invocationId;
  }

  /** Some servers just hang up after the finish reason and the usage. Nothing is missing then. */
  override complete(): boolean {
    return this.reason !== undefined && (this.ended || this.usage.outputTokens !== null);
  }

  override finalCalls(): ToolCall[] {
    const begun = this.#begun.finish(this.#invocationId);
    for (const [position, { call }] of begun.entries()) this.calls.set(position, call);
    const saved = begun.map((one) => one.saved);
    if (saved.some((one) => Object.keys(one).length > 0)) this.#saved.tool_calls = saved;
    return super.finalCalls();
  }

  saved(): unknown {
    return Object.keys(this.#saved).length > 0 ? this.#saved : null;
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

  #readDelta({ content, reasoning_content, reasoning_details, refusal, tool_calls }: WireObject): void {
    if (typeof content === 'string') this.say(content);
    // Mistral sends a list of thinking and text.
    else for (const { type, text } of objectsOf(content)) if (type === 'text') this.say(textOf(text));
    const saved = this.#saved;
    if (typeof reasoning_content === 'string') {
      saved.reasoning_content = (saved.reasoning_content ?? '') + reasoning_content;
    }
    for (const piece of objectsOf(reasoning_details)) {
      saved.reasoning_details = withDetail(saved.reasoning_details ?? [], piece);
    }
    if (refusal) this.#refused = true;
    for (const piece of objectsOf(tool_calls)) this.#begun.add(piece);
  }
}

/** An entry's text may come in pieces, and its signature with the last of them. */
function withDetail(details: WireObject[], piece: WireObject): WireObject[] {
  const last = details.at(-1);
  if (!last || last.type !== piece.type || last.index !== piece.index || 'data' in piece) return [...details, piece];
  for (const [member, value] of Object.entries(piece)) {
    if (member === 'text' || member === 'summary') last[member] = textOf(last[member]) + textOf(value);
    else last[member] = value ?? last[member];
  }
  return details;
}
