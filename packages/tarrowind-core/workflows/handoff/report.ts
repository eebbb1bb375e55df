/*
 * Keeps the last progress report of one handoff and sends a copy of each new one to the onProgress
 * of the options. Changes are laid over that report, so a caller names only what is new. A stored
 * record is turned into such changes as well, while a new list of notices is only worked out and
 * has to be passed back in a report.
 */
import {
  type ActivityNotice,
  ENDED_PHASES,
  type WorkflowActivity,
} from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import type { CheckStatus } from '@tarrowind/shared/contracts/workflows/vocabulary.ts';
import { MAX_NOTICES } from '../results/run-progress.ts';
import { type HandoffRunnerOptions, timeOn } from './options.ts';
import type { HandoffRecord } from './record.ts';

type Phase = WorkflowActivity['phase'];

/** Tells how far one handoff has come. Each report is the last one with what has changed. */
export class ActivityReports {
  readonly #options: HandoffRunnerOptions;
  #last: WorkflowActivity;

  constructor(options: HandoffRunnerOptions, handoffId: string) {
    this.#options = options;
    this.#last = {
      handoffId,
      runId: null,
      phase: 'claiming',
      guardCheckedAt: null,
      leaseExpiresAt: null,
      checks: null,
      updatedAt: this.now(),
    };
  }

  report(changes: Partial<WorkflowActivity>): void {
    // Taken out here and put back below only where they fit, so a reason or cause does not outlive
    // its phase. The time comes last, so no change can override it.
    const { attentionReason, stopCause, notices, ...rest } = { ...this.#last, ...changes, updatedAt: this.now() };
    // An interrupted handoff keeps only the reason 'stopped'; 'lease_lost' would be dropped there.
    const hasReason =
      rest.phase === 'needs_attention' || (rest.phase === 'interrupted' && attentionReason === 'stopped');
    this.#last = {
      ...rest,
      ...(attentionReason && hasReason && { attentionReason }),
      ...(stopCause && ENDED_PHASES.some((ended) => ended === rest.phase) && { stopCause }),
      ...(notices?.length && { notices }),
    };
    // A listener that alters its copy does not alter the next report.
    this.#options.onProgress(structuredClone(this.#last));
  }

  /** All that a record with a receipt can tell, also to a run that did not execute it. */
  reportReceipt(
    { receipt, nativeGrant, clientRequestId, leaseUntil, stopCause, notices }: HandoffRecord,
    phase: Phase,
  ): void {
    const output = receipt?.output;
    // An undefined stopCause or notices still overwrites what an earlier report held.
    this.report({
      phase,
      runId: output?.protected_result?.runId ?? nativeGrant?.runId ?? null,
      task: { agentId: this.#options.namedAgentId, runId: clientRequestId },
      leaseExpiresAt: leaseUntil === undefined ? null : new Date(leaseUntil).toISOString(),
      checks: output
        ? checkCounts(
            output.required_checks_count,
            output.check_results.map(({ status }) => status),
          )
        : null,
      stopCause,
      notices,
    });
  }

  /** The last report's notices, with a new one in place of those of its kind. */
  noticesWith(kind: ActivityNotice['kind']): ActivityNotice[] {
    // When the list is too long, the oldest notices go first.
    return [...(this.#last.notices ?? []).filter((notice) => notice.kind !== kind), { kind, at: this.now() }].slice(
      -MAX_NOTICES,
    );
  }

  now(): string {
    return new Date(timeOn(this.#options)).toISOString();
  }
}

export function checkCounts(total: number, statuses: readonly CheckStatus[]): NonNullable<WorkflowActivity['checks']> {
  // A status other than these three is counted nowhere, so the counts may add up to less than the
  // total.
  const count = (wanted: CheckStatus) => statuses.filter((status) => status === wanted).length;
  return { total, passed: count('passed'), failed: count('failed'), notRun: count('not_run') };
}
