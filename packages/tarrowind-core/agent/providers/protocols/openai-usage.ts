import { countOrNull, fieldsOf } from '@tarrowind/shared/json.ts';
import type { TokenUsage } from '../../records/model-run.ts';
import type { WireObject } from '../stream-accumulator.ts';
import { sumOf } from './reading.ts';

/** Both of OpenAI's protocols report the same counts, under the names of their own input and output. */
export function openaiUsage(usage: WireObject, input: string, output: string): TokenUsage {
  const inputTokens = countOrNull(usage[input]);
  const reported = countOrNull(usage[output]);
  const reasoningTokens = countOrNull(fieldsOf(usage[`${output}_details`]).reasoning_tokens);
  // xAI counts reasoning beside the output, not in it, and bills it all the same. Only the total tells.
  const isApart =
    typeof usage.total_tokens === 'number' && sumOf(inputTokens, reported, reasoningTokens) === usage.total_tokens;
  return {
    inputTokens,
    outputTokens: isApart ? sumOf(reported, reasoningTokens) : reported,
    cachedInputTokens: countOrNull(fieldsOf(usage[`${input}_details`]).cached_tokens),
    reasoningTokens,
  };
}
