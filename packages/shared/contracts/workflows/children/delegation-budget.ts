/** How much the children of one grant may use together, and how much of it is spoken for. */
import type { z } from 'zod';
import { closed, int } from '../../fields.ts';

/**
 * The order matters: `exhaustedBudgetDimension` reports the first match, so turns are named before
 * tokens, and tokens before cost.
 */
const DIMENSIONS = ['turns', 'tokens', 'usd_micros'] as const;
export type BudgetDimension = (typeof DIMENSIONS)[number];

/**
 * `cap` bounds each number by itself, and the refinement then compares them. Equal values pass: a
 * ceiling of 10 with 10 per child leaves room for exactly one child.
 */
function delegationCeiling(cap: number) {
  return closed({ ceiling: int(1, cap), per_child: int(1, cap) }).refine(
    ({ ceiling, per_child }) => per_child <= ceiling,
    'A child cannot reserve more than the whole ceiling.',
  );
}
export type DelegationCeiling = z.output<ReturnType<typeof delegationCeiling>>;

export const DelegationBudgetDraft = closed({
  turns: delegationCeiling(100_000).optional(),
  tokens: delegationCeiling(2_000_000_000).optional(),
  usd_micros: delegationCeiling(1_000_000_000).optional(),
}).refine((draft) => DIMENSIONS.some((name) => draft[name]), 'Choose at least one delegation ceiling.');
export type DelegationBudgetDraft = z.output<typeof DelegationBudgetDraft>;

/**
 * `committed` is not checked against `ceiling`, so code that reads this record must not assume
 * that it is the smaller.
 */
export const DelegationBudgetUse = closed({
  ceiling: int(1),
  per_child: int(1),
  committed: int(0),
  /** The children whose use was never reported. */
  unknown_children: int(0, 8),
});
export type DelegationBudgetUse = z.output<typeof DelegationBudgetUse>;

/**
 * A missing dimension has no ceiling: it never counts as exhausted, and the summary leaves it out.
 */
export const DelegationBudgetState = closed({
  turns: DelegationBudgetUse,
  tokens: DelegationBudgetUse,
  usd_micros: DelegationBudgetUse,
}).partial();
export type DelegationBudgetState = z.output<typeof DelegationBudgetState>;

/**
 * Null and a missing field are both accepted, and neither is turned into 0, so an unreported
 * amount stays distinct from none.
 */
const Used = int(0, 1_000_000_000_000).nullish();

/** What a consumed child used. */
export const ChildUsageReport = closed({ turns: Used, tokens: Used, usd_micros: Used });
export type ChildUsageReport = z.output<typeof ChildUsageReport>;

/** @example "2 of 8 tasks · 12 of 40 turns · $0.25 of $1.50 delegated" */
export function delegationBudgetSummary(grant: {
  max_children: number;
  children_reserved: number;
  delegation?: DelegationBudgetState | undefined;
}): string {
  const { turns, tokens, usd_micros: cost } = grant.delegation ?? {};
  const parts = [`${grant.children_reserved} of ${grant.max_children} tasks`];
  if (turns) parts.push(`${count(turns.committed)} of ${count(turns.ceiling)} turns`);
  if (tokens) parts.push(`${count(tokens.committed)} of ${count(tokens.ceiling)} tokens`);
  if (cost) parts.push(`${dollars(cost.committed)} of ${dollars(cost.ceiling)}`);
  return `${parts.join(' · ')} delegated`;
}

/** The first dimension that has no room for one more child. */
export function exhaustedBudgetDimension(budget?: DelegationBudgetState): BudgetDimension | null {
  // A child needs its whole share. With a ceiling of 40 and 10 per child, 30 committed still fits,
  // since 40 is not above 40, but 31 does not. A missing dimension yields undefined, and `find`
  // passes over it.
  const isExhausted = (use?: DelegationBudgetUse) => use && use.committed + use.per_child > use.ceiling;
  return DIMENSIONS.find((name) => isExhausted(budget?.[name])) ?? null;
}

function count(value: number): string {
  return value.toLocaleString('en-US');
}

function dollars(micros: number): string {
  // Two decimals hide small sums: 250,000 micros show as $0.25, but 4,000 as $0.00.
  return `$${(micros / 1_000_000).toFixed(2)}`;
}
