/** How a wire protocol is spoken, and what their requests have in common. */

import type { ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { ToolCall } from '../../records/model-run.ts';
import type { ConversationMessage, ToolDefinition } from '../contract.ts';
import { providerFailure } from '../provider-error.ts';
import type { Remedy } from '../remedies.ts';
import type { StreamAccumulator, WireObject } from '../stream-accumulator.ts';

export interface ModelCall {
  messages: readonly ConversationMessage[];
  tools: readonly ToolDefinition[];
  model: ModelSpec;
  maxOutputTokens: number;
}

export interface Protocol {
  /** Of every request. An empty key is not sent. */
  headers(key: string): Record<string, string>;
  /** The path of the whole list of models. */
  modelList: string;
  /** The smallest output limit that its providers accept. */
  leastOutputTokens: number;
  /** Calls always end with a stop reason of their own. Elsewhere a reply with calls may simply complete. */
  hasToolStop: boolean;
  /** The data of the event that ends a reply, where that is no JSON. */
  endMark?: string;
  request(call: ModelCall): { path: string; body: WireObject };
  /** For what only some of its servers refuse. */
  remedies: readonly Remedy[];
  accumulator(invocationId: string): StreamAccumulator;
}

export function bearerToken(key: string): Record<string, string> {
  return key ? { authorization: `Bearer ${key}` } : {};
}

export function systemText(messages: readonly ConversationMessage[]): string {
  return messages
    .filter(({ role }) => role === 'system')
    .map(({ content }) => content)
    .join('\n\n');
}

/** The reply as its provider sent it, when this message is one and was saved in this protocol. */
export function savedReply({ role, continuation }: ConversationMessage, protocol: WireProtocol): unknown[] | undefined {
  const isOwn = role === 'assistant' && continuation?.protocol === protocol;
  return isOwn && Array.isArray(continuation.value) ? continuation.value : undefined;
}

export function answeredCallId({ callId }: ConversationMessage): string {
  if (!callId) throw providerFailure('invalid');
  return callId;
}

export function parsedArguments(call: ToolCall): WireObject {
  const input = parseJson(call.arguments);
  if (!isRecord(input)) throw providerFailure('invalid');
  return input;
}

export function checkedArguments(call: ToolCall): string {
  parsedArguments(call);
  return call.arguments;
}

export interface WireTurn {
  role: string;
  blocks: unknown[];
}

/** For protocols whose roles must alternate. A turn without blocks, which they refuse, is left out. */
export function mergeByRole(turns: readonly WireTurn[]): WireTurn[] {
  const merged: WireTurn[] = [];
  for (const { role, blocks } of turns) {
    const last = merged.at(-1);
    if (last?.role === role) last.blocks = last.blocks.concat(blocks);
    else if (blocks.length > 0) merged.push({ role, blocks });
  }
  return merged;
}
