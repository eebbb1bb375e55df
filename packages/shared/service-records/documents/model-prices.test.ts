/*
 * Checks that a price of zero counts as a price, while a missing, negative or infinite one gives
 * the fallback estimate.
 */
import { expect, test } from 'vitest';
import { estimateCostUsd } from './model-prices.ts';

test.each([
  [1_000_000, 2, 2],
  [1_000_000, 0, 0],
  [1_000_000, undefined, 7.5],
  [1_000_000, -1, 7.5],
  [1_000_000, Infinity, 7.5],
  [Number.NaN, 2, 0],
  [Number.NaN, undefined, 0],
])('%d tokens at a price of %s cost %d dollars', (tokens, price, cost) => {
  expect(estimateCostUsd(tokens, price)).toBeCloseTo(cost, 10);
});
