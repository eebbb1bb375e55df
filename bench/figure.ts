/** One measured value beside its reference from the same run. */
export interface Figure {
  name: string;
  unit: 'ms' | 'MB' | 'KB' | 'ms/MB' | 'wakes' | 'requests';
  value: number;
  reference: { name: string; value: number };
  /** What the value should meet, in words ("at most 1.3 times"), and whether it did. */
  aim?: { text: string; met: boolean };
}

/** The value below which the given share of the samples lies: 0.5 for the median. */
export function percentile(samples: readonly number[], share: number): number {
  const sorted = samples.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(share * sorted.length))]!;
}

export function median(samples: readonly number[]): number {
  return percentile(samples, 0.5);
}

/** The milliseconds that each of `times` runs of the work took, one after another. */
export async function timeEach(times: number, work: (run: number) => unknown): Promise<number[]> {
  const samples: number[] = [];
  for (let run = 0; run < times; run++) {
    const start = performance.now();
    await work(run);
    samples.push(performance.now() - start);
  }
  return samples;
}
