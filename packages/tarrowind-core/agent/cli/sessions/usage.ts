/** The tokens and models of a turn, read from what the agents report. */

import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

const LARGEST_COUNT = 2_147_483_647;
const MOST_MODELS = 20;
const MODEL_NAME = /^[A-Za-z0-9][A-Za-z0-9._:/@+[\],=-]{0,199}$/;

type Counts = Pick<UsageReceipt, Extract<keyof UsageReceipt, `${string}Tokens`>>;

export function usageCount(value: unknown): number | null {
  return typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= LARGEST_COUNT ? value : null;
}

/** The name of a model or of an effort, when it is one that may be passed on. */
export function reportedModelName(value: unknown): string | null {
  return typeof value === 'string' && MODEL_NAME.test(value) ? value : null;
}

export function addReportedModel(models: Set<string>, value: unknown): void {
  const name = reportedModelName(value);
  if (name && models.size < MOST_MODELS) models.add(name);
}

export function emptyUsageReceipt(): UsageReceipt {
  return {
    scope: 'unknown',
    source: 'unavailable',
    reportedModels: [],
    reportedEffort: null,
    inputTokens: null,
    outputTokens: null,
    cachedInputTokens: null,
    cacheWriteInputTokens: null,
    reasoningTokens: null,
  };
}

/** Claude Code counts what it read from its cache, and wrote to it, apart from the other input. */
export function claudeTurnUsage(usage: unknown): UsageReceipt {
  if (!isRecord(usage)) return emptyUsageReceipt();
  const fresh = usageCount(usage.input_tokens);
  const read = usageCount(usage.cache_read_input_tokens);
  const written = usageCount(usage.cache_creation_input_tokens);
  return {
    ...emptyUsageReceipt(),
    scope: 'main-agent-turn',
    source: 'claude-turn-result',
    inputTokens: fresh === null || read === null || written === null ? null : usageCount(fresh + read + written),
    outputTokens: usageCount(usage.output_tokens),
    cachedInputTokens: read,
    cacheWriteInputTokens: written,
  };
}

/** Codex tells the whole thread's total and its last call's. The turn's share is what came since its first call began. */
export class CodexUsageTracker {
  #baseline: Counts | undefined;
  #receipt = emptyUsageReceipt();

  update(total: unknown, last: unknown): void {
    const [ofThread, ofCall] = [codexCounts(total), codexCounts(last)];
    if (!ofThread || !ofCall) {
      this.#receipt = emptyUsageReceipt();
      return;
    }
    this.#baseline ??= difference(ofThread, ofCall);
    this.#receipt = {
      ...emptyUsageReceipt(),
      scope: 'main-agent-turn',
      source: 'codex-thread-delta',
      ...difference(ofThread, this.#baseline),
    };
  }

  receipt(): UsageReceipt {
    return structuredClone(this.#receipt);
  }
}

function codexCounts(side: unknown): Counts | undefined {
  if (!isRecord(side)) return undefined;
  const counts = {
    inputTokens: usageCount(side.inputTokens),
    outputTokens: usageCount(side.outputTokens),
    cachedInputTokens: usageCount(side.cachedInputTokens),
    cacheWriteInputTokens: usageCount(side.cacheWriteInputTokens),
    reasoningTokens: usageCount(side.reasoningOutputTokens),
  };
  return counts.inputTokens === null || counts.outputTokens === null ? undefined : counts;
}

function difference(more: Counts, less: Counts): Counts {
  const of = (field: keyof Counts) => {
    const [a, b] = [more[field], less[field]];
    return a === null || b === null || a < b ? null : a - b;
  };
  return {
    inputTokens: of('inputTokens'),
    outputTokens: of('outputTokens'),
    cachedInputTokens: of('cachedInputTokens'),
    cacheWriteInputTokens: of('cacheWriteInputTokens'),
    reasoningTokens: of('reasoningTokens'),
  };
}
