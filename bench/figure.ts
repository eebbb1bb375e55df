/**
 * What a suite hands to the runner. A suite measures and states its aims; only the runner judges and words them.
 * A file in `suites` exports `measure(): Promise<Figure[]>`, and gets a process and an empty home of its own.
 */
export type Figure = Ratio | Delay;

/** The least that the same job can cost, or the same job without the load: measured in the same run. */
export interface Reference {
  name: string;
  value: number;
}

/** The usual figure. A slow or busy machine moves both values, so their ratio says the same everywhere. */
export interface Ratio {
  name: string;
  unit: 'ms' | 'MB' | 'KB' | 'wakes' | 'requests' | 'processes' | 'files' | 'writes';
  value: number;
  reference: Reference;
  /** At most so many times the reference: 1 is "no more", 0 is "none". Without an aim a figure is only shown. */
  aim?: { times: number };
}

/** Only for what a person feels, whatever the machine: a stall, a key press. The median of its runs is judged. */
export interface Delay {
  name: string;
  runsMs: FiveRuns<number>;
  reference: Reference;
  aim?: { ms: number };
}

export type FiveRuns<Result> = [Result, Result, Result, Result, Result];
