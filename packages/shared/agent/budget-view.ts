/** The check of a run's budget progress, for the host that states it and the window that shows it. */
import { isRecord } from '../json.ts';
import type { BudgetProgress } from './views/run-status.ts';

export function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function isAmount(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= Number.MAX_SAFE_INTEGER;
}

export function isRunBudgetView(value: unknown): value is BudgetProgress {
  if (!isRecord(value) || !isRecord(value.limits)) return false;
  const { limits, recordedTurns, inputTokens, outputTokens, costUsd } = value;
  return (
    [limits.maxTurns, limits.maxTokens].every((limit) => isCount(limit) && limit > 0) &&
    isAmount(limits.maxCostUsd) &&
    [recordedTurns, inputTokens, outputTokens].every((used) => used === null || isCount(used)) &&
    isCount(Number(inputTokens) + Number(outputTokens)) &&
    (costUsd === null || isAmount(costUsd))
  );
}
