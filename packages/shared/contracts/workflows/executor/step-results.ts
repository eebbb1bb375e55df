/** What an executor reports of a step that it ran. */
import { z } from 'zod';
import { closed, int, list, passing, Sha256Hex, text, Uuid } from '../../fields.ts';
import { StepReceipt } from '../steps/steps.ts';
import { CheckStatus, EpochMilliseconds, ExecutionStatus } from '../vocabulary.ts';

export const ExecutorResultReceipt = StepReceipt.pick({ citations: true }).extend({
  output: passing({ text: text(0, 32_000), passed: z.boolean(), checks: list(text(0, 1000), 0, 64) }),
});
export type ExecutorResultReceipt = z.output<typeof ExecutorResultReceipt>;

/** What an executor observed, its checks named by their text. */
export const ObservedChecks = passing({
  execution_status: ExecutionStatus,
  passed: z.boolean(),
  check_results: list(closed({ check: text(1, 1000), status: CheckStatus, evidence_ids: list(Uuid, 0, 32) }), 0, 64),
});
export type ObservedChecks = z.output<typeof ObservedChecks>;

/** Ties a protected result to the approval, assignment and checks behind it. */
export const HostEvidence = closed({
  version: z.literal(1),
  source: z.literal('protected_tarrowind'),
  account_id: Uuid,
  project_id: Uuid,
  node_id: Uuid,
  node_epoch: int(1),
  workflow_run_id: Uuid,
  handoff_id: Uuid,
  lease_id: Uuid,
  approval_id: Uuid,
  approval_digest: Sha256Hex,
  assignment_digest: Sha256Hex,
  result_envelope_digest: Sha256Hex,
  check_results_digest: Sha256Hex,
  recorded_at: EpochMilliseconds,
  can_execute: z.literal(false),
  financial_settlement: z.literal(false),
});
export type HostEvidence = z.output<typeof HostEvidence>;
