/** How far the handoffs of a role have come, and why one stopped. */
import { z } from 'zod';
import { int, list, OffsetTimestamp, open, text, Uuid, word } from '../../fields.ts';

export const RUNNING_PHASES = [
  'claiming',
  'waiting_capacity',
  'waiting_permission',
  'authorizing',
  'executing',
] as const;
export const ENDED_PHASES = [
  'checking',
  'reporting',
  'completed',
  'delivery_pending',
  'needs_attention',
  'interrupted',
] as const;

const Limit = word('turns', 'tokens', 'cost', 'repeated_steps', 'time', 'context_window', 'output');
const AccessDetail = z.enum(['signed_out', 'access_revoked', 'project_boundary', 'session_closed']);

/** Why a task stopped; a limit stands only beside "guard_limit", a detail only beside "access_changed". */
export const StopCause = open({
  reason: word(
    'usage_unconfirmed',
    'context_changed',
    'endpoint_unavailable',
    'guard_limit',
    'access_changed',
    'model_reply_unreadable',
    'turn_not_saved',
    'tool_call_invalid',
  ),
  limit: Limit.optional().catch(undefined),
  detail: AccessDetail.optional().catch(undefined),
}).transform(({ reason, limit, detail }) => ({
  reason,
  ...(reason === 'guard_limit' && limit && { limit }),
  ...(reason === 'access_changed' && detail && { detail }),
}));
export type StopCause = z.output<typeof StopCause>;

export const ActivityNotice = open({
  kind: word('budget_warning', 'limit_reached', 'delegation_refused', 'repeated_steps', 'lease_lost', 'capacity_wait'),
  limit: Limit.optional(),
  count: int(0, 1_000_000).optional(),
  percent: int(0, 100).optional(),
  at: OffsetTimestamp,
});
export type ActivityNotice = z.output<typeof ActivityNotice>;

const CheckCount = int(0, 32);

/** How far one handoff has come. */
export const WorkflowActivity = open({
  handoffId: Uuid,
  runId: Uuid.nullable(),
  task: open({ agentId: Uuid, runId: Uuid }).optional(),
  conversation: open({ approvalId: Uuid, name: text(1, 200) }).optional(),
  phase: z.enum([...RUNNING_PHASES, ...ENDED_PHASES]),
  needsLocalApproval: z.boolean().optional(),
  attentionReason: word(
    'permission_wait_expired',
    'lease_lost',
    'usage_unconfirmed',
    'context_changed',
    'endpoint_unavailable',
    'guard_limit',
    'stopped',
  ).optional(),
  stopCause: StopCause.optional(),
  notices: list(ActivityNotice, 0, 8).optional(),
  updatedAt: OffsetTimestamp,
  guardCheckedAt: OffsetTimestamp.nullable(),
  leaseExpiresAt: OffsetTimestamp.nullable(),
  checks: open({ total: CheckCount, passed: CheckCount, failed: CheckCount, notRun: CheckCount })
    .refine(
      (checks) => checks.passed + checks.failed + checks.notRun <= checks.total,
      'Observed checks cannot exceed required checks',
    )
    .nullable(),
})
  .refine(
    ({ attentionReason, phase }) =>
      !attentionReason || phase === 'needs_attention' || (phase === 'interrupted' && attentionReason === 'stopped'),
    'Attention reasons describe only an observed attention state or an observed stop',
  )
  .refine(
    ({ stopCause, phase }) => !stopCause || ENDED_PHASES.some((ended) => ended === phase),
    'A stop cause describes only a task that has already ended',
  );
export type WorkflowActivity = z.output<typeof WorkflowActivity>;
