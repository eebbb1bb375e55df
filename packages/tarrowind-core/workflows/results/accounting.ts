/** What a stage used, as this computer's own receipts show it. */

import type { RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { RunSnapshot } from '@tarrowind/shared/agent/views/run-status.ts';
import type { ExecutionStatus } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import type { UsageObservation } from '../../agent/service/workflow/evidence.ts';

export type UsageAccounting = ReturnType<typeof executionAccounting>;

/** A total is null unless every call is confirmed, covers the whole task, and has told its share. */
export function executionAccounting(
  observations: readonly UsageObservation[],
  budget: RunBudget,
  mode: 'native' | 'guided-cli',
) {
  // Sorted into a new array, so the caller's list stays as it was and the order in which receipts
  // arrived does not show in the result.
  const originals = observations.toSorted((a, b) => compareTexts(a.invocationId, b.invocationId));
  const count = (isSuch: (call: UsageObservation) => boolean) => originals.filter(isSuch).length;
  const unconfirmedCalls = count(({ reporting }) => reporting === 'unconfirmed');
  const partialScopeCalls = count(({ scope }) => scope !== 'task');
  // Without the first condition a run with no receipts would count as complete, with totals of
  // zero that look like real ones.
  const isComplete = originals.length > 0 && unconfirmedCalls === 0 && partialScopeCalls === 0;

  type Measure = 'inputTokens' | 'outputTokens' | 'costUsd';
  // Counts a missing figure as nothing, so this is only the part that is known. Calls that cost
  // 0.5 and null give a knownCostUsd of 0.5, while costUsd is null.
  const known = (measure: Measure) => originals.reduce((sum, call) => sum + (call[measure] ?? 0), 0);
  const total = (measure: Measure) =>
    isComplete && count((call) => call[measure] === null) === 0 ? known(measure) : null;
  const [inputTokens, outputTokens, costUsd] = [total('inputTokens'), total('outputTokens'), total('costUsd')];
  const enforced = mode === 'native';
  // Has three values: null means that no budget binds the run or that a total is unknown. The
  // limits themselves are still within budget.
  const withinLimit =
    enforced && inputTokens !== null && outputTokens !== null && costUsd !== null
      ? originals.length <= budget.maxTurns &&
        inputTokens + outputTokens <= budget.maxTokens &&
        costUsd <= budget.maxCostUsd
      : null;

  return {
    basis: 'local_execution_receipts' as const,
    financialSettlement: false as const,
    scope: 'observed_calls' as const,
    originals,
    knownInputTokens: known('inputTokens'),
    knownOutputTokens: known('outputTokens'),
    knownCostUsd: known('costUsd'),
    inputTokens,
    outputTokens,
    costUsd,
    unpricedCalls: count((call) => call.costUsd === null),
    unconfirmedCalls,
    partialScopeCalls,
    budget: { enforced, withinLimit },
  };
}

/** A model's run whose usage is not fully known, or over its budget, never counts as completed. */
export function executionStatus({ state, results }: RunSnapshot, { budget }: UsageAccounting): ExecutionStatus {
  // Null is refused like false here, so a native run with unknown usage is interrupted. With
  // 'guided-cli' the state and the results alone decide.
  if (budget.enforced && budget.withinLimit !== true) return 'interrupted';
  if (state === 'completed' && results.every(({ status }) => status === 'completed')) return 'completed';
  // What remains is 'unable', which includes a run in the state 'completed' with a result that is
  // not.
  return state === 'aborted' || state === 'needs_attention' ? 'interrupted' : 'unable';
}
