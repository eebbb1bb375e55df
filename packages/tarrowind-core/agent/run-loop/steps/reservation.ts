/** The budget of a run: a call starts only if its worst case can be paid. */

import type { ModelSpec, RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { MAX_OUTPUT_TOKENS } from '../../providers/contract.ts';
import { protocols } from '../../providers/protocols/all-protocols.ts';
import type { TokenUsage } from '../../records/model-run.ts';
import { ENDINGS, type Ending, overran, RunEnded } from '../endings.ts';
import type { RequestSize } from './conversation.ts';

const BYTES_PER_TOKEN = 1.8;

interface Reservation {
  size: RequestSize;
  /** A token a byte and the framing: more than any provider should count. */
  inputBound: number;
  outputLimit: number;
}

export interface Settlement {
  /** Null unless both counts were reported. */
  costUsd: number | null;
  overrun?: Ending;
}

export class BudgetLedger {
  readonly totals: Pick<RunResult, 'inputTokens' | 'outputTokens' | 'costUsd'> = {
    inputTokens: 0,
    outputTokens: 0,
    costUsd: 0,
  };
  readonly #model: ModelSpec;
  readonly #budget: RunBudget;
  // A turn without complete usage ends the run, so no reservation is ever left standing beside these.
  #spentTokens = 0;
  #spentUsd = 0;
  #calibration: (RequestSize & { tokens: number }) | undefined;

  constructor(model: ModelSpec, budget: RunBudget) {
    this.#model = model;
    this.#budget = budget;
  }

  /** Ends the run when what is left cannot cover a request of this size. */
  reserve(size: RequestSize): Reservation {
    const { protocol, contextWindow, maxOutputTokens, outputUsdPerMillion } = this.#model;
    const least = protocols[protocol].leastOutputTokens;
    const inputBound = size.bytes + 256 + 64 * size.parts;

    const tokensLeft = this.#budget.maxTokens - this.#spentTokens - inputBound;
    if (tokensLeft < least) throw new RunEnded(ENDINGS.tokenLimit);
    const room = (contextWindow ?? Infinity) - Math.min(inputBound, this.#estimateTokens(size));
    if (room < least) throw new RunEnded(ENDINGS.contextWindow);
    const usdLeft = this.#budget.maxCostUsd - this.#spentUsd - this.#cost(inputBound, 0);
    if (usdLeft < 0) throw new RunEnded(ENDINGS.inputCost);
    const affordable = outputUsdPerMillion > 0 ? Math.floor((usdLeft * 1_000_000) / outputUsdPerMillion) : Infinity;
    if (affordable < least) throw new RunEnded(ENDINGS.outputCost);
    if (maxOutputTokens < least) throw new RunEnded(ENDINGS.outputLimit);

    const outputLimit = Math.min(maxOutputTokens, MAX_OUTPUT_TOKENS, tokensLeft, room, affordable);
    if (!Number.isSafeInteger(inputBound + outputLimit) || !Number.isFinite(this.#cost(inputBound, outputLimit))) {
      throw new RunEnded(ENDINGS.unsafeReservation);
    }
    return { size, inputBound, outputLimit };
  }

  /** Books what a turn used in place of what was reserved for it. */
  settle({ size, inputBound, outputLimit }: Reservation, usage: TokenUsage): Settlement {
    const { inputTokens, outputTokens } = usage;
    if (inputTokens) this.#calibration = { ...size, tokens: inputTokens };
    this.totals.inputTokens = sum(this.totals.inputTokens, inputTokens);
    this.totals.outputTokens = sum(this.totals.outputTokens, outputTokens);
    if (inputTokens === null || outputTokens === null) {
      this.totals.costUsd = null;
      return { costUsd: null };
    }

    const costUsd = this.#cost(inputTokens, outputTokens);
    this.totals.costUsd = sum(this.totals.costUsd, costUsd);
    this.#spentTokens += inputTokens + outputTokens;
    this.#spentUsd += costUsd;
    if (this.#spentUsd > this.#budget.maxCostUsd) return { costUsd, overrun: overran('cost_limit') };
    // Some providers let reasoning pass the output limit. It still counts against the budget.
    const answerTokens = outputTokens - (usage.reasoningTokens ?? 0);
    const tooMany =
      inputTokens > inputBound || answerTokens > outputLimit || this.#spentTokens > this.#budget.maxTokens;
    return tooMany ? { costUsd, overrun: overran('token_limit') } : { costUsd };
  }

  #cost(inputTokens: number, outputTokens: number): number {
    return (inputTokens * this.#model.inputUsdPerMillion + outputTokens * this.#model.outputUsdPerMillion) / 1_000_000;
  }

  /** What the provider counted last time, and a cautious guess at what was added since. */
  #estimateTokens({ bytes, parts }: RequestSize): number {
    const known = this.#calibration;
    if (!known) return Math.ceil(bytes / BYTES_PER_TOKEN) + 64 + 8 * parts;
    const bytesPerToken = Math.min(BYTES_PER_TOKEN, known.bytes / known.tokens);
    return known.tokens + Math.ceil((bytes - known.bytes) / bytesPerToken) + 64 + 8 * (parts - known.parts);
  }
}

function sum(total: number | null, part: number | null): number | null {
  return total === null || part === null ? null : total + part;
}
