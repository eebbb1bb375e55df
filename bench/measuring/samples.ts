/** Taking samples, and making one value of them. */
import type { FiveRuns } from '../figure.ts';

/** The value below which the given share of the samples lies: 0.5 for the median. */
export function percentile(samples: readonly number[], share: number): number {
  const sorted = samples.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))]!;
}

export function median(samples: readonly number[]): number {
  return percentile(samples, 0.5);
}

/** The milliseconds that the work took. */
export async function timed(work: () => unknown): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}

/** The results of so many runs, one after another. */
export async function repeat<Result>(times: number, run: () => Promise<Result>): Promise<Result[]> {
  const results: Result[] = [];
  while (results.length < times) results.push(await run());
  return results;
}

export async function fiveRuns<Result>(run: () => Promise<Result>): Promise<FiveRuns<Result>> {
  return [await run(), await run(), await run(), await run(), await run()];
}

/**
 * The median of each side's samples. The sides take turns, so that whatever else the machine does hits both alike.
 *
 * @example const [value, bare] = await mediansInTurns(15, () => timed(search), () => timed(readAll));
 */
export async function mediansInTurns(
  rounds: number,
  ours: () => Promise<number | number[]>,
  reference: () => Promise<number | number[]>,
): Promise<[ours: number, reference: number]> {
  const pairs = await repeat(rounds, async () => [await ours(), await reference()] as const);
  return [median(pairs.flatMap((pair) => pair[0])), median(pairs.flatMap((pair) => pair[1]))];
}
