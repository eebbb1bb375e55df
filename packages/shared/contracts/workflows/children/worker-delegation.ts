/** Children that are registered workers outside the app. */
import { z } from 'zod';
import { closed, int, list, oneOf, open, text, trimmedText, Uuid } from '../../fields.ts';
import { ExecutionStatus } from '../vocabulary.ts';

export const DelegationTarget = closed({
  kind: z.literal('registered_worker'),
  executor_id: Uuid,
  persona_id: text(1, 100),
  persona_revision: int(1),
});
export type DelegationTarget = z.output<typeof DelegationTarget>;

export const WorkerDelegationAction = oneOf(
  'action',
  {
    list: {},
    request: { request_id: Uuid, target: DelegationTarget, task: trimmedText(1, 8000) },
    cancel: { request_id: Uuid },
  },
  { lease_id: Uuid },
);
export type WorkerDelegationAction = z.output<typeof WorkerDelegationAction>;

export const ChildReport = closed({
  handoff_id: Uuid,
  executor_id: Uuid,
  workflow_run_id: Uuid,
  text: text(0, 32_000),
  checks: list(text(0, 1000), 0, 64),
  passed: z.boolean(),
  execution_status: ExecutionStatus,
  provenance: z.literal('executor_reported'),
});
export type ChildReport = z.output<typeof ChildReport>;

export const WorkerDelegationRequest = open({
  id: Uuid,
  parent_handoff_id: Uuid,
  parent_stage_id: Uuid,
  parent_stage_attempt: int(1),
  target: DelegationTarget,
  task: text(1, 8000),
  status: z.enum(['pending_review', 'dispatched', 'cancelled', 'stale']),
  child_workflow_run_id: Uuid.nullable(),
  child_transport_status: text(0, 100).nullable(),
  child_status: z.enum(['pending', 'accepted', 'completed']).nullable(),
  child_report: ChildReport.nullable(),
  created_at: z.string(),
  accounting: z.literal('original_assignment'),
  usage_coverage: z.literal('unknown'),
});
export type WorkerDelegationRequest = z.output<typeof WorkerDelegationRequest>;

export const WorkerDelegationListing = open({
  flow_id: Uuid,
  project_id: Uuid,
  targets: list(DelegationTarget, 0, 100),
  requests: list(WorkerDelegationRequest, 0, 100),
  admission: z.enum(['human_review_required', 'bounded_grant']),
  parent_grant: open({
    id: Uuid,
    status: z.enum(['active', 'expired', 'revoked', 'unavailable']),
    expires_at: z.string(),
    targets: list(DelegationTarget, 0, 8),
    max_children: int(1, 8),
    max_concurrent: int(1, 4),
    admitted_children: int(0, 8),
    active_children: int(0, 8),
    remaining_children: int(0, 8),
    available_slots: int(0, 4),
    cost_policy: z.literal('external_unknown'),
  }).nullish(),
});
export type WorkerDelegationListing = z.output<typeof WorkerDelegationListing>;
