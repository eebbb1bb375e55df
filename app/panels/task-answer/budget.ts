/*
 * Turns a task's record of limits and usage into a summary, a notice and a level. The record
 * arrives unchecked, and one that fails the shared check gives fixed text without figures.
 * Otherwise the fullest of the three limits sets the level and the words that open the notice. A
 * valid record of credits then decides whether the cost is called a charge or an estimate.
 */
import { isRunBudgetView } from '@tarrowind/shared/agent/budget-view.ts';
import { parseCreditUsageView } from '@tarrowind/shared/agent/credit-views.ts';
import type { BudgetProgress } from '@tarrowind/shared/agent/views/run-status.ts';
import { budgetAmount, count } from './amounts.ts';

export interface BudgetView {
  summary: string;
  notice: string;
  level: 'normal' | 'near' | 'reached' | 'unknown';
}

/**
 * A share of the limit. The notice in standing spells out 80%, so the two have to change together.
 */
const NEAR = 0.8;

/** How much of its limits a task has used. Null for a task without limits, as a coding CLI's. */
export function describeAgentBudgetProgress(progress: unknown, creditFunding?: unknown): BudgetView | null {
  if (progress === undefined) return null;
  if (!isRunBudgetView(progress)) {
    const notice = 'Saved limits still apply. Review this task before continuing.';
    return { summary: 'Task usage unavailable.', notice, level: 'unknown' };
  }
  const { limits, recordedTurns, inputTokens, outputTokens, costUsd } = progress;
  // One missing half makes the whole sum unknown, so a partial sum is not shown as the total.
  const tokens = inputTokens === null || outputTokens === null ? null : inputTokens + outputTokens;
  const { level, leadIn } = standing(progress, tokens);
  const known = (used: number | null) => (used === null ? 'Unknown' : count(used));
  const usage = `Recorded usage · ${known(recordedTurns)} / ${count(limits.maxTurns)} turns · ${known(tokens)} / ${count(limits.maxTokens)} tokens`;
  const limit = budgetAmount(limits.maxCostUsd);

  // The credit record decides the wording and supplies the number of unconfirmed calls. The amount
  // shown comes from costUsd in the progress record.
  const credit = parseCreditUsageView(creditFunding);
  if (credit) {
    const charge = costUsd === null ? 'Charge not confirmed' : `Vextal charged ${budgetAmount(costUsd)}`;
    return {
      level,
      summary: `${usage} · ${charge} / ${limit} task limit`,
      notice: `${leadIn}Updates after each saved model turn; an active turn may cost more. The amount is what Vextal’s server has recorded for the saved turns, not an estimate made on this computer.${unconfirmed(credit.uncertainCalls)}`,
    };
  }
  const estimate = costUsd === null ? 'Unknown estimate' : `${budgetAmount(costUsd)} estimate`;
  return {
    level,
    summary: `${usage} · ${estimate} / ${limit} model limit`,
    notice: `${leadIn}Updates after each saved model turn; an active turn may use more. Reporting may be unconfirmed. Excludes invoices, subscriptions and hardware.`,
  };
}

function standing({ limits, recordedTurns, costUsd }: BudgetProgress, tokens: number | null) {
  // Nothing spent of nothing allowed is no share; anything more is past the limit.
  const share = (used: number | null, limit: number) => (used ? used / limit : 0);
  // The fullest limit decides: 8 of 10 turns is 0.8 and so near, whatever the tokens say. Unknown
  // usage counts as 0 here and is reported through partial instead.
  const most = Math.max(
    share(recordedTurns, limits.maxTurns),
    share(tokens, limits.maxTokens),
    share(costUsd, limits.maxCostUsd),
  );
  const partial = [recordedTurns, tokens, costUsd].includes(null) ? 'Some usage is unknown. ' : '';
  // Reached and near come before unknown, so a gap in the record cannot hide a limit that the
  // known figures already meet. Each lead-in ends in a space because the notice runs on from it.
  if (most >= 1) return { level: 'reached', leadIn: `A saved limit has been reached. ${partial}` } as const;
  if (most >= NEAR) return { level: 'near', leadIn: `Approaching a saved limit (80% or more). ${partial}` } as const;
  return { level: partial ? 'unknown' : 'normal', leadIn: partial } as const;
}

/**
 * Begins with a space because it is added straight after a full stop.
 */
function unconfirmed(calls: number): string {
  if (calls === 0) return '';
  return calls === 1
    ? ' One model call has no confirmed charge yet and is not included.'
    : ` ${count(calls)} model calls have no confirmed charge yet and are not included.`;
}
