/** What an executor sends the service and is answered: registration, inbox, claim, lease and result. */
import { z } from 'zod';
import { AnyMap, closed, int, list, open, text, Uuid } from '../../fields.ts';
import { GrantedChildClaim } from '../children/grants.ts';
import { NativeChildDescriptor } from '../children/reviewed-children.ts';
import { WorkflowStep } from '../steps/steps.ts';
import { Identifier } from '../vocabulary.ts';
import { ExecutorResultReceipt } from './step-results.ts';

export const ExecutorRegistration = closed({
  project_id: Uuid,
  persona_id: text(1, Infinity),
  persona_revision: int(1),
  capabilities: list(z.string()),
  enabled: z.boolean().optional(),
  ttl_seconds: int(60, 3600).optional(),
  node_id: Uuid.optional(),
  native_agent: closed({ agent_id: Uuid, approval_id: Uuid }).optional(),
});
export type ExecutorRegistration = z.output<typeof ExecutorRegistration>;

/** Unlike the first registration, it bounds the count and the form of the capabilities. */
export const ExecutorRenewal = closed({
  operation: z.literal('renew'),
  executor_id: Uuid,
  project_id: Uuid,
  persona_id: text(1, 100),
  persona_revision: int(1),
  capabilities: list(Identifier, 0, 32),
  ttl_seconds: int(60, 3600),
});
export type ExecutorRenewal = z.output<typeof ExecutorRenewal>;

export const RegisteredExecutor = open({ id: Uuid, expires_at: z.string() });
export type RegisteredExecutor = z.output<typeof RegisteredExecutor>;

export const InboxHandoff = open({
  id: Uuid,
  run_id: Uuid,
  persona_id: z.string(),
  persona_revision: int(1),
  created_at: z.string(),
  executor_id: Uuid.optional(),
  project_id: Uuid.optional(),
});
export type InboxHandoff = z.output<typeof InboxHandoff>;

export const Inbox = open({ handoffs: list(InboxHandoff) });
export type Inbox = z.output<typeof Inbox>;

export const HandoffClaim = closed({ claim_key: Uuid });
export type HandoffClaim = z.output<typeof HandoffClaim>;

export const ClaimedHandoff = open({
  id: Uuid,
  run_id: Uuid,
  project_id: Uuid,
  executor_id: Uuid.optional(),
  feature_id: Uuid.nullish(),
  native_child: NativeChildDescriptor.optional(),
  native_grant_child: GrantedChildClaim.optional(),
  native_grant_parent: z.boolean().optional(),
  lease_id: Uuid,
  lease_until: z.string(),
  persona_id: z.string(),
  persona_revision: z.int(),
  step: WorkflowStep,
  input: AnyMap,
});
export type ClaimedHandoff = z.output<typeof ClaimedHandoff>;

export const LeaseRenewal = closed({ lease_id: Uuid, renewal_key: Uuid });
export type LeaseRenewal = z.output<typeof LeaseRenewal>;

export const RenewedLease = open({ id: Uuid, lease_id: Uuid, lease_until: z.string() });
export type RenewedLease = z.output<typeof RenewedLease>;

/** Asks who is in the chat of the handoff's flow, or of its grant. */
export const ChannelRequest = closed({ lease_id: Uuid });
export type ChannelRequest = z.output<typeof ChannelRequest>;

export const ResultDelivery = closed({ lease_id: Uuid, receipt: ExecutorResultReceipt });
export type ResultDelivery = z.output<typeof ResultDelivery>;

export const DeliveredResult = open({ id: Uuid, status: z.literal('completed') });
export type DeliveredResult = z.output<typeof DeliveredResult>;
