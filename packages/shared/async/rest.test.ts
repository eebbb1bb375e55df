import { expect, test } from 'vitest';
import { mapWithRests, sortWithRests } from './rest.ts';

test('others get their turn in the midst of long work', async () => {
  let othersRan = false;
  setImmediate(() => {
    othersRan = true;
  });
  const seen = await mapWithRests([1, 2, 3], () => {
    const before = othersRan;
    for (const end = performance.now() + 6; performance.now() < end; );
    return before;
  });
  expect(seen.at(-1)).toBe(true);
});

test('a long list is sorted as by `toSorted`, equal values in their order', async () => {
  const values = Array.from({ length: 3001 }, (_, place) => ({ place, rank: (place * 7919) % 13 }));
  const byRank = (a: { rank: number }, b: { rank: number }) => a.rank - b.rank;
  expect(await sortWithRests(values, byRank)).toEqual(values.toSorted(byRank));
});
