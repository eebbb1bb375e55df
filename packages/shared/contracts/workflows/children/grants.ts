/** A person's standing permission for a parent to start children, and the children started under it. */
import { z } from 'zod';
import { closed, int, list, OffsetTimestamp, oneOf, Sha256Hex, text, trimmedText, Uuid } from '../../fields.ts';
import { DeviceEnvelope } from '../device-envelope.ts';
import { ExecutionStatus } from '../vocabulary.ts';
import { ChildUsageReport, DelegationBudgetDraft, DelegationBudgetState } from './delegation-budget.ts';
import { HandoffPeer, Label, PublishedPolicy } from './recipient-policies.ts';

/** An executor whose role can be a grant's parent registers with it. */
export const DELEGATION_BUDGET_CAPABILITY = 'native_grant_delegation_budget_v1';

const availability = { available: z.boolean(), unavailable_reason: text(0, 300).nullable() };

/** A published policy, offered to a grant. */
export const GrantTarget = closed({
  policy: PublishedPolicy,
  policy_digest: Sha256Hex,
  agent_label: Label,
  device_label: Label,
  persona_label: Label,
  runtime_label: Label,
  ...availability,
});
export type GrantTarget = z.output<typeof GrantTarget>;

const ReviewedParent = closed({
  handoff_id: Uuid,
  workflow_run_id: Uuid,
  stage_id: Uuid,
  stage_attempt: int(1),
  lease_id: Uuid,
  peer: HandoffPeer,
  configuration_digest: Sha256Hex,
  agent_label: Label,
  device_label: Label,
  persona_label: Label,
  ...availability,
});

/** A handoff that may be given a grant. */
export const GrantParent = ReviewedParent.extend({
  delegation_budget_supported: z.boolean().optional(),
  targets: list(GrantTarget, 0, 100),
});
export type GrantParent = z.output<typeof GrantParent>;

export const GrantDraft = closed({
  parent_handoff_id: Uuid,
  target_policy_ids: list(Uuid, 1, 8),
  task_purpose: trimmedText(1, 1000),
  max_children: int(1, 8),
  max_concurrent: int(1, 4),
  minutes: int(1, 60),
  max_result_bytes: int(1, 32_000),
  delegation_budget: DelegationBudgetDraft.optional(),
});
export type GrantDraft = z.output<typeof GrantDraft>;

export const GrantReview = closed({
  draft: GrantDraft,
  review_digest: Sha256Hex,
  parent: ReviewedParent,
  targets: list(GrantTarget, 1, 8),
  expiry_effect: z.literal('stops_admission_and_running_child_authority'),
  acceptance: z.literal('parent_stage_unaccepted'),
});
export type GrantReview = z.output<typeof GrantReview>;

/** A person's permission for one parent to start up to eight children. */
export const Grant = closed({
  id: Uuid,
  parent_handoff_id: Uuid,
  review_digest: Sha256Hex,
  review: GrantReview,
  created_at: OffsetTimestamp,
  expires_at: OffsetTimestamp,
  revoked_at: OffsetTimestamp.nullable(),
  children_reserved: int(0, 8),
  children_active: int(0, 8),
  available_policy_ids: list(Uuid, 0, 8).default([]),
  delegation: DelegationBudgetState.optional(),
});
export type Grant = z.output<typeof Grant>;

export const GrantedChildClaim = closed({
  version: z.literal(1),
  request_id: Uuid,
  grant_id: Uuid,
  parent_handoff_id: Uuid,
  parent_lease_id: Uuid,
  policy: PublishedPolicy,
  policy_digest: Sha256Hex,
  task_hash: Sha256Hex,
  max_result_bytes: int(1, 32_000),
  expires_at: OffsetTimestamp,
});
export type GrantedChildClaim = z.output<typeof GrantedChildClaim>;

/** With `LocalChildResult`, it stands for the sealed envelope when the child runs on the parent's own device. */
export const LocalChildInput = closed({ version: z.literal(1), request_id: Uuid, task_hash: Sha256Hex });
export type LocalChildInput = z.output<typeof LocalChildInput>;

export const LocalChildResult = closed({ version: z.literal(1), request_id: Uuid, result_hash: Sha256Hex });
export type LocalChildResult = z.output<typeof LocalChildResult>;

export const GrantedChildAction = oneOf(
  'action',
  {
    list: {},
    request: { id: Uuid, grant_id: Uuid, policy_id: Uuid, policy_digest: Sha256Hex, task_hash: Sha256Hex },
    input: { id: Uuid, protected_input: DeviceEnvelope.optional(), local_input: LocalChildInput.optional() },
    consume: { id: Uuid, source_result_hash: Sha256Hex, usage: ChildUsageReport.optional() },
    stop_all: {},
    expire: { id: Uuid },
  },
  { lease_id: Uuid },
).refine(
  (action) => action.action !== 'input' || !action.protected_input !== !action.local_input,
  'Choose exactly one protected native input transport.',
);
export type GrantedChildAction = z.output<typeof GrantedChildAction>;

export const GrantedChildRequest = closed({
  claim: GrantedChildClaim,
  id: Uuid,
  grant_id: Uuid,
  policy_id: Uuid,
  policy_digest: Sha256Hex,
  task_hash: Sha256Hex,
  status: z.enum(['reserved', 'dispatched', 'completed', 'consumed', 'cancelled', 'stale', 'expired_unconsumed']),
  parent_handoff_id: Uuid,
  child_workflow_run_id: Uuid.nullable(),
  child_handoff_id: Uuid.nullable(),
  child_step_id: z.string().nullable(),
  input_ready: z.boolean(),
  source_result_hash: Sha256Hex.nullable(),
  protected_result: DeviceEnvelope.nullable(),
  local_result: LocalChildResult.nullable(),
  execution_status: ExecutionStatus.nullish(),
});
export type GrantedChildRequest = z.output<typeof GrantedChildRequest>;

export const GrantedChildrenListing = closed({
  flow_id: Uuid,
  project_id: Uuid,
  grants: list(Grant, 0, 100),
  requests: list(GrantedChildRequest, 0, 100),
  admission: z.literal('bounded_parent_native_grant'),
  acceptance: z.literal('parent_stage_unaccepted'),
});
export type GrantedChildrenListing = z.output<typeof GrantedChildrenListing>;
