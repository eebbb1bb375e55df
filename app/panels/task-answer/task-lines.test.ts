/*
 * Pins the wording and figures that the panels give for a task's amounts, budget, usage, timing
 * and credits. The functions are called directly, without a page. Most groups start from a valid
 * record and lay one small change over it, so a failing case points at the changed field. Long
 * texts are often compared only in part, which leaves the rest free to be reworded.
 */
import { describe, expect, test } from 'vitest';
import { creditOffer, credits, provider } from '../testing/records.ts';
import { budgetAmount, creditAmount } from './amounts.ts';
import { describeAgentBudgetProgress } from './budget.ts';
import { creditFunded, creditFundingView, creditPreferenceProblem } from './credit.ts';
import { summarizeTaskTiming } from './timing.ts';
import { summarizeTaskUsage } from './usage.ts';

/**
 * A valid credit record. Its single uncertain call brings out the singular wording.
 */
const funding = { label: 'Processed', disclosure: 'In plain text.', chargedUsd: 0.125, uncertainCalls: 1 };

test('amounts', () => {
  // An amount too small for budgetAmount is shown as below its smallest step, while creditAmount
  // shows it as $0.00. Only budgetAmount groups thousands.
  expect([0, 0.0000004, 0.000125, 1234.5].map(budgetAmount)).toEqual(['$0.00', '<$0.000001', '$0.000125', '$1,234.50']);
  expect([0.00004, 0.075, 1.2345, 1230].map(creditAmount)).toEqual(['$0.00', '$0.075', '$1.2345', '$1230.00']);
});

describe('budget', () => {
  // With a cost limit of 0, a cost of 0 is still normal, while 0.01 divided by 0 is Infinity and
  // counts as reached.
  const limits = { maxTurns: 10, maxTokens: 32_000, maxCostUsd: 0 };
  const progress = { limits, recordedTurns: 1, inputTokens: 1_000, outputTokens: 234, costUsd: 0 };

  // 8 of 10 turns is exactly the 0.8 that counts as near, and stays so with the input tokens
  // unknown. In the last two cases the record itself is refused, so the fixed notice appears.
  test.each([
    [{}, 'normal', 'Updates'],
    [{ costUsd: 0.01 }, 'reached', 'A saved limit has been reached. Updates'],
    [{ recordedTurns: 10 }, 'reached', 'A saved limit'],
    [
      { recordedTurns: 8, inputTokens: null },
      'near',
      'Approaching a saved limit (80% or more). Some usage is unknown. U',
    ],
    [{ costUsd: null }, 'unknown', 'Some usage is unknown. Updates'],
    [{ inputTokens: Number.MAX_SAFE_INTEGER }, 'unknown', 'Saved limits still apply.'],
    [{ recordedTurns: undefined }, 'unknown', 'Saved limits still apply.'],
  ])('%j is %s', (change, level, leadIn) => {
    const view = describeAgentBudgetProgress({ ...progress, ...change });
    // The notice is cut to the length of the expected opening, so a failure shows the two texts
    // side by side.
    expect([view?.level, view?.notice.slice(0, leadIn.length)]).toEqual([level, leadIn]);
  });

  test('a charge is told from an estimate only by a valid record of credits', () => {
    const usage = 'Recorded usage · 1 / 10 turns · 1,234 / 32,000 tokens';
    // The $0.00 comes from the progress record, although funding says 0.125. The $ in the pattern
    // holds the sentence on unconfirmed calls to the end of the notice.
    expect(describeAgentBudgetProgress(progress, funding)).toMatchObject({
      summary: `${usage} · Vextal charged $0.00 / $0.00 task limit`,
      notice: expect.stringMatching(/computer\. One model call has no confirmed charge yet and is not included\.$/),
    });
    // One unknown key spoils the credit record, and the cost goes back to being an estimate.
    expect(describeAgentBudgetProgress(progress, { ...funding, more: 1 })?.summary).toBe(
      `${usage} · $0.00 estimate / $0.00 model limit`,
    );
    expect(describeAgentBudgetProgress(undefined)).toBeNull();
  });
});

describe('usage', () => {
  // Ids follow the position, r0, r1 and so on, and the change is spread last. A second result can
  // therefore take the id r0 and become a duplicate.
  const results = (...changes: object[]) =>
    changes.map((change, n) => ({
      runId: `r${n}`,
      turns: 1,
      inputTokens: 600,
      outputTokens: 5,
      costUsd: 0.5,
      ...change,
    }));

  // Two priced results and one without figures give 1,200 known input tokens and $1.00, with the
  // gap named. A list of 100 is accepted and 101 is not. One turn added to the largest safe
  // integer makes the sum unusable.
  test.each([
    [results({}), '1 turn · 600 input · 5 output tokens · Cost estimate $0.50 · Saved task counters'],
    [
      results({}, {}, { inputTokens: null, outputTokens: null, costUsd: null }),
      '3 turns · 1,200 known input + unknown input · 10 known output + unknown output tokens · Known cost estimate $1.00 · 1 unpriced result · ',
    ],
    [results({ costUsd: null }, { costUsd: null }), 'Cost estimate unknown · 2 unpriced results'],
    [results(...Array(100).fill({})), '100 turns'],
    [results(...Array(101).fill({})), 'unavailable'],
    [results({}, { runId: 'r0' }), 'unavailable'],
    [results({}, { turns: Number.MAX_SAFE_INTEGER }), 'unavailable'],
    [[null], 'unavailable'],
  ])('case %#', (list, expected) => {
    expect(summarizeTaskUsage(list)).toContain(expected);
  });

  test('with credits it tells the charge, and no results give no line', () => {
    expect(summarizeTaskUsage(results({}), funding)).toContain(
      'tokens · Vextal charged $0.125 for this task so far · one model call has no confirmed charge yet · Turn and',
    );
    expect([summarizeTaskUsage([]), summarizeTaskUsage(undefined)]).toEqual([null, null]);
  });
});

// The second case holds 65 reports, and the oldest, 9,000 ms, falls outside the 64 that are kept,
// so the slowest is 0.5 s. In the third, two measured checks outweigh a count of 1. In the last,
// nothing usable remains: the context time is 1 ms over a day and the checks have no durations.
test.each([
  [{ contextMs: 1234, reportMs: [100, -1, 200, 300] }, 'context preparation 1.2 s · usage reports 0.1 s, 0.2 s, 0.3 s'],
  [{ reportMs: [9000, ...Array(63).fill(500), 100] }, '64 usage reports · slowest 0.5 s · latest 0.1 s'],
  [
    { checkMs: [300, 100], checks: 1, checksShared: 4 },
    '2 identity checks · slowest 0.3 s · latest 0.1 s · 4 reused an answer',
  ],
  [{ contextMs: 86_400_001, checks: 3, reportMs: 'many' }, null],
])('timing %#', (timing, parts) => {
  expect(summarizeTaskTiming(timing)).toBe(parts && `Measured on this computer · ${parts}`);
});

describe('credits', () => {
  test('a connection that fails any part of the check is an ordinary one', () => {
    // Each offer gets its own id, so 201 of them fail for their number and not as duplicates.
    const offers = (size: number) => Array.from({ length: size }, (_, n) => ({ ...creditOffer, id: `m${n}` }));
    const spoilt = [
      { more: 1 },
      { id: provider.id },
      { localInference: true },
      { name: 'a\u0007' },
      { models: [creditOffer, creditOffer] },
      { models: [{ ...creditOffer, inputUsdPerMillion: 0 }] },
      { models: offers(201) },
    ];
    expect(creditFunded({ ...credits, models: offers(200) })).toBe(true);
    // Expecting an empty list makes a failure print the changes that were wrongly accepted.
    expect(spoilt.filter((change) => creditFunded({ ...credits, ...change }))).toEqual([]);
  });

  test.each([
    [{}, null],
    [{ endpoint: provider, maxCostUsd: 0 }, null],
    [{ model: 'other', localOnly: true }, 'Choose one of the models'],
    [{ localOnly: true, maxCostUsd: 0 }, 'cannot be local-only'],
    [{ maxCostUsd: 0 }, 'above $0'],
    [{ maxCostUsd: 10_000.01 }, 'at most $10,000'],
    [{ maxOutputTokens: 64_001 }, 'at most 64,000'],
  ])('the first problem of settings %#', (change, problem) => {
    // Cost and output tokens sit exactly on their maximums, so the unchanged case also shows that
    // the maximums are allowed. Cases with two faults show which is reported first.
    const utmost = {
      endpoint: credits,
      model: 'swift-2',
      maxCostUsd: 10_000,
      maxOutputTokens: 64_000,
      localOnly: false,
    };
    expect(creditPreferenceProblem({ ...utmost, ...change })).toEqual(problem && expect.stringContaining(problem));
  });

  test('a notice that only repeats the run’s error is left out', () => {
    const noticed = { ...funding, notice: 'Out of credits.' };
    expect(creditFundingView(noticed, 'Out of credits.')).not.toHaveProperty('notice');
    expect(creditFundingView(noticed, 'Stopped.')).toHaveProperty('notice', 'Out of credits.');
  });
});
