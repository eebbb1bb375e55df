/**
 * Some tests run once by each of several rules of other systems (`vitest.config.ts`). Of what is only a sample anyway,
 * each run takes its share, so that together they try as much as a single one. `SHARE_OF_RUN` is "1/2" in the first.
 *
 * @param turn moves the shares on, lest one run always gets the same places of many samples
 */
export function ourShareOf<Tried>(sample: readonly Tried[], turn = 0): Tried[] {
  const [run = 1, runs = 1] = process.env.SHARE_OF_RUN?.split('/').map(Number) ?? [];
  return sample.filter((_, place) => (place + turn) % runs === run - 1);
}
