/** Long work beside the user's prompts lets the event loop turn every few milliseconds. */
import { setImmediate as letOthersRun } from 'node:timers/promises';

const WORK_MS = 5;
const SORTED_AT_ONCE = 512;

let workingSince = 0;

/**
 * Lets others run when the last rest was 5 ms ago; else it costs next to nothing.
 *
 * @example for (const note of notes) { await restWhenDue(); compare(note); }
 */
export function restWhenDue(): Promise<void> | undefined {
  return performance.now() - workingSince < WORK_MS ? undefined : rest();
}

async function rest(): Promise<void> {
  await letOthersRun();
  workingSince = performance.now();
}

/** The same as `values.map`, with rests. */
export async function mapWithRests<Value, Result>(
  values: Iterable<Value>,
  make: (value: Value, index: number) => Result,
): Promise<Result[]> {
  const results: Result[] = [];
  for (const value of values) {
    const resting = restWhenDue();
    if (resting) await resting;
    results.push(make(value, results.length));
  }
  return results;
}

/** The same as `values.toSorted`, with rests. */
export async function sortWithRests<Value>(
  values: readonly Value[],
  compare: (a: Value, b: Value) => number,
): Promise<Value[]> {
  await restWhenDue();
  if (values.length <= SORTED_AT_ONCE) return values.toSorted(compare);
  const first = await sortWithRests(values.slice(0, values.length >> 1), compare);
  const second = await sortWithRests(values.slice(values.length >> 1), compare);
  let [i, j] = [0, 0];
  const firstLeads = () =>
    j === second.length || (i < first.length && compare(first[i] as Value, second[j] as Value) <= 0);
  return mapWithRests(values, () => (firstLeads() ? first[i++] : second[j++]) as Value);
}
