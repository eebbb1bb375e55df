/*
 * Builds what provider tests need around an adapter: stream options, a response cut into chosen
 * chunks, and a fetch that answers from memory. cannedAdapter turns events into frames and hands
 * them to responseOf as one body, and replyOf gathers what a stream yields into a single object to
 * compare.
 */
import { ReadableStream } from 'node:stream/web';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { ServiceRequest } from '@tarrowind/shared/network/service-fetch.ts';
import { createProviderAdapter } from '../adapter.ts';
import type {
  ConversationMessage,
  ModelResponse,
  ProviderAdapterOptions,
  ProviderEvent,
  StreamOptions,
  ToolDefinition,
} from '../contract.ts';

export const LOOK: ToolDefinition = {
  name: 'look',
  description: 'Looks.',
  inputSchema: { type: 'object', properties: { at: { type: ['string', 'null'] } }, additionalProperties: false },
};

export const TASK: ConversationMessage[] = [
  { role: 'system', content: 'Be brief.' },
  { role: 'user', content: 'Look around.' },
];

/**
 * The changes are spread last and only one level deep, so a changed model replaces the whole model
 * object.
 */
export function callOptions(protocol: WireProtocol, model = 'm', changes: Partial<StreamOptions> = {}): StreamOptions {
  return {
    model: {
      provider: 'endpoint',
      protocol,
      model,
      maxOutputTokens: 65_536,
      inputUsdPerMillion: 0,
      outputUsdPerMillion: 0,
    },
    signal: new AbortController().signal,
    maxOutputTokens: 1000,
    invocationId: 'R',
    ...changes,
  };
}

/** A whole reply, as the run loop puts it together. */
export async function replyOf(stream: AsyncIterable<ProviderEvent>) {
  // The stream is read to its end first, so an error in it rejects here. A reply without a usage,
  // continuation or stop event then fails with a TypeError below.
  const events = await Array.fromAsync(stream);
  return {
    events,
    text: events.map((event) => (event.type === 'text' ? event.text : '')).join(''),
    calls: events.flatMap((event) => (event.type === 'tool_call' ? event.call : [])),
    usage: events.findLast((event) => event.type === 'usage')!.usage,
    continuation: events.find((event) => event.type === 'continuation')!.value,
    stop: events.find((event) => event.type === 'stop')!.reason,
  };
}

export function responseOf(chunks: (string | Uint8Array)[], status = 200): ModelResponse {
  // Each entry stays a chunk of its own, which lets a test choose where the bytes are cut.
  return { ok: status < 300, status, body: ReadableStream.from(chunks.map((chunk) => Buffer.from(chunk))) };
}

/** An adapter whose every request is answered with these events, each an object or its bare data. */
export function cannedAdapter(
  protocol: WireProtocol,
  events: unknown[],
  changes: Partial<ProviderAdapterOptions> = {},
) {
  const sent: (ServiceRequest & { url: string })[] = [];
  // A string goes out without quotes, so data that is not JSON can be sent too.
  const frames = events.map((event) => `data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
  // Each request gets a new body, since a stream can be read only once. The request is noted in
  // the array that the caller already holds.
  const fetch = async (url: string, request: ServiceRequest) => {
    sent.push({ url, ...request });
    return responseOf([frames.join('')]);
  };
  const adapter = createProviderAdapter({
    protocol,
    endpoint: 'https://models.example/v1/',
    apiKey: 'k',
    fetch,
    ...changes,
  });
  return { adapter, sent };
}
