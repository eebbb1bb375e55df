/** Turns one model call into one streamed request, and its reply into provider events. It knows no approvals or vault. */

import { effortAllowedForProtocol } from '@tarrowind/shared/agent/views/models.ts';
import { LONGEST_TIMER_MS } from '@tarrowind/shared/async/longest-timer.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { providerBases } from '@tarrowind/shared/build-settings.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { fieldsOf, isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import { z } from 'zod';
import { baseAddress, isBareWebAddress } from './base-address.ts';
import { CallClock } from './call-clock.ts';
import {
  type ConversationMessage,
  MAX_OUTPUT_TOKENS,
  type ModelResponse,
  type ProviderAdapter,
  type ProviderAdapterOptions,
  type ProviderEvent,
  type StreamOptions,
  type ToolDefinition,
} from './contract.ts';
import { oneByOne } from './one-by-one.ts';
import { protocols } from './protocols/all-protocols.ts';
import type { ModelCall, Protocol } from './protocols/protocol.ts';
import { AgentProviderError, failedResponse, providerFailure } from './provider-error.ts';
import { isProviderKey } from './provider-key.ts';
import { postWithRemedies } from './remedies.ts';
import { discard, readServerSentEvents, type SseEvent } from './server-sent-events.ts';
import type { StreamAccumulator, WireObject } from './stream-accumulator.ts';

const MIB = 1024 * 1024;
const MAX_REQUEST_BYTES = 16 * MIB;
/** Hosted models may think for minutes before a word, and a model on somebody's own machine reads a long prompt so. */
const LONGEST_SILENCE_MS = 600_000;

const upTo = (most: number) => z.int().min(1).max(most);

const Settings = z
  .object({
    protocol: WireProtocol,
    endpoint: z
      .string()
      .transform((text) => URL.parse(text))
      .refine((url) => url && isBareWebAddress(url))
      .optional(),
    timeoutMs: upTo(LONGEST_TIMER_MS).optional(),
    idleTimeoutMs: upTo(LONGEST_SILENCE_MS).default(LONGEST_SILENCE_MS),
    maxEventBytes: upTo(16 * MIB).default(MIB),
    maxResponseBytes: upTo(64 * MIB).default(16 * MIB),
  })
  .refine(({ maxEventBytes, maxResponseBytes }) => maxEventBytes <= maxResponseBytes);

/** The adapter serves any number of calls, also at once. Invalid options fail here. */
export function createProviderAdapter(options: ProviderAdapterOptions): ProviderAdapter {
  const settings = Settings.safeParse(options);
  if (!settings.success) throw providerFailure('invalid');
  return new Adapter({ ...settings.data, apiKey: options.apiKey, fetch: options.fetch ?? serviceFetch });
}

type AdapterSettings = z.output<typeof Settings> & {
  apiKey: ProviderAdapterOptions['apiKey'];
  fetch: NonNullable<ProviderAdapterOptions['fetch']>;
};

/**
 * llama.cpp makes a grammar of the schema, and refuses one with a long text. So each text's limit is told in words: the
 * tool checks it anyway. The tool itself stays as it is, for a run's digests cover it.
 */
function withLimitsInWords(tool: ToolDefinition): ToolDefinition {
  const inputSchema = JSON.parse(JSON.stringify(tool.inputSchema), (_, schema) => {
    const { maxLength, description, ...rest } = fieldsOf(schema);
    if (typeof maxLength !== 'number') return schema;
    return { ...rest, description: `${description ? `${description} ` : ''}At most ${maxLength} characters.` };
  });
  return { ...tool, inputSchema };
}

class Adapter implements ProviderAdapter {
  readonly #settings: AdapterSettings;
  readonly #protocol: Protocol;

  constructor(settings: AdapterSettings) {
    this.#settings = settings;
    this.#protocol = protocols[settings.protocol];
  }

  stream(
    messages: readonly ConversationMessage[],
    tools: readonly ToolDefinition[],
    options: StreamOptions,
  ): AsyncIterable<ProviderEvent> {
    return oneByOne(this.#batches(messages, tools, options));
  }

  async *#batches(
    messages: readonly ConversationMessage[],
    tools: readonly ToolDefinition[],
    options: StreamOptions,
  ): AsyncGenerator<ProviderEvent[]> {
    if (!this.#allows(options)) throw providerFailure('invalid');
    const { model, maxOutputTokens, invocationId } = options;
    const clock = new CallClock(options.signal, this.#settings);
    try {
      const body = await this.#open({ messages, tools, model, maxOutputTokens }, clock);
      const reply = this.#protocol.accumulator(invocationId);
      const chunks = readServerSentEvents(body, clock.signal, this.#settings, clock.heard, () => reply.ended);
      for await (const events of chunks) {
        const told: ProviderEvent[] = [];
        try {
          for (const event of events) {
            told.push(...this.#feed(reply, event));
            if (reply.ended) break;
          }
        } finally {
          // What came before a failure is still told.
          yield told;
        }
        clock.signal.throwIfAborted();
        if (reply.ended) break;
        await restWhenDue();
      }
      if (!reply.complete()) throw providerFailure('incomplete');
      yield [{ type: 'usage', usage: { ...reply.usage } }];
      yield this.#closingEvents(reply);
    } catch (error) {
      throw clock.failure() ?? (error instanceof AgentProviderError ? error : providerFailure('broken'));
    } finally {
      clock.stop();
    }
  }

  #allows({ model, maxOutputTokens, invocationId }: StreamOptions): boolean {
    const { protocol, endpoint } = this.#settings;
    return (
      model.protocol === protocol &&
      (model.provider === 'endpoint' ? Boolean(endpoint) : modelProtocols[protocol].provider === model.provider) &&
      effortAllowedForProtocol(model) &&
      isFilled(model.model) &&
      Number.isSafeInteger(maxOutputTokens) &&
      maxOutputTokens >= 1 &&
      maxOutputTokens <= Math.min(MAX_OUTPUT_TOKENS, model.maxOutputTokens) &&
      Boolean(invocationId)
    );
  }

  /** The body of a successful response. Only a refused request is ever sent again. */
  async #open(call: ModelCall, clock: CallClock): Promise<NonNullable<ModelResponse['body']>> {
    const { apiKey } = this.#settings;
    clock.signal.throwIfAborted();
    const key = typeof apiKey === 'string' ? apiKey : await unlessAborted(Promise.resolve(apiKey()), clock.signal);
    if (call.model.provider !== 'endpoint' && !isFilled(key)) throw providerFailure('invalid');
    // No provider could accept what no header can hold.
    if (key && !isProviderKey(key)) throw failedResponse(401);
    const { url, body } = this.#buildProviderRequest(call);
    const post = (request: WireObject) => this.#post(url, key, request, clock);
    const response = await postWithRemedies(body, this.#protocol.remedies, clock.signal, post);
    if (response.ok && response.body) return response.body;
    discard(response.body);
    throw failedResponse(response.status);
  }

  #buildProviderRequest(call: ModelCall): { url: string; body: WireObject } {
    const { protocol, endpoint } = this.#settings;
    const { path, body } = this.#protocol.request({ ...call, tools: call.tools.map(withLimitsInWords) });
    return { url: `${endpoint ? baseAddress(endpoint) : providerBases[protocol]}/${path}`, body };
  }

  async #post(url: string, key: string, request: WireObject, { signal, heard }: CallClock): Promise<ModelResponse> {
    const { fetch } = this.#settings;
    const body = JSON.stringify(request);
    if (Buffer.byteLength(body) > MAX_REQUEST_BYTES) throw providerFailure('invalid');
    const headers = { 'content-type': 'application/json', accept: 'text/event-stream', ...this.#protocol.headers(key) };
    signal.throwIfAborted();
    const sending = fetch(url, { method: 'POST', headers, body, redirect: 'error', signal }).then((response) => {
      if (signal.aborted) discard(response.body);
      return response;
    });
    const response = await unlessAborted(sending, signal);
    heard();
    return response;
  }

  #feed(reply: StreamAccumulator, { event, data }: SseEvent): ProviderEvent[] {
    if (data === this.#protocol.endMark) {
      reply.ended = true;
      return [];
    }
    const value: unknown = JSON.parse(data);
    if (!isRecord(value)) throw providerFailure('invalid');
    if (value.error || value.type === 'error') throw providerFailure('broken');
    return reply.accept(value, event);
  }

  #closingEvents(reply: StreamAccumulator): ProviderEvent[] {
    const calls = reply.finalCalls();
    const hasCalls = calls.length > 0;
    const reason = hasCalls && !this.#protocol.hasToolStop ? 'tool_calls' : reply.reason;
    if (!reason || (reason === 'tool_calls') !== hasCalls) throw providerFailure('malformed');
    return [
      { type: 'continuation', value: { protocol: this.#settings.protocol, value: reply.saved() } },
      ...calls.map((call) => ({ type: 'tool_call' as const, call })),
      { type: 'stop', reason },
    ];
  }
}
