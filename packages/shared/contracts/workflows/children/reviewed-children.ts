/** Children on a paired device or on this one, each of which a person reviews before it starts. */
import { z } from 'zod';
import { AnyMap, closed, int, list, oneOf, open, Sha256Hex, text, trimmedText, Uuid } from '../../fields.ts';
import { DeviceEnvelope } from '../device-envelope.ts';

const node = {
  node_id: Uuid,
  node_epoch: int(1),
  executor_id: Uuid,
  persona_id: text(1, 100),
  persona_revision: int(1),
};

export const NativeChildTarget = oneOf(
  'kind',
  {
    paired_native: {},
    same_host_native: { agent_id: Uuid, approval_id: Uuid, parent_agent_id: Uuid, parent_approval_id: Uuid },
  },
  node,
);
export type NativeChildTarget = z.output<typeof NativeChildTarget>;

/** What a child's claimed handoff says of the request behind it. */
export const NativeChildDescriptor = closed({
  requestId: Uuid,
  parentHandoffId: Uuid,
  agentId: Uuid,
  approvalId: Uuid,
  privateResult: z.literal('human_only').optional(),
  taskHash: Sha256Hex.optional(),
  sameHost: closed({ parentAgentId: Uuid, parentApprovalId: Uuid }).optional(),
}).refine(
  (child) => (child.privateResult ? child.taskHash && !child.sameHost : !child.taskHash),
  'Exact private child descriptor required',
);
export type NativeChildDescriptor = z.output<typeof NativeChildDescriptor>;

export const NativeChildAction = oneOf(
  'action',
  {
    list: {},
    request: { id: Uuid, target: NativeChildTarget, protected_request: DeviceEnvelope },
    consume: { id: Uuid, source_result_hash: Sha256Hex },
  },
  { lease_id: Uuid },
);
export type NativeChildAction = z.output<typeof NativeChildAction>;

export const NativeChildRequest = open({
  id: Uuid,
  parent_handoff_id: Uuid,
  parent_workflow_run_id: Uuid,
  parent_stage_id: Uuid,
  parent_stage_attempt: int(1),
  parent_node_id: Uuid,
  parent_node_epoch: int(1),
  reviewer_device_id: Uuid,
  reviewer_device_epoch: int(1),
  target: NativeChildTarget,
  protected_request: DeviceEnvelope,
  status: z.enum(['pending_review', 'dispatched', 'relayed', 'consumed', 'cancelled', 'stale']),
  review: closed({ agent_id: Uuid, approval_id: Uuid, request_id: Uuid, assignment: AnyMap }).nullable(),
  child_assignment_id: Uuid.nullable(),
  child_workflow_run_id: Uuid.nullable(),
  child_handoff_id: Uuid.nullable(),
  child_step_id: z.string().nullable(),
  input_ready: z.boolean(),
  child_status: z.string().nullable(),
  child_result_hash: Sha256Hex.nullable(),
  child_protected_result: DeviceEnvelope.nullable(),
  protected_result: DeviceEnvelope.nullable(),
  source_result_hash: Sha256Hex.nullable(),
});
export type NativeChildRequest = z.output<typeof NativeChildRequest>;

export const NativeChildListing = open({
  flow_id: Uuid,
  project_id: Uuid,
  targets: list(NativeChildTarget, 0, 100),
  requests: list(NativeChildRequest, 0, 100),
  admission: z.literal('per_child_human_review'),
});
export type NativeChildListing = z.output<typeof NativeChildListing>;

/** A child whose result only a person reads. */
export const PrivateChildTarget = closed({
  version: z.literal(1),
  kind: z.literal('worker_native_private'),
  ...node,
  result_mode: z.literal('human_only'),
});
export type PrivateChildTarget = z.output<typeof PrivateChildTarget>;

export const PrivateChildAction = oneOf(
  'action',
  {
    list: {},
    request: { request_id: Uuid, target: PrivateChildTarget, task: trimmedText(1, 8000) },
  },
  { lease_id: Uuid },
);
export type PrivateChildAction = z.output<typeof PrivateChildAction>;

export const PrivateChildRequest = closed({
  id: Uuid,
  parent_handoff_id: Uuid,
  parent_stage_id: Uuid,
  parent_stage_attempt: int(1),
  target: PrivateChildTarget,
  status: z.enum(['pending_review', 'dispatched', 'awaiting_human', 'acknowledged', 'cancelled', 'stale']),
});
export type PrivateChildRequest = z.output<typeof PrivateChildRequest>;

export const PrivateChildListing = closed({
  flow_id: Uuid,
  project_id: Uuid,
  targets: list(PrivateChildTarget, 0, 100),
  requests: list(PrivateChildRequest, 0, 100),
  admission: z.literal('per_child_human_review'),
  result_mode: z.literal('human_only'),
  acceptance: z.literal('parent_stage_unaccepted'),
});
export type PrivateChildListing = z.output<typeof PrivateChildListing>;
