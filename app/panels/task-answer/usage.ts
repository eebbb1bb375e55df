/*
 * Turns an untyped list of run results into one line of text, its parts joined by " · ", or into
 * null when there is nothing to tell. The list is checked as a whole before anything is added up,
 * and one bad result, a repeated run or an unusable sum replaces the whole line by a fixed
 * sentence. Each sum keeps the known figures apart from the number of missing ones, so the wording
 * can admit a gap. The closing parts speak of charges when a credit view can be read, and of cost
 * estimates otherwise.
 */
import { isAmount, isCount } from '@tarrowind/shared/agent/budget-view.ts';
import { parseCreditUsageView } from '@tarrowind/shared/agent/credit-views.ts';
import type { CreditUsageView, RunResult } from '@tarrowind/shared/agent/views/run-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { formatCount } from '../../windows/copy/format-count.ts';
import { budgetAmount, count, creditAmount } from './amounts.ts';

/**
 * isUsage checks just these fields, so nothing else of a result may be read here.
 */
type Usage = Pick<RunResult, 'runId' | 'turns' | 'inputTokens' | 'outputTokens' | 'costUsd'>;

interface Sum {
  known: number;
  /** How many results lack the figure. */
  missing: number;
}

const MAX_RESULTS = 100;
const UNAVAILABLE = 'Recorded task usage unavailable.';

/** What a task's results add up to, in one line. Null while it has none. */
export function summarizeTaskUsage(results: unknown, creditFunding?: unknown): string | null {
  // Undefined and an empty list both give null, but a null list is no array and gets the
  // unavailable sentence.
  if (results === undefined) return null;
  if (!Array.isArray(results) || results.length > MAX_RESULTS || !results.every(isUsage)) return UNAVAILABLE;
  if (results.length === 0) return null;
  // A run listed twice would be added twice: ids a, b, a make a set of 2 for 3 results, and the
  // line is refused.
  if (new Set(results.map(({ runId }) => runId)).size < results.length) return UNAVAILABLE;

  // A null figure adds 0 to the sum and 1 to the gaps: 500, null and 200 give known 700 and
  // missing 1.
  const sumOf = (name: Exclude<keyof Usage, 'runId'>): Sum => ({
    known: results.reduce((sum, result) => sum + (result[name] ?? 0), 0),
    missing: results.filter((result) => result[name] === null).length,
  });
  const [turns, input, output, cost] = [sumOf('turns'), sumOf('inputTokens'), sumOf('outputTokens'), sumOf('costUsd')];
  // The single figures have passed these checks already; adding them up may still lead to a number
  // that the checks refuse.
  if (![turns, input, output].every(({ known }) => isCount(known)) || !isAmount(cost.known)) return UNAVAILABLE;

  const credit = parseCreditUsageView(creditFunding);
  return [
    `${count(turns.known)} ${turns.known === 1 ? 'turn' : 'turns'}`,
    `${count(input.known)} ${input.missing ? 'known input + unknown input' : 'input'}`,
    `${count(output.known)} ${output.missing ? 'known output + unknown output' : 'output'} tokens`,
    ...(credit ? chargeParts(credit) : estimateParts(cost, results.length)),
  ].join(' · ');
}

/**
 * Tokens and cost may be null, turns may not, which is why the text for turns has no wording for
 * an unknown rest.
 */
function isUsage(result: unknown): result is Usage {
  if (!isRecord(result)) return false;
  const { runId, turns, inputTokens, outputTokens, costUsd } = result;
  return (
    typeof runId === 'string' &&
    runId !== '' &&
    isCount(turns) &&
    [inputTokens, outputTokens].every((tokens) => tokens === null || isCount(tokens)) &&
    (costUsd === null || isAmount(costUsd))
  );
}

/**
 * With 0 uncertain calls the middle part is left out; 1 takes the singular wording and 2 or more
 * the plural.
 */
function chargeParts({ chargedUsd, uncertainCalls }: CreditUsageView): string[] {
  const calls = uncertainCalls === 1 ? 'one model call has' : `${count(uncertainCalls)} model calls have`;
  return [
    `Vextal charged ${creditAmount(chargedUsd)} for this task so far`,
    ...(uncertainCalls > 0 ? [`${calls} no confirmed charge yet`] : []),
    'Turn and token counts are the ones saved on this computer.',
  ];
}

/**
 * If 1 of 3 results lacks a cost, the sum is called known and the gap is counted. If all 3 lack
 * it, the sum is 0 and would read as free of charge, so the estimate is called unknown. The caller
 * has returned before this for an empty list, so 0 never equals 0 here.
 */
function estimateParts({ known, missing }: Sum, results: number): string[] {
  const estimate = `${missing ? 'Known cost estimate' : 'Cost estimate'} ${budgetAmount(known)}`;
  return [
    missing === results ? 'Cost estimate unknown' : estimate,
    ...(missing > 0 ? [formatCount(missing, 'unpriced result')] : []),
    'Saved task counters; reporting may be unconfirmed. Excludes invoices, subscriptions and hardware.',
  ];
}
