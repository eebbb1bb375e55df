/*
 * Plays the server side of Google's streaming `generateContent`. `read` checks a request against
 * zod schemas and turns it into the form shared by the protocols; whatever does not fit makes it
 * throw. `frames` goes the other way and turns a planned reply into server-sent events, one for
 * each part. The two are tied by a signature: `frames` puts it on the first call of a reply, and
 * `messageOf` demands it when the call comes back. It is computed anew from the call, so nothing
 * has to be remembered between requests.
 */
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import { emptyMessage, type Message } from '../conversation.ts';
import { seal } from '../plan.ts';
import type { Usage } from '../reply.ts';
import { dataFrame, type Protocol } from './protocol.ts';

const JsonObject = z.record(z.string(), z.unknown());
const Named = z.object({ id: z.string().optional(), name: z.string() });

/**
 * Parts are strict, so an unknown member is refused rather than dropped. `text` defaults to the
 * empty string, which lets `messageOf` append it without a check.
 */
const Content = z.object({
  role: z.enum(['user', 'model']),
  parts: z
    .array(
      z.strictObject({
        text: z.string().default(''),
        functionCall: Named.extend({ args: JsonObject }).optional(),
        thoughtSignature: z.string().optional(),
        functionResponse: Named.extend({ response: JsonObject }).optional(),
      }),
    )
    .min(1),
});

/**
 * Not strict: a schema sent under another member's name is dropped here and never reaches
 * `checkParameters`.
 */
const Declaration = z.object({ name: z.string(), parameters: z.unknown().optional() });

const Request = z.strictObject({
  contents: z.array(Content).min(1),
  systemInstruction: z.object({ parts: z.array(z.object({ text: z.string() })) }).optional(),
  generationConfig: z.object({ maxOutputTokens: z.int().positive() }),
  tools: z.array(z.object({ functionDeclarations: z.array(Declaration) })).default([]),
  // Google itself would answer, and keep the request.
  store: z.literal(false),
});

const PATH = /\/models\/([^/]+):streamGenerateContent$/;
/**
 * A reply with calls ends in `STOP` like a plain one, so a client has to tell it by its
 * `functionCall` parts.
 */
const FINISH_REASONS = { complete: 'STOP', tool_calls: 'STOP', length: 'MAX_TOKENS', refused: 'SAFETY' };
const STATUS_NAMES: Record<number, string> = { 400: 'INVALID_ARGUMENT', 404: 'NOT_FOUND', 429: 'RESOURCE_EXHAUSTED' };

export const googleGemini: Protocol = {
  path: PATH,
  lineEnd: '\r\n',

  read({ path, query, body }) {
    if (query.alt !== 'sse') throw new Error('alt=sse is expected');
    const { contents, systemInstruction, generationConfig, tools } = Request.parse(body);
    const declarations = tools.flatMap((tool) => tool.functionDeclarations);
    for (const { parameters } of declarations) checkParameters(parameters);
    // The name is decoded after the match, so an escaped slash stays inside the one path segment:
    // `/models/a%2Fb:streamGenerateContent` gives `a/b`.
    return {
      model: decodeURIComponent(PATH.exec(path)?.[1] ?? ''),
      system: systemInstruction?.parts.map(({ text }) => text).join('') ?? '',
      messages: contents.map(messageOf),
      tools: declarations.map(({ name }) => name),
      maxOutputTokens: generationConfig.maxOutputTokens,
    };
  },

  frames({ id, model, pieces, calls, stop, usage, habits }) {
    // Calls come whole or not at all.
    const whole = calls.every(({ json }) => isRecord(parseJson(json))) ? calls : [];
    // One call whose JSON is cut off, such as `{"a":`, empties `whole`. With the stop `length` the
    // reason remains `MAX_TOKENS`.
    const isMalformed = stop === 'tool_calls' && whole.length === 0;
    const parts: object[] = pieces.map((text) => ({ text }));
    for (const call of whole) {
      const functionCall = {
        ...(habits.includes('call-ids') && { id: call.id }),
        name: call.name,
        args: JSON.parse(call.json),
      };
      // The signature stands beside the call, not in it, and parallel calls after the first go
      // without, just as `messageOf` expects.
      parts.push({ functionCall, ...(call === whole[0] && { thoughtSignature: signatureOf(functionCall) }) });
    }
    // The finish reason travels on the last part, so a reply without parts would send no frame at
    // all.
    if (parts.length === 0 || habits.includes('empty-last-part')) parts.push({ text: '' });

    const finishReason = isMalformed ? 'MALFORMED_FUNCTION_CALL' : FINISH_REASONS[stop];
    const rest = { usageMetadata: usage && usageOf(usage), modelVersion: model, responseId: id };
    return parts.map((part, index) => {
      const end = index === parts.length - 1 && { finishReason };
      const candidate = { content: { role: 'model', parts: [part] }, ...end, index: 0 };
      // Texts were put in before the calls, so an index below `pieces.length` marks just them as
      // pieces of the answer.
      return dataFrame({ candidates: [candidate], ...rest }, index < pieces.length);
    });
  },

  errorBody: (code, message) => ({ error: { code, message, status: STATUS_NAMES[code] ?? 'UNAVAILABLE' } }),
  errorFrame: (message) => dataFrame({ error: { code: 503, message, status: 'UNAVAILABLE' } }),
};

/** `parameters` takes Google's own kind of schema, not JSON Schema. */
function checkParameters(schema: unknown): void {
  // Ends the recursion too, where a schema has no `items`.
  if (!isRecord(schema)) return;
  if ('additionalProperties' in schema) throw new Error('Unknown name "additionalProperties": Cannot find field.');
  if (Array.isArray(schema.type)) throw new Error('Unknown name "type": Proto field is not repeating.');
  for (const inner of [schema.items, ...Object.values(schema.properties ?? {})]) checkParameters(inner);
}

function messageOf({ role, parts }: z.output<typeof Content>): Message {
  const message = emptyMessage(role === 'model' ? 'assistant' : 'user');
  for (const { text, functionCall: call, thoughtSignature, functionResponse: answer } of parts) {
    message.text += text;
    // No call has been stored yet, so this one is the first of its turn and must carry the
    // signature.
    if (call && message.calls.length === 0 && thoughtSignature !== signatureOf(call)) {
      throw new Error('Function call is missing a valid thought_signature.');
    }
    // Without ids, a call and its answer are paired by name; the answer below falls back in the
    // same way.
    if (call) message.calls.push({ id: call.id ?? call.name, name: call.name, input: call.args });
    if (!answer) continue;
    // An answer holds `result` or `error`: `{ error: "x" }` becomes the text `"x"`, and with
    // neither the text is `null`.
    const { result = answer.response.error } = answer.response;
    message.results.push({ callId: answer.id ?? answer.name, text: JSON.stringify(result ?? null) });
  }
  return message;
}

/** Of the name and the members' names only: a client may store the arguments in another order. */
function signatureOf({ name, args }: { name: string; args: object }): string {
  // Sorted, so `{ b, a }` and `{ a, b }` give the same signature.
  return seal([name, Object.keys(args).sort()]);
}

/** Counts of zero are left out. */
function usageOf({ input, output, reasoning }: Usage): object {
  // `JSON.stringify` drops undefined members. Input 10, output 5 and reasoning 5 give no
  // `candidatesTokenCount`, 5 thoughts and a total of 15.
  return {
    promptTokenCount: input,
    candidatesTokenCount: output - reasoning || undefined,
    thoughtsTokenCount: reasoning || undefined,
    totalTokenCount: input + output,
  };
}
