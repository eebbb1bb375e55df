/** What is kept of one streamed reply, in every protocol. Each protocol adds the reading of its own events. */
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { type TokenUsage, ToolCall } from '../records/model-run.ts';
import type { ProviderEvent, StopReason } from './contract.ts';
import { providerFailure } from './provider-error.ts';

/** A JSON object to or from a provider, whose members are not checked yet. */
export type WireObject = Record<string, unknown>;

/** It is strict: an event against its protocol's order or shape throws, so that no half-understood reply is acted on. */
export abstract class StreamAccumulator {
  /** Replaced, never changed in place. */
  usage: TokenUsage = { inputTokens: null, outputTokens: null };
  reason: StopReason | undefined;
  /** The reply's own end was seen. */
  ended = false;
  protected readonly calls = new Map<number, ToolCall>();
  #events: ProviderEvent[] = [];

  /** The text that this event brings, and the usage when it has changed. */
  accept(event: WireObject, eventName: string): ProviderEvent[] {
    const before = this.usage;
    this.#events = [];
    this.read(event, eventName);
    if (!isSameUsage(before, this.usage)) this.#events.push({ type: 'usage', usage: { ...this.usage } });
    return this.#events;
  }

  complete(): boolean {
    return this.reason !== undefined && this.ended;
  }

  /** In the provider's order; none for a reply that was cut off or refused. Fails as a malformed reply. */
  finalCalls(): ToolCall[] {
    if (this.reason !== 'complete' && this.reason !== 'tool_calls') return [];
    const calls = inIndexOrder(this.calls).map((call) =>
      // For a tool without arguments many servers send none, and Groq "null". Whether it needs some, the tool says.
      /^\s*(null\s*)?$/.test(call.arguments) ? { ...call, arguments: '{}' } : call,
    );
    const isSound = (call: ToolCall) => ToolCall.safeParse(call).success && isRecord(parseJson(call.arguments));
    if (!calls.every(isSound) || new Set(calls.map(({ id }) => id)).size < calls.length) {
      throw providerFailure('malformed');
    }
    return calls;
  }

  /** The reply in the provider's own form, for the next request. */
  abstract saved(): unknown;

  protected abstract read(event: WireObject, eventName: string): void;

  protected say(text: string): void {
    this.#events.push({ type: 'text', text });
  }
}

function isSameUsage(a: TokenUsage, b: TokenUsage): boolean {
  return (
    a.inputTokens === b.inputTokens &&
    a.outputTokens === b.outputTokens &&
    a.cachedInputTokens === b.cachedInputTokens &&
    a.reasoningTokens === b.reasoningTokens
  );
}

export function inIndexOrder<Value>(values: ReadonlyMap<number, Value>): Value[] {
  return [...values].sort(([a], [b]) => a - b).map(([, value]) => value);
}
