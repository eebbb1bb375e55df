/** How an agent acts in an outside system: the adapter's operations, the plan, its approval and the receipt. */
import { z } from 'zod';
import {
  BoundedId,
  BoundedUrl,
  CONTEXT_PROTOCOL_VERSION,
  closed,
  int,
  JsonObject,
  JsonValue,
  list,
  mapOf,
  NamespacedId,
  OffsetTimestamp,
  refuse,
  SafeCount,
  Sha256Digest,
  text,
  Uuid,
} from '../../contracts/fields.ts';
import { ContextManifest, ContextPrincipal } from './manifest.ts';

/**
 * The operation and the plan share both lists, so a value added here is accepted in both records.
 * The refinement below treats every effect but 'read' as a write, and would do so with a new one.
 */
const Effect = z.enum(['read', 'internal_write', 'external_write']);
const Risk = z.enum(['low', 'medium', 'high']);

/**
 * A time-out outside 10 to 300,000 is refused, not moved to the nearest bound; one that is left
 * out becomes 30,000. The refinement passes 'read' at once and looks at `idempotency` for the
 * rest: 'internal_write' with 'none' is refused at that field, with 'supported' it passes.
 */
export const ActionOperationSpec = closed({
  description: text(1, 1024),
  input_schema: JsonObject,
  output_schema: JsonObject,
  effect: Effect,
  risk: Risk,
  required_scopes: list(NamespacedId, 0, 128).default([]),
  approval: z.enum(['none', 'user', 'admin']),
  idempotency: z.enum(['required', 'supported', 'none']),
  allowed_context_types: list(NamespacedId, 1, 64),
  timeout_ms: int(10, 300_000).default(30_000),
  max_cost_microunits: SafeCount.optional(),
}).refine(({ effect, idempotency }) => effect === 'read' || idempotency !== 'none', {
  path: ['idempotency'],
  message: 'write operations must support idempotency',
});
/**
 * The type of a parsed value, with the defaults filled in: `required_scopes` and `timeout_ms` are
 * present here, though the input may omit them. It shares its name with the schema, so one import
 * gives both.
 */
export type ActionOperationSpec = z.output<typeof ActionOperationSpec>;

/**
 * The keys of `operations` are the operations' names and must be namespaced ids themselves. A map
 * without entries would pass as a map, hence the extra check.
 */
export const ActionAdapterDescriptor = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: NamespacedId,
  implementation_version: text(1, 128),
  display_name: text(1, 128),
  credential_binding_types: list(NamespacedId, 0, 64).default([]),
  operations: mapOf(NamespacedId, ActionOperationSpec).refine(
    (operations) => Object.keys(operations).length > 0,
    'an action adapter must declare at least one operation',
  ),
});
export type ActionAdapterDescriptor = z.output<typeof ActionAdapterDescriptor>;

/**
 * Carries the whole manifest beside its hash, whereas the plan and the approval keep the hash
 * alone. `input` has to be there, though null will do.
 */
export const ActionPlanRequest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  request_id: BoundedId,
  principal: ContextPrincipal,
  context_manifest: ContextManifest,
  context_manifest_hash: Sha256Digest,
  action_id: BoundedId,
  action_revision: BoundedId,
  action_metadata_hash: Sha256Digest,
  adapter_id: NamespacedId,
  operation: NamespacedId,
  input: JsonValue,
  idempotency_key: text(1, 1024).optional(),
  credential_binding_id: BoundedId.optional(),
});
export type ActionPlanRequest = z.output<typeof ActionPlanRequest>;

/**
 * Reads as "if approved, then both": another state passes at once, and 'approved' with a name but
 * no time is refused. The refinement gives no path, so the refusal lands on the approval as a
 * whole and not on the missing field.
 */
const PlanApproval = closed({
  state: z.enum(['not_required', 'required', 'approved']),
  approved_by: BoundedId.optional(),
  approved_at: OffsetTimestamp.optional(),
  policy_revision: text(1, 256),
}).refine(
  ({ state, approved_by, approved_at }) =>
    state !== 'approved' || (approved_by !== undefined && approved_at !== undefined),
  'approved actions require approved_by and approved_at',
);

/** Binds the exact revision of the action, its input and the manifest by their digests. */
export const ActionPlan = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  plan_id: Sha256Digest,
  adapter_id: NamespacedId,
  adapter_version: text(1, 128),
  operation: NamespacedId,
  account_id: Uuid,
  action_id: BoundedId,
  action_revision: BoundedId,
  action_metadata_hash: Sha256Digest,
  project_id: BoundedId.optional(),
  thought_id: BoundedId.optional(),
  context_manifest_hash: Sha256Digest,
  input: JsonValue,
  input_hash: Sha256Digest,
  idempotency_key: text(1, 1024).optional(),
  credential_binding_id: BoundedId.optional(),
  effect: Effect,
  risk: Risk,
  approval: PlanApproval,
  /** What the action will do, for the person who approves it. */
  preview: text(1, 16_000),
  prepared_at: OffsetTimestamp,
  expires_at: OffsetTimestamp,
});
export type ActionPlan = z.output<typeof ActionPlan>;

/** A rejection is recorded with the same fields. */
export const ActionApproval = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  execution_id: BoundedId,
  plan_id: Sha256Digest,
  decision: z.enum(['approved', 'rejected']),
  approved_by: BoundedId,
  approved_at: OffsetTimestamp,
  context_manifest_hash: Sha256Digest,
  action_revision: BoundedId,
  action_metadata_hash: Sha256Digest,
  adapter_version: text(1, 128),
  policy_revision: text(1, 256),
});
export type ActionApproval = z.output<typeof ActionApproval>;

/**
 * `reversible` has no default, so whoever reports an effect has to say whether it can be undone.
 * The id and the address may be left out.
 */
const ExecutionEffect = closed({
  type: NamespacedId,
  external_id: BoundedId.optional(),
  canonical_uri: BoundedUrl.optional(),
  reversible: z.boolean(),
});

/**
 * A receipt exists only for something that was tried, so `attempts` starts at 1. Left out,
 * `replayed` reads as false and both lists as empty; `output` and its hash simply stay absent.
 */
export const ActionExecutionReceipt = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  execution_id: BoundedId,
  plan_id: Sha256Digest,
  adapter_id: NamespacedId,
  adapter_version: text(1, 128),
  operation: NamespacedId,
  status: z.enum(['succeeded', 'failed', 'indeterminate', 'compensated']),
  started_at: OffsetTimestamp,
  completed_at: OffsetTimestamp,
  attempts: int(1),
  /** The audit record that was written before the effect. */
  pre_effect_audit_id: BoundedId,
  replayed: z.boolean().default(false),
  output: JsonValue.optional(),
  output_hash: Sha256Digest.optional(),
  effects: list(ExecutionEffect, 0, 1000).default([]),
  evidence_ids: list(BoundedId, 0, 10_000).default([]),
  error_code: NamespacedId.optional(),
  error: text(1, 4096).optional(),
}).superRefine(({ status, error_code }, context) => {
  // 'succeeded' and 'compensated' need no code, but may carry one. The sentence in `error` stays
  // optional even for a failure, so readers can count on the code alone.
  if ((status === 'failed' || status === 'indeterminate') && error_code === undefined) {
    // The message depends on the record's own status, which a fixed message could not do: 'failed'
    // gives "failed receipts require error_code".
    refuse(context, ['error_code'], `${status} receipts require error_code`);
  }
});
export type ActionExecutionReceipt = z.output<typeof ActionExecutionReceipt>;
