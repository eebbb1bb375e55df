/*
 * Checks the delivery order of granted children and the usage reported for them, both as plain
 * functions without a store or a service. Short strings stand for request histories, which
 * `history` turns into records; the tables then pair a history with the next stage, or with the
 * answer to one more request. The last table alters one sound accounting at a time and compares
 * the figures that remain.
 */
import { digest, idOf } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { expect, test } from 'vitest';
import { grantFor } from '../testing/grants.ts';
import { type OrderedRequest, orderedDeliveryCheck, orderedDeliveryState } from './delivery-order.ts';
import { grantedChildUsage } from './usage.ts';

const ALL = ['ux-designer', 'developer', 'qa-reviewer'];
/**
 * The letters used in the histories. `x` is the policy that the grant's delivery order does not
 * include.
 */
const POLICY: Record<string, string> = { d: idOf(1), e: idOf(2), q: idOf(3), x: idOf(9) };

/** "d e:unable q:dispatched": a stage's letter, and what became of it unless it completed and was consumed. */
function history(steps: string): OrderedRequest[] {
  // An empty string matches nothing and gives an empty history. "d e:unable" gives r1 consumed,
  // and r2 consumed with execution status unable.
  return (steps.match(/\S+/g) ?? []).map((step, index) => {
    const [stage = '', end = 'consumed'] = step.split(':');
    const outcome = end === 'unable' ? { status: 'consumed', execution_status: end } : { status: end };
    return { id: `r${index + 1}`, policy_id: POLICY[stage], source_result_hash: digest, ...outcome } as OrderedRequest;
  });
}

// The two expectations differ where a stage is allowed but not owed: after "d e q" a second
// engineering round may follow, yet the parent may also stop. A cancelled request does not count
// as its stage done.
test.each([
  ['', 'design', 'design'],
  ['d:dispatched', null, 'design'],
  ['d:cancelled d', 'engineering', 'engineering'],
  ['d e q', 'engineering', null],
  ['d e q e', 'qa', 'qa'],
  ['d e q e q', null, null],
  ['d e:unable', null, null],
  ['e', null, null],
  ['d x', null, 'engineering'],
])('after "%s" the next stage is %s, and %s is owed', (steps, nextStage, mandatoryNextStage) => {
  expect(orderedDeliveryState(grantFor(ALL), history(steps))).toMatchObject({ nextStage, mandatoryNextStage });
});

// The order of the personas makes no difference, and `max_children` cuts the sequence short: 4
// children drop the last qa. Two developers, or a persona without a stage, leave the children
// unordered.
test.each([
  [['ux-designer', 'developer'], 8, ['design', 'engineering']],
  [['qa-reviewer', 'developer'], 8, ['engineering', 'qa', 'engineering', 'qa']],
  [ALL, 4, ['design', 'engineering', 'qa', 'engineering']],
  [['developer', 'coding-engineer'], 8, []],
  [[...ALL, 'writer'], 8, []],
])('%j with %i children deliver as %j', (personas, max_children, sequence) => {
  const grant = grantFor(personas, { max_children });
  expect(orderedDeliveryState(grant, [])).toMatchObject({ ordered: sequence.length > 0, sequence });
  // Without an order there is nothing to violate, so a request is allowed at once.
  if (sequence.length === 0) expect(orderedDeliveryCheck(grant, [], idOf(2)).allowed).toBe(true);
});

// The last row shows that cancelled requests use up the ceiling: two cancelled and three consumed
// make five, although only three stages were delivered.
test.each([
  ['d', 'e', 'Approved ordered delivery stage engineering (step 2 of 5).'],
  ['', 'x', 'is not an approved ordered delivery stage.'],
  ['', 'e', 'cannot request engineering before a completed, consumed design child result'],
  ['d e q', 'q', 'result exists for the latest engineering attempt.'],
  ['d', 'd', 'at delivery step 2; canonical order requires engineering after consumed design result r1.'],
  ['d:completed', 'd', 'stage design request r1 is still active or unconsumed'],
  ['d e:unable', 'e', 'stage engineering request r2 ended with status unable and needs attention'],
  ['d e q e q', 'e', 'ceiling (5 tasks) has been reached.'],
  ['d:cancelled d:cancelled d e q', 'e', 'ceiling (5 tasks) has been reached.'],
])('after "%s", asking for %s: %s', (steps, stage, message) => {
  // Whether the request is allowed is read from the expected message, so a row cannot contradict
  // itself.
  expect(orderedDeliveryCheck(grantFor(ALL), history(steps), POLICY[stage]!)).toMatchObject({
    allowed: message.startsWith('Approved'),
    message: expect.stringContaining(message),
  });
});

const NOTHING = { turns: null, tokens: null, usd_micros: null };

// Each figure falls away alone: a cli call hides the turns, a negative count the tokens. An
// unconfirmed call or an empty list of originals voids all three.
test.each([
  [{}, { turns: 2, tokens: 30, usd_micros: 2 }],
  [
    { originals: [{ kind: 'cli' }], unpricedCalls: 1 },
    { ...NOTHING, tokens: 30 },
  ],
  [
    { inputTokens: -1, costUsd: 'free' },
    { ...NOTHING, turns: 2 },
  ],
  [{ unconfirmedCalls: 1 }, NOTHING],
  [{ originals: [] }, NOTHING],
])('only sure figures are reported of an accounting with %j', (change, usage) => {
  // Unchanged, this gives 2 turns, 10 + 20 = 30 tokens, and 0.0000011 dollars = 1.1 millionths,
  // rounded up to 2.
  const accounting = {
    basis: 'local_execution_receipts',
    originals: [{ kind: 'native' }, { kind: 'native' }],
    ...{ unconfirmedCalls: 0, partialScopeCalls: 0, unpricedCalls: 0 },
    ...{ inputTokens: 10, outputTokens: 20, costUsd: 0.0000011, ...change },
  };
  const result = { execution: { status: 'completed' as const, evidence: [], invocationIds: [], accounting } };
  const use = { ceiling: 9, per_child: 1, committed: 0, unknown_children: 0 };
  expect(grantedChildUsage(result, { turns: use, tokens: use, usd_micros: use }, 'approved_model_limits')).toEqual(
    usage,
  );
  // Tokens are missing from this budget, and cost is not reported under this funding, so only
  // turns remain.
  expect(grantedChildUsage(result, { turns: use, usd_micros: use }, 'external_unknown')).toEqual({
    turns: usage.turns,
  });
});
