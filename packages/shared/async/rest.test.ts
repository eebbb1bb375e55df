/*
 * Runs against the real clock: a busy loop of 6 ms outlasts the 5 ms after which a rest is due.
 * The counters in `rest.ts` are shared by all these tests, so a question left open would reach
 * into the next one.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { beforeLongWork, mapWithRests, restWhenDue, sortWithRests } from './rest.ts';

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
  // Only 13 ranks for 3001 values give many ties, and `place` shows whether they kept their order.
  // The list is halved three times, to about 375, before it is under 512.
  const values = Array.from({ length: 3001 }, (_, place) => ({ place, rank: (place * 7919) % 13 }));
  const byRank = (a: { rank: number }, b: { rank: number }) => a.rank - b.rank;
  expect(await sortWithRests(values, byRank)).toEqual(values.toSorted(byRank));
});

test('long work stands back while a prompt waits for its answer, but not for ever', async () => {
  const restedAt = async () => {
    for (const end = performance.now() + 6; performance.now() < end; );
    await restWhenDue();
    return performance.now();
  };
  const began = performance.now();
  const answeredAt = beforeLongWork(() => sleep(30)).then(() => performance.now());
  const [rested, answered] = await Promise.all([restedAt(), answeredAt]);
  // The second condition allows for a slow machine, where the rest may reach its limit of 100 ms
  // before the answer comes.
  expect(rested > answered || rested - began > 100).toBe(true);

  // This question stays open during the rest, so the test ends only because the rest has a limit.
  const never = Promise.withResolvers<void>();
  void beforeLongWork(() => never.promise);
  await restedAt();
  never.resolve();
});
