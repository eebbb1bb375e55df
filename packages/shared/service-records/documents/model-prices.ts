/** What the models that the service meters cost, in US dollars per million tokens. */

export interface ModelPrice {
  inputUsdPerMTok: number;
  outputUsdPerMTok: number;
  /**
   * Optional, and not read by the estimate below.
   */
  cacheReadMultiplier?: number;
}

/**
 * satisfies checks each entry against ModelPrice, while as const keeps the exact model names as
 * keys, so that a lookup by a misspelt name fails to compile.
 */
export const MODEL_PRICES = {
  'claude-haiku-4-5': { inputUsdPerMTok: 1, outputUsdPerMTok: 5 },
  'claude-sonnet-4-6': { inputUsdPerMTok: 3, outputUsdPerMTok: 15 },
  'claude-sonnet-4-5': { inputUsdPerMTok: 3, outputUsdPerMTok: 15 },
  'claude-sonnet-5': { inputUsdPerMTok: 2, outputUsdPerMTok: 10 },
  'claude-opus-5-5': { inputUsdPerMTok: 4, outputUsdPerMTok: 20, cacheReadMultiplier: 0.05 },
  'claude-opus-5': { inputUsdPerMTok: 5, outputUsdPerMTok: 25 },
  'claude-opus-4-5': { inputUsdPerMTok: 5, outputUsdPerMTok: 25 },
  'claude-opus-4-6': { inputUsdPerMTok: 5, outputUsdPerMTok: 25 },
  'claude-opus-4-7': { inputUsdPerMTok: 5, outputUsdPerMTok: 25 },
  'claude-opus-4-8': { inputUsdPerMTok: 5, outputUsdPerMTok: 25 },
  'claude-opus-4-1': { inputUsdPerMTok: 15, outputUsdPerMTok: 75 },
  'claude-fable-5-1': { inputUsdPerMTok: 10, outputUsdPerMTok: 50, cacheReadMultiplier: 0.025 },
  'claude-mythos-5-1': { inputUsdPerMTok: 10, outputUsdPerMTok: 50, cacheReadMultiplier: 0.025 },
  'claude-fable-5': { inputUsdPerMTok: 10, outputUsdPerMTok: 50 },
  'claude-mythos-5': { inputUsdPerMTok: 10, outputUsdPerMTok: 50 },
  'text-embedding-3-small': { inputUsdPerMTok: 0.02, outputUsdPerMTok: 0 },
  'gpt-4.1-mini': { inputUsdPerMTok: 0.4, outputUsdPerMTok: 1.6 },
} as const satisfies Record<string, ModelPrice>;

/**
 * Must be a key of the table above. Changing it changes the estimate for all calls without a
 * usable price.
 */
export const DEFAULT_PRICED_MODEL = 'claude-sonnet-4-6';

const MILLION = 1_000_000;
/**
 * Three output tokens are assumed for ten input tokens, in the fallback only.
 */
const OUTPUT_TOKENS_PER_INPUT_TOKEN = 0.3;

/** The cost of tokens at a price. Without a usable price: of a typical call with that input to the default model. */
export function estimateCostUsd(tokens: number, usdPerMTok?: number): number {
  // NaN would otherwise spread into the result; it counts as no tokens and costs 0.
  const count = Number.isNaN(tokens) ? 0 : tokens;
  // The test against undefined, not for truth, lets a price of 0 through as free. NaN, infinite
  // and negative prices go on to the fallback. A given price applies to the tokens alone, with no
  // output added.
  if (usdPerMTok !== undefined && Number.isFinite(usdPerMTok) && usdPerMTok >= 0) return (count / MILLION) * usdPerMTok;
  const { inputUsdPerMTok, outputUsdPerMTok } = MODEL_PRICES[DEFAULT_PRICED_MODEL];
  const outputCount = count * OUTPUT_TOKENS_PER_INPUT_TOKEN;
  // For 1,000,000 tokens this is 1 × 3 for the input plus 0.3 × 15 for the output, 7.5 dollars in
  // all.
  return (count / MILLION) * inputUsdPerMTok + (outputCount / MILLION) * outputUsdPerMTok;
}
