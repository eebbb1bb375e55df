/**
 * Where all tests run once by the rules of each of several systems, each run takes its share of what is only a sample
 * anyway. Together they try as much as a single run. `SHARE_OF_RUN` says which one this is, such as "1/2" or "2/2".
 *
 * @param turn moves the shares on, lest one run always gets the same places of many samples
 */
export function ourShareOf<Tried>(sample: readonly Tried[], turn = 0): Tried[] {
  const [run = 1, runs = 1] = process.env.SHARE_OF_RUN?.split('/').map(Number) ?? [];
  return sample.filter((_, place) => (place + turn) % runs === run - 1);
}
