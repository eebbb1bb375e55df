/** What the service keeps of workflows. Tasks and results are sealed, and of a credential it has only the SHA-256. */

import { ProtectedStepResult } from '@tarrowind/core/workflows/results/check-step-result.ts';
import { ChannelMember } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import { ChatParticipant, WorkerChatMessage } from '@tarrowind/shared/contracts/workflows/chats/worker-chat.ts';
import { ChildUsageReport } from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import {
  GrantedChildClaim,
  GrantReview,
  GrantTarget,
  LocalChildResult,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import {
  NativeChildDescriptor,
  NativeChildTarget,
} from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { DeviceEnvelope } from '@tarrowind/shared/contracts/workflows/device-envelope.ts';
import { ApprovalLifetime } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { z } from 'zod';
import { accountId, anyRecord, id, textOrNull, timestamp } from './columns.ts';

/** All that the service may learn of a result. */
export const SealedOutput = ProtectedStepResult.partial({ protected_result: true }).extend({
  native_local_result: LocalChildResult.optional(),
});
export type SealedOutput = z.output<typeof SealedOutput>;

export const workflowTables = {
  /** Beside the built-in ones. One without a project belongs to the whole account. */
  personas: z.strictObject({
    id,
    account_id: accountId,
    project_id: textOrNull,
    definition: PersonaDefinition,
    skill_snapshots: z.array(anyRecord).optional(),
  }),
  credentials: z.strictObject({
    id,
    account_id: accountId,
    user_id: z.string(),
    project_id: z.string(),
    node_id: z.string(),
    request_id: z.string(),
    approval_lifetime: ApprovalLifetime,
    token_hash: z.string(),
    expires_at: z.iso.datetime(),
    revoked_at: textOrNull,
  }),
  executors: z.strictObject({
    id,
    account_id: accountId,
    credential_id: z.string(),
    project_id: z.string(),
    node_id: z.string(),
    agent_id: z.string(),
    approval_id: z.string(),
    persona_id: z.string(),
    persona_revision: z.int(),
    capabilities: z.array(z.string()),
    expires_at: z.iso.datetime(),
  }),
  /** Each has one stage. Runs that share a flow may talk to each other. */
  runs: z.strictObject({
    id,
    account_id: accountId,
    project_id: z.string(),
    status: z.enum(['running', 'completed', 'failed', 'cancelled']).default('running'),
  }),
  handoffs: z.strictObject({
    id,
    run_id: z.string(),
    flow_id: id,
    stage_id: id,
    executor_id: z.string(),
    feature_id: textOrNull,
    step: WorkflowStep,
    /** Null until a granted child's parent has sent it. */
    input: anyRecord.nullable(),
    native_child: NativeChildDescriptor.optional(),
    native_grant_child: GrantedChildClaim.optional(),
    created_at: timestamp,
    claim_key: textOrNull,
    lease_id: textOrNull,
    lease_until: textOrNull,
    /** The end that each renewal key was told. */
    renewals: z.record(z.string(), z.string()).default({}),
    /** Set once a receipt was verified. */
    output: SealedOutput.nullable().default(null),
  }),
  /** Who was added to a flow's sealed chat. */
  flowMembers: z.strictObject({ id, flow_id: z.string(), member: ChannelMember }),
  flowWorkers: z.strictObject({ id, flow_id: z.string(), worker: ChatParticipant }),
  workerMessages: z.strictObject({ id, flow_id: z.string(), message: WorkerChatMessage }),
  /** The id is the policy's. One that was withdrawn before it was published has no offer. */
  childPolicies: z.strictObject({
    id,
    executor_id: z.string(),
    offer: GrantTarget.omit({ available: true, unavailable_reason: true }).nullable(),
    assignment: anyRecord.default({}),
    revoked_at: textOrNull,
  }),
  childGrants: z.strictObject({
    id,
    parent_handoff_id: z.string(),
    review: GrantReview,
    created_at: timestamp,
    expires_at: z.iso.datetime({ offset: true }),
    revoked_at: textOrNull,
  }),
  /** The id is the request's. Until it has ended, its status follows from its handoff. */
  grantedChildren: z.strictObject({
    id,
    parent_handoff_id: z.string(),
    grant_id: z.string(),
    handoff_id: z.string(),
    claim: GrantedChildClaim,
    ended: z.enum(['consumed', 'cancelled', 'stale', 'expired_unconsumed']).nullable().default(null),
    usage: ChildUsageReport.default({}),
  }),
  /** The id is the request's. */
  reviewedChildren: z.strictObject({
    id,
    parent_handoff_id: z.string(),
    target: NativeChildTarget,
    protected_request: DeviceEnvelope,
    status: z
      .enum(['pending_review', 'dispatched', 'relayed', 'consumed', 'cancelled', 'stale'])
      .default('pending_review'),
    handoff_id: textOrNull,
    protected_result: DeviceEnvelope.nullable().default(null),
  }),
};
