/** How far the handoffs of a role have come, and why one stopped. */
import { z } from 'zod';
import { int, list, OffsetTimestamp, open, text, Uuid, word } from '../../fields.ts';

/**
 * With ENDED_PHASES these form the full set of phases that WorkflowActivity takes. A stop cause
 * beside one of these is refused.
 */
export const RUNNING_PHASES = [
  'claiming',
  'waiting_capacity',
  'waiting_permission',
  'authorizing',
  'executing',
] as const;
/**
 * stopFitsPhase takes a phase for ended exactly when it stands here, "checking" and "reporting"
 * included. Adding a phase to this list therefore also lets it carry a stop cause.
 */
export const ENDED_PHASES = [
  'checking',
  'reporting',
  'completed',
  'delivery_pending',
  'needs_attention',
  'interrupted',
] as const;

export const GUARD_LIMITS = ['turns', 'tokens', 'cost', 'repeated_steps', 'time', 'context_window', 'output'] as const;
/**
 * StopCause matches these exactly and drops a detail it doesn't know, whereas an unknown limit is
 * kept as "unrecognized".
 */
export const ACCESS_CHANGES = ['signed_out', 'access_revoked', 'project_boundary', 'session_closed'] as const;
export const STOP_REASONS = [
  'usage_unconfirmed',
  'context_changed',
  'endpoint_unavailable',
  'guard_limit',
  'access_changed',
  'model_reply_unreadable',
  'turn_not_saved',
  'tool_call_invalid',
] as const;
export const NOTICE_KINDS = [
  'budget_warning',
  'limit_reached',
  'delegation_refused',
  'repeated_steps',
  'lease_lost',
  'capacity_wait',
] as const;
export const ATTENTION_REASONS = [
  'permission_wait_expired',
  'lease_lost',
  'usage_unconfirmed',
  'context_changed',
  'endpoint_unavailable',
  'guard_limit',
  'stopped',
] as const;

/**
 * A well-formed word that isn't listed reads as "unrecognized", so "memory" survives in that form,
 * but "No word" fails. StopCause catches that failure and drops the limit; ActivityNotice has no
 * such catch, so there it fails the notice.
 */
const Limit = word(...GUARD_LIMITS);

/** Why a task stopped; a limit stands only beside "guard_limit", a detail only beside "access_changed". */
export const StopCause = open({
  reason: word(...STOP_REASONS),
  limit: Limit.optional().catch(undefined),
  detail: z.enum(ACCESS_CHANGES).optional().catch(undefined),
}).transform(({ reason, limit, detail }) => ({
  reason,
  ...(reason === 'guard_limit' && limit && { limit }),
  ...(reason === 'access_changed' && detail && { detail }),
}));
export type StopCause = z.output<typeof StopCause>;

export const ActivityNotice = open({
  kind: word(...NOTICE_KINDS),
  limit: Limit.optional(),
  count: int(0, 1_000_000).optional(),
  percent: int(0, 100).optional(),
  at: OffsetTimestamp,
});
export type ActivityNotice = z.output<typeof ActivityNotice>;

const CheckCount = int(0, 32);
/**
 * The three outcomes may add up to less than the total but not to more: a total of 2 with one
 * passed, one failed and one not run makes 3 and is refused, while four zeros pass.
 */
export const CheckCounts = open({
  total: CheckCount,
  passed: CheckCount,
  failed: CheckCount,
  notRun: CheckCount,
}).refine(
  (checks) => checks.passed + checks.failed + checks.notRun <= checks.total,
  'Observed checks cannot exceed required checks',
);

interface Standing {
  phase: string;
  attentionReason?: string | undefined;
  stopCause?: object | undefined;
}

/**
 * No reason fits any phase. "needs_attention" takes every reason, "interrupted" only "stopped", so
 * "interrupted" with "lease_lost" is refused.
 */
export function attentionFitsPhase({ phase, attentionReason }: Standing): boolean {
  return !attentionReason || phase === 'needs_attention' || (phase === 'interrupted' && attentionReason === 'stopped');
}

export function stopFitsPhase({ phase, stopCause }: Standing): boolean {
  // The phase is a plain string here, so it is compared with each entry; includes on this list of
  // literals would not accept a string type.
  return !stopCause || ENDED_PHASES.some((ended) => ended === phase);
}

/** How far one handoff has come. */
export const WorkflowActivity = open({
  handoffId: Uuid,
  runId: Uuid.nullable(),
  task: open({ agentId: Uuid, runId: Uuid }).optional(),
  conversation: open({ approvalId: Uuid, name: text(1, 200) }).optional(),
  phase: z.enum([...RUNNING_PHASES, ...ENDED_PHASES]),
  needsLocalApproval: z.boolean().optional(),
  attentionReason: word(...ATTENTION_REASONS).optional(),
  stopCause: StopCause.optional(),
  notices: list(ActivityNotice, 0, 8).optional(),
  updatedAt: OffsetTimestamp,
  guardCheckedAt: OffsetTimestamp.nullable(),
  leaseExpiresAt: OffsetTimestamp.nullable(),
  checks: CheckCounts.nullable(),
})
  .refine(attentionFitsPhase, 'Attention reasons describe only an observed attention state or an observed stop')
  .refine(stopFitsPhase, 'A stop cause describes only a task that has already ended');
export type WorkflowActivity = z.output<typeof WorkflowActivity>;
