/*
 * Adds up tokens and cost over a run's recorded turns, one report at a time. The total is all or
 * nothing: too many or repeated keys, an unreadable report or an implausible figure make every
 * figure null, and only the limits remain.
 */
import { isRunBudgetView } from '@tarrowind/shared/agent/budget-view.ts';
import type { BudgetProgress } from '@tarrowind/shared/agent/views/run-status.ts';
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { artifactsNamed, type NativeRun } from '../run/run.ts';
import { turnReport } from './turn-reports.ts';

const MAX_TURNS = 100;

/** How much of its budget a model run has used. A figure that its records don't prove is null. */
export async function budgetProgress(run: NativeRun): Promise<BudgetProgress> {
  const limits = { ...run.request.budget };
  const unknown = { limits, recordedTurns: null, inputTokens: null, outputTokens: null, costUsd: null };
  const keys = artifactsNamed(run, 'invocation:');
  if (keys.length > MAX_TURNS || !areDistinct(keys)) return unknown;

  const total: BudgetProgress = { limits, recordedTurns: keys.length, inputTokens: 0, outputTokens: 0, costUsd: 0 };
  for (const key of keys) {
    const report = await turnReport(run, key).catch(() => undefined);
    const turn = report?.usage && {
      inputTokens: report.usage.inputTokens,
      outputTokens: report.usage.outputTokens,
      costUsd: report.costUsd,
    };
    // A failed read and a report without usage both end here, since either leaves the turn
    // undefined.
    if (!turn || !isRunBudgetView({ limits, recordedTurns: 1, ...turn })) return unknown;
    for (const figure of ['inputTokens', 'outputTokens', 'costUsd'] as const) {
      const [sum, share] = [total[figure], turn[figure]];
      // Null sticks: costs of 0.02, null and 0.03 give 0.02, then null, then null.
      total[figure] = sum === null || share === null ? null : sum + share;
    }
  }
  return isRunBudgetView(total) ? total : unknown;
}
