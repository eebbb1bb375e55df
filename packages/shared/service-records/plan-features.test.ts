/*
 * Compares the feature sets in the order of ACCOUNT_PLANS, so the test depends on that list
 * running from the smallest plan to the largest.
 */
import { expect, test } from 'vitest';
import { ACCOUNT_PLANS } from '../documents/vocabularies.ts';
import { PLAN_FEATURES } from './plan-features.ts';

test('each plan includes the one before it', () => {
  const sets = ACCOUNT_PLANS.map((plan) => PLAN_FEATURES[plan]);
  expect(sets.map(({ size }) => size)).toEqual([1, 1, 12, 14, 17]);
  // Dropping the first set while numbering from zero makes each index point at the plan before:
  // index 0 pairs starter with free.
  for (const [before, set] of sets.slice(1).entries())
    expect([...set]).toEqual(expect.arrayContaining([...sets[before]!]));
});
