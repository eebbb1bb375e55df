/** The records of one model's run. Each refuses a member that it does not name. */

import { optional } from '@tarrowind/shared/agent/fields.ts';
import type * as models from '@tarrowind/shared/agent/views/models.ts';
import type * as runStatus from '@tarrowind/shared/agent/views/run-status.ts';
import { closed, int, SafeCount, text, trimmedText } from '@tarrowind/shared/contracts/fields.ts';
import {
  ModelProvider,
  ReasoningEffort,
  reasoningEfforts,
  WireProtocol,
} from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { z } from 'zod';

const DEFAULT_MAX_TURNS = 8;
const Dollars = z.number().min(0);

export const ModelSpec = closed({
  provider: ModelProvider,
  protocol: WireProtocol,
  model: trimmedText(1, 300),
  endpointId: optional(text(1, 300)),
  contextWindow: optional(int(1)),
  reasoningEffort: optional(ReasoningEffort),
  maxOutputTokens: int(1),
  inputUsdPerMillion: Dollars,
  outputUsdPerMillion: Dollars,
});
export type ModelSpec = models.ModelSpec;

export function effortAllowedForProtocol({ protocol, reasoningEffort }: ModelSpec): boolean {
  if (reasoningEffort === undefined) return true;
  return modelProtocols[protocol].takesEffort && reasoningEfforts.includes(reasoningEffort);
}

export const RunBudget = closed({ maxTurns: int(1), maxTokens: int(1), maxCostUsd: Dollars });
export type RunBudget = models.RunBudget;

/** The budget, checked, with eight turns unless it says otherwise. */
export function defaultBudget(budget: Omit<RunBudget, 'maxTurns'> & { maxTurns?: number | undefined }): RunBudget {
  return RunBudget.parse({ ...budget, maxTurns: budget.maxTurns ?? DEFAULT_MAX_TURNS });
}

/** Null: the provider did not say. */
export const TokenUsage = closed({
  inputTokens: SafeCount.nullable(),
  outputTokens: SafeCount.nullable(),
  cachedInputTokens: SafeCount.nullable().optional(),
  reasoningTokens: SafeCount.nullable().optional(),
});
export type TokenUsage = z.output<typeof TokenUsage>;

export const ToolCall = closed({
  id: text(1, 200)
    .regex(/^\S+$/)
    .refine((id) => [...id].every((character) => character > ' ')),
  name: z.string().regex(/^[A-Za-z0-9_.-]{1,128}$/),
  /** JSON text. */
  arguments: text(0, 65_536),
});
export type ToolCall = z.output<typeof ToolCall>;

/** The context that a run used. */
export const ContextProvenance = closed({
  auditId: z.string().nullable(),
  bundleId: z.string().nullable(),
  manifestHash: z.string().min(1),
  generation: SafeCount,
  source: z.enum(['hosted', 'local']),
});
export type ContextProvenance = runStatus.ContextProvenance;
