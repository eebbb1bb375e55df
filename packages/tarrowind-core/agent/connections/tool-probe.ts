/** One tiny call that shows whether a model really forms structured tool calls. */
import { randomUUID } from 'node:crypto';
import type { ModelSpec, ToolSupport } from '@tarrowind/shared/agent/views/models.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import type { ProviderAdapter, ProviderEvent, ToolDefinition } from '../providers/contract.ts';
import { AgentProviderError } from '../providers/provider-error.ts';

/**
 * An allowance for the prompt and the tool's description, not a measured count. With the 64 for
 * the answer, a reservation must hold 2112 tokens.
 */
const INPUT_TOKENS = 2048;
export const PROBE_OUTPUT_TOKENS = 64;
export const PROBE_TOKENS = INPUT_TOKENS + PROBE_OUTPUT_TOKENS;

const TASK = 'Call vextal_probe once with value "ok". This is a capability probe with no external effects.';
const PLAIN_TASK = 'Reply with the single word ok.';

/**
 * isCorrectCall checks the same shape by hand, so the name, the single property and its value must
 * change in both places.
 */
const PROBE_TOOL: ToolDefinition = {
  name: 'vextal_probe',
  description: 'Confirm structured tool-call support.',
  inputSchema: {
    type: 'object',
    properties: { value: { type: 'string', enum: ['ok'] } },
    required: ['value'],
    additionalProperties: false,
  },
};

/** "unsupported" only when the server refuses a request with tools and answers the one without. */
export async function probeToolCalls(
  adapter: ProviderAdapter,
  model: ModelSpec,
  { maxTokens, maxCostUsd }: { maxTokens: number; maxCostUsd: number },
  signal: AbortSignal,
): Promise<ToolSupport> {
  // At 3 and 15 dollars per million this is (2048 × 3 + 64 × 15) / 1,000,000, or 0.007104 dollars.
  const cost = (INPUT_TOKENS * model.inputUsdPerMillion + PROBE_OUTPUT_TOKENS * model.outputUsdPerMillion) / 1_000_000;
  // Written as a negated "and" so that a NaN among the limits or prices fails as well, and nothing
  // is sent.
  if (!(Number.isFinite(maxTokens) && maxTokens >= PROBE_TOKENS && Number.isFinite(maxCostUsd) && maxCostUsd >= cost)) {
    throw new Error('Tool probe requires a finite capacity reservation');
  }
  const ask = (content: string, tools: ToolDefinition[]) => {
    const options = { model, signal, maxOutputTokens: PROBE_OUTPUT_TOKENS, invocationId: randomUUID() };
    // Reads the stream to its end, so an error partway rejects and no half answer is judged.
    return Array.fromAsync(adapter.stream([{ role: 'user', content }], tools, options));
  };

  try {
    const events = await ask(TASK, [PROBE_TOOL]);
    const stoppedForTools = events.some((event) => event.type === 'stop' && event.reason === 'tool_calls');
    // Both are needed: the right call without the matching stop reason stays "unknown".
    return stoppedForTools && events.some(isCorrectCall) ? 'supported' : 'unknown';
  } catch (error) {
    // Only these two statuses count as a refusal of the request; other errors go to the caller.
    const refusedTools = error instanceof AgentProviderError && (error.status === 400 || error.status === 422);
    // The reservation covers one call: a second is made only where it is free.
    if (!refusedTools || maxCostUsd > 0) throw error;
    // If the plain request fails too, the refusal was not about tools, and the empty list leads to
    // "unknown".
    const events = await ask(PLAIN_TASK, []).catch(() => []);
    return events.some(({ type }) => type === 'stop') ? 'unsupported' : 'unknown';
  }
}

function isCorrectCall(event: ProviderEvent): boolean {
  if (event.type !== 'tool_call' || event.call.name !== PROBE_TOOL.name) return false;
  // The arguments arrive as text from the model, so they may be no JSON at all, or hold extra
  // members.
  const input = parseJson(event.call.arguments);
  return isRecord(input) && Object.keys(input).length === 1 && input.value === 'ok';
}
