/*
 * Holds the verdicts of the report to their limits, by building one figure for each case and
 * looking for a piece of text in the only row of its table.
 */
import { expect, test } from 'vitest';
import type { Figure, FiveRuns } from './figure.ts';
import { tableOf } from './report.ts';

const ratio = (value: number, reference: number, times: number): Figure => ({
  name: 'start',
  unit: 'ms',
  value,
  reference: { name: 'bare', value: reference },
  aim: { times },
});
const stall = (...runsMs: FiveRuns<number>): Figure => ({
  name: 'stall',
  runsMs,
  reference: { name: 'bare', value: 1 },
  aim: { ms: 30 },
});

// The stalls are given unsorted on purpose: 200, 9, 30, 100, 8 have the median 30, which just
// meets 30, while 31, 9, 8, 100, 40 have 31 and miss it.
test.each<[string, Figure, string]>([
  ['a ratio at its aim', ratio(300, 200, 1.5), '1.50×  met: at most 1.5 times'],
  ['a ratio beyond it', ratio(3.1, 2, 1.5), '1.55×  MISSED: at most 1.5 times'],
  ['nothing beside nothing', ratio(0, 0, 0), 'met: none'],
  ['something beside nothing', ratio(1, 0, 1), 'MISSED: no more'],
  ['a measurement that failed', ratio(Number.NaN, 2, 1.5), 'MISSED'],
  ['two slow runs of five', stall(200, 9, 30, 100, 8), 'met: at most 30 ms (five runs: 8 to 200)'],
  ['three slow runs of five', stall(31, 9, 8, 100, 40), 'MISSED: at most 30 ms'],
])('judges %s', (_, figure, verdict) => {
  expect(tableOf([figure])[0]).toContain(verdict);
});
