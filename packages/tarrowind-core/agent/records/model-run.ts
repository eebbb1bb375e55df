/** The records of one model's run. Each refuses a member that it does not name. */

import { RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import { closed, SafeCount, text } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';

const DEFAULT_MAX_TURNS = 8;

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
