/*
 * Words the state of a workflow role in two independent ways: a table lookup for the reason it
 * needs attention, and a calculation on the time its approval has left. Both take unknown input
 * and answer with text instead of throwing. They share the table's sentence for an expired
 * credential.
 */
import type { RoleAttentionReason } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { rowOf } from './row-of.ts';

const MINUTE_MS = 60_000;
/**
 * The bound is exclusive: with exactly 5,400,000 ms left there is no warning yet.
 */
const ROLE_EXPIRY_WARNING_MS = 90 * MINUTE_MS;

/**
 * The Record type makes the compiler ask for a sentence whenever a reason is added to the union.
 */
const roleAttentionText: Record<RoleAttentionReason, string> = {
  credential_expired: deviceCodeMessages.NATIVE_WORKFLOW_ACCESS_EXPIRED,
  credential_missing: deviceCodeMessages.NATIVE_WORKFLOW_ACCESS_MISSING,
  approval_incomplete:
    'This role’s approval did not finish, so it has no working access. Stop and disable it, then approve the role again.',
  setup_changed: deviceCodeMessages.NATIVE_WORKFLOW_SETUP_CHANGED,
  server_unreachable:
    'This computer could not reach Vextal after several tries. Check its connection, then choose Retry.',
  server_unavailable: 'Vextal did not answer this role’s checks after several tries. Wait a moment, then choose Retry.',
  access_refused:
    'Vextal refused this role’s access. Check the sign-in and project access on this computer, then choose Retry. If it is refused again, stop and disable the role and approve it again.',
  request_refused:
    'Vextal did not accept this role’s check. Update Tarrowind if an update is available, then choose Retry.',
  task_needs_review: 'A task this role ran needs review. Review it below, then choose Retry to check the saved result.',
  monitoring_unavailable:
    'This computer could not save this role’s task status. Check its protected storage, then choose Retry.',
  check_failed:
    'A check of this role failed on this computer. Choose Retry. If it fails again, stop and disable the role and approve it again.',
  private_mode:
    'A role takes no tasks while private or read-only mode is on. It goes on once that is turned off in Settings.',
};

/** Why a workflow role needs the user, and what to do. */
export function nativeRoleAttention(reason: unknown): string {
  // Types do not bind what arrives at run time, so a reason without a row, or one that is no
  // string, gets the general advice.
  return (
    rowOf(roleAttentionText, reason) ??
    'This computer reported a cause this window does not recognize yet. Choose Retry, or stop and disable the role and approve it again.'
  );
}

/** The warning that a role's approval ends soon or has ended; empty while there is time. */
export function nativeRoleExpiry(expiresAt: unknown, now: number): string {
  // A value that is no string becomes NaN, as does a date that Date.parse cannot read, so the next
  // line handles both.
  const remaining = typeof expiresAt === 'string' ? Date.parse(expiresAt) - now : Number.NaN;
  // The check for NaN has to come first: NaN fails both comparisons and would end up in the
  // sentence as "NaN minutes".
  if (!Number.isFinite(remaining) || remaining >= ROLE_EXPIRY_WARNING_MS) return '';
  // Zero counts as expired, so the count below starts from a positive remainder.
  if (remaining <= 0) return roleAttentionText.credential_expired;
  // Rounding up keeps the text from saying "0 minutes": 10,000 ms gives 1, and 5,341,000 ms, about
  // 89.02 minutes, gives 90.
  const minutes = Math.ceil(remaining / MINUTE_MS);
  return `This role’s 24-hour approval ends in ${minutes} minute${minutes === 1 ? '' : 's'} and cannot be renewed. Work still running then may be interrupted. To keep using it, stop and disable the role, then approve it again.`;
}
