/** What goes into one model call and what comes out of it, in the same words for every wire protocol. */

import type { ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import type { ServiceRequest, ServiceResponse } from '@tarrowind/shared/network/service-fetch.ts';
import type { TokenUsage, ToolCall } from '../records/model-run.ts';

/** No call may ask for more, whatever its model allows. */
export const MAX_OUTPUT_TOKENS = 65_536;

/** One reply in the provider's own form, with its reasoning and signatures, which the next request must repeat. */
export interface ProviderContinuation {
  protocol: WireProtocol;
  /** JSON. Null when there is nothing to repeat, never absent. */
  value: unknown;
}

export interface ConversationMessage {
  role: 'system' | 'user' | 'assistant' | 'tool';
  content: string;
  /** Of an assistant message. */
  calls?: readonly ToolCall[] | undefined;
  continuation?: ProviderContinuation | undefined;
  /** Of a tool message: the call that it answers, and whether it reports a failure. */
  callId?: string | undefined;
  isError?: boolean | undefined;
}

export interface ToolDefinition {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export interface StreamOptions {
  model: ModelSpec;
  signal: AbortSignal;
  maxOutputTokens: number;
  invocationId: string;
}

export type StopReason = 'complete' | 'tool_calls' | 'length' | 'refused';

export type ProviderEvent =
  | { type: 'text'; text: string }
  | { type: 'usage'; usage: TokenUsage }
  | { type: 'continuation'; value: ProviderContinuation }
  | { type: 'tool_call'; call: ToolCall }
  | { type: 'stop'; reason: StopReason };

export interface ProviderAdapter {
  /**
   * Text and usage as they come; then the final usage, the continuation, the calls (when it stopped for them) and
   * "stop". Every failure is an `AgentProviderError`.
   */
  stream(
    messages: readonly ConversationMessage[],
    tools: readonly ToolDefinition[],
    options: StreamOptions,
  ): AsyncIterable<ProviderEvent>;
}

export type ModelResponse = Pick<ServiceResponse, 'ok' | 'status' | 'body'>;

/** `serviceFetch`, or a transport that takes its place. */
export type ModelFetch = (url: string, request: ServiceRequest) => Promise<ModelResponse>;

export interface ProviderAdapterOptions {
  protocol: WireProtocol;
  /** The base address; the provider's public one when absent. */
  endpoint?: string | undefined;
  /** Empty for an endpoint without authentication. A function is asked before each call. */
  apiKey: string | (() => string | Promise<string>);
  fetch?: ModelFetch | undefined;
  /** For the whole call; none when absent. */
  timeoutMs?: number | undefined;
  /** The longest silence; ten minutes when absent. */
  idleTimeoutMs?: number | undefined;
  maxEventBytes?: number | undefined;
  maxResponseBytes?: number | undefined;
}

export type ProviderFactory = (options: ProviderAdapterOptions) => ProviderAdapter;
