import type { TurnReport } from '../../run-loop/outcomes.ts';
import type { NativeRun } from '../run/run.ts';

/** The polls of a running task add these up again and again, and must not go to the disk for it. */
const known = new WeakMap<NativeRun, Map<string, TurnReport>>();

/** The report under an artifact's key, unless it is missing or not this run's. */
export async function turnReport(run: NativeRun, key: string): Promise<TurnReport | undefined> {
  const report = known.get(run)?.get(key) ?? (await run.store.read<TurnReport>(key));
  if (!report) return undefined;
  if (!known.get(run)?.has(key)) noteTurnReport(run, key, report);
  const isOwn =
    key === `invocation:${report.id}` && run.childIds.includes(report.runId) && report.parentRunId === run.snapshot.id;
  return isOwn ? report : undefined;
}

/** For whoever has written one. */
export function noteTurnReport(run: NativeRun, key: string, report: TurnReport): void {
  known.set(run, (known.get(run) ?? new Map()).set(key, report));
}
