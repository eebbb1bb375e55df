/*
 * Translates between the neutral conversation and Gemini's streaming `generateContent`. A request
 * becomes `contents` made of parts, with the system text beside them, and each tool result is
 * matched to its call through a map filled while earlier replies are converted. The accumulator
 * keeps the reply's parts as they came, and takes text, calls, usage and the finish reason from
 * them. Those parts go back in later requests, so the ids in them decide how a tool result must
 * name its call.
 */
import { countOrNull, fieldsOf, isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { TokenUsage } from '../../records/model-run.ts';
import type { ConversationMessage, StopReason } from '../contract.ts';
import { providerFailure } from '../provider-error.ts';
import { StreamAccumulator, type WireObject } from '../stream-accumulator.ts';
import {
  answeredCallId,
  mergeByRole,
  type Protocol,
  parsedArguments,
  savedReply,
  systemText,
  type WireTurn,
} from './protocol.ts';
import { objectsOf, requireFirstCandidate, sumOf, textOf } from './reading.ts';

const REFUSALS = ['SAFETY', 'RECITATION', 'BLOCKLIST', 'PROHIBITED_CONTENT', 'SPII', 'IMAGE_SAFETY'];
/**
 * No entry gives `tool_calls`: Gemini says `STOP` after a reply with calls too.
 */
const STOP_REASONS = new Map<unknown, StopReason>([
  ['STOP', 'complete'],
  ['MAX_TOKENS', 'length'],
  ...REFUSALS.map((reason) => [reason, 'refused'] as const),
]);

/** The member of the request, and no other of that name. */
const NAMES_STORE =
  /(\b(unknown|unsupported|unrecogni[sz]ed)\b[^"'`]{0,40}["'`]|\bfield\W+)store\b(?!\W+at\b)|\bstore\W+(\w+\W+)?(is not supported|extra inputs)/i;

export const googleGemini: Protocol = {
  headers: (key) => (key ? { 'x-goog-api-key': key } : {}),
  // Unasked, it lists only the first 50.
  modelList: 'models?pageSize=1000',
  leastOutputTokens: 1,
  hasToolStop: false,
  request({ messages, tools, model, maxOutputTokens }) {
    const text = systemText(messages);
    // Under `parameters`, Gemini refuses `additionalProperties` and lists of types.
    const functionDeclarations = tools.map(({ name, description, inputSchema }) => ({
      name,
      description,
      parametersJsonSchema: inputSchema,
    }));
    const body = {
      contents: toGeminiContents(messages),
      ...(text && { systemInstruction: { parts: [{ text }] } }),
      generationConfig: { maxOutputTokens, candidateCount: 1 },
      // Google keeps the requests of newer projects, unless each says this.
      store: false,
      ...(tools.length > 0 && { tools: [{ functionDeclarations }] }),
    };
    // The name is encoded because it is a segment of the path. `alt=sse` asks for server-sent
    // events instead of one JSON array.
    return { path: `models/${encodeURIComponent(model.model)}:streamGenerateContent?alt=sse`, body };
  },
  // Google's platform for companies may not know it.
  remedies: [[NAMES_STORE, ({ store: _, ...rest }) => rest]],
  accumulator: (invocationId) => new GeminiAccumulator(invocationId),
};

function toGeminiContents(messages: readonly ConversationMessage[]): object[] {
  /** How Gemini knows each call: by its name, and by an id only if the call was sent with one. */
  const known = new Map<string, { name: string; id?: unknown }>();
  // Must run in the order of the conversation: an assistant message enters its calls into `known`,
  // and the tool messages after it look them up there.
  const turnOf = (message: ConversationMessage): WireTurn => {
    const { role, content, calls = [], isError } = message;
    if (role === 'tool') {
      const call = known.get(answeredCallId(message));
      // A result without an earlier call has no name to go under, and Gemini needs one.
      if (!call) throw providerFailure('invalid');
      const parsed = parseJson(content);
      // Gemini takes only an object here, so the content is wrapped. `[1,2]` becomes `{ result:
      // [1, 2] }`, while text that isn't JSON, such as `done`, becomes `{ result: 'done' }`.
      const response = { [isError ? 'error' : 'result']: parsed === undefined ? content : parsed };
      return { role: 'user', blocks: [{ functionResponse: { ...call, response } }] };
    }
    const parts = savedReply(message, 'google-gemini') ?? [
      ...(content ? [{ text: content }] : []),
      ...calls.map((call) => ({ functionCall: { id: call.id, name: call.name, args: parsedArguments(call) } })),
    ];
    // Looks at what is really sent, which may be a saved reply. If Gemini gave a call no id, the
    // accumulator made one up, such as `abc-0`, for our side only. The saved part still has none,
    // so the result goes back with just the name.
    const sent = objectsOf(parts)
      .map((part) => part.functionCall)
      .filter(isRecord);
    for (const [position, { id, name }] of calls.entries()) {
      known.set(id, sent[position]?.id ? { name, id: sent[position].id } : { name });
    }
    const blocks = parts.filter((part) => !isEmptyText(part));
    return { role: role === 'assistant' ? 'model' : 'user', blocks };
  };
  const turns = messages.filter(({ role }) => role !== 'system').map(turnOf);
  return mergeByRole(turns).map(({ role, blocks }) => ({ role, parts: blocks }));
}

/** A reply's last part is often one. It counts only for a signature on it. */
function isEmptyText(part: unknown): boolean {
  const { text, thoughtSignature } = fieldsOf(part);
  return text === '' && !thoughtSignature;
}

class GeminiAccumulator extends StreamAccumulator {
  readonly #invocationId: string;
  readonly #parts: WireObject[] = [];

  constructor(invocationId: string) {
    super();
    this.#invocationId = invocationId;
  }

  /** Its stream has no end of its own. */
  override complete(): boolean {
    return this.reason !== undefined;
  }

  saved(): unknown {
    return this.#parts;
  }

  protected read({ usageMetadata, promptFeedback, candidates }: WireObject): void {
    // Each report replaces the one before it; nothing is added up.
    if (isRecord(usageMetadata)) this.usage = usageOf(usageMetadata);
    // A blocked prompt may bring no candidate, and so no finish reason. This is then what ends the
    // reply.
    if (fieldsOf(promptFeedback).blockReason) this.reason = 'refused';
    for (const candidate of objectsOf(candidates)) {
      requireFirstCandidate(candidate);
      for (const part of objectsOf(fieldsOf(candidate.content).parts)) this.#readPart(part);
      if (!candidate.finishReason) continue;
      // The parts of the same chunk are read first, so its last text and calls aren't lost. A
      // reason outside the table fails the call instead of passing for a normal end.
      this.reason = STOP_REASONS.get(candidate.finishReason);
      if (!this.reason) throw new Error('The reply ended for an unknown reason.');
    }
  }

  #readPart(part: WireObject): void {
    // Saved before anything is sorted out: thoughts and signatures must go back too, though a
    // thought is never passed on as text.
    this.#parts.push(part);
    if (!part.thought && textOf(part.text)) this.say(textOf(part.text));
    if (!isRecord(part.functionCall)) return;
    const { id, name, args, partialArgs, willContinue } = part.functionCall;
    // Only whole calls are understood. Taking the first piece for the whole would run a tool with
    // missing arguments.
    if (partialArgs || willContinue) throw new Error('A call comes in pieces.');
    const position = this.calls.size;
    this.calls.set(position, {
      id: textOf(id) || `${this.#invocationId}-${position}`,
      name: textOf(name),
      arguments: JSON.stringify(args ?? {}),
    });
  }
}

function usageOf(counts: WireObject): TokenUsage {
  const inputTokens = countOrNull(counts.promptTokenCount);
  const thoughts = counts.thoughtsTokenCount === undefined ? 0 : countOrNull(counts.thoughtsTokenCount);
  // A count of zero is left out, as when all was thinking or blocked. The total tells that from a missing one.
  const total = countOrNull(counts.totalTokenCount);
  // With 100 for the prompt, 40 for thoughts and a total of 140, nothing is left for the answer,
  // so its missing count is zero and the output is 40. With a total of 150, ten tokens are
  // unexplained, and the count is not taken for zero.
  const isNone = counts.candidatesTokenCount === undefined && total !== null && sumOf(inputTokens, thoughts) === total;
  return {
    inputTokens,
    outputTokens: sumOf(isNone ? 0 : countOrNull(counts.candidatesTokenCount), thoughts),
    cachedInputTokens: countOrNull(counts.cachedContentTokenCount),
    reasoningTokens: countOrNull(counts.thoughtsTokenCount),
  };
}
