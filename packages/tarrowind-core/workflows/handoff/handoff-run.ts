import type { WorkflowOwnershipLease } from '../../agent/service/workflow/saved-stages.ts';
import type { HandoffRunnerOptions } from './options.ts';
import type { EnteredRecord } from './record.ts';
import type { ActivityReports } from './report.ts';

/** One run of a handoff, as each of its steps needs it. */
export interface HandoffRun {
  options: HandoffRunnerOptions;
  handoffId: string;
  record: EnteredRecord;
  activity: ActivityReports;
  owner: WorkflowOwnershipLease | undefined;
  /** Fires at a stop, and when the lease is lost. */
  signal: AbortSignal;
}

export type HandoffOutcome = { handoffId: string } & (
  | { status: 'completed'; passed: boolean }
  | { status: 'needs_attention' | 'waiting_capacity' }
);

/** This process still owns the handoff, and the role still stands. */
export async function assertEntitled({ owner, options }: HandoffRun): Promise<void> {
  await owner?.assertOwned();
  await options.revalidate();
}
