/** How a role stands, in words. */

import type { WorkflowStatusView } from '@tarrowind/core/devices/requests/roles.ts';
import type { WindowRoles } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { nativeRoleAttention, nativeRoleExpiry } from '../../../windows/copy/roles.ts';
import type { Status } from '../../models/folder/status-lines.ts';
import { localDateTime } from '../panel/local-time.ts';
import { roleOf } from './roles-state.ts';

type Role = WindowRoles[number];

const UNTIL_REVOKED = 'until you remove access';
/**
 * Part of both forms of the attention advice, with a known reason or without one, so the user
 * learns either way that a retry grants nothing new.
 */
const RETRY_CHECKS = 'Retry checks the current approval without creating new access.';

const nameOf = ({ personaName, agentName }: Role) => `${personaName} · ${agentName}`;

/**
 * Empty parts are dropped before joining, so a role without an end leaves no trailing separator.
 * Persona "Reviewer" with agent "Box", state needs_attention and lifetime until_revoked gives
 * "Reviewer · Box · needs attention · until you remove access".
 */
export function roleOption(role: Role, now: number): string {
  return [nameOf(role), role.state.replaceAll('_', ' '), endOf(role, now)].filter(Boolean).join(' · ');
}

/**
 * The lifetime is tested first, so a standing approval shows no date even when its credential has
 * one. An expiry equal to now already counts as past: at 12:00, a credential that ends at 12:00
 * reads "approval expired".
 */
function endOf({ approvalLifetime, credentialExpiresAt }: Role, now: number): string {
  if (approvalLifetime === 'until_revoked') return UNTIL_REVOKED;
  if (!credentialExpiresAt) return '';
  return Date.parse(credentialExpiresAt) <= now ? 'approval expired' : `until ${localDateTime(credentialExpiresAt)}`;
}

/** With several roles, the status's own state may be that of another. */
export function currentState(status: WorkflowStatusView): Role['state'] {
  return roleOf(status)?.state ?? status.state;
}

/**
 * Attention is tested before the enabled flag, so a status that is both disabled and in need of
 * attention still gives the warning rather than the muted line.
 */
export function statusLine(status: WorkflowStatusView, now: number): Status {
  const role = roleOf(status);
  const state = currentState(status);
  if (state === 'needs_attention') return { text: `Workflow access needs attention. ${adviceFor(role)}`, tone: 'warn' };
  if (!status.enabled) return { text: 'Workflow execution is off for this project.', tone: 'muted' };

  const working = state === 'working';
  const line = `Workflow access enabled${untilOf(status)}. ${working ? 'An agent is working.' : 'Waiting for approved assignments.'}`;
  const warning = role && expiryWarning(role, now);
  return warning ? { text: `${line} ${warning}`, tone: 'warn' } : { text: line, tone: working ? 'accent' : 'ok' };
}

function adviceFor(role: Role | undefined): string {
  // Catches two cases at once: no role was found, or the role gives no reason. Past this point
  // both are known to exist.
  if (!role?.attentionReason) return `${RETRY_CHECKS} Stop and disable to reconcile an expired or changed grant.`;
  // An expired credential under a standing approval needs a reconnect, not a new approval, so it
  // gets its own words in place of the shared ones.
  const reason =
    role.attentionReason === 'credential_expired' && role.approvalLifetime === 'until_revoked'
      ? 'Approval is saved. Reconnect Tarrowind and choose Retry to refresh access.'
      : nativeRoleAttention(role.attentionReason);
  const since = role.attentionSince ? ` (since ${localDateTime(role.attentionSince)})` : '';
  return `${nameOf(role)}: ${reason}${since} ${RETRY_CHECKS}`;
}

/**
 * The leading space belongs to the result, because the caller puts it straight after "enabled" and
 * an empty result must leave no gap before the full stop.
 */
function untilOf({ review, credentialExpiresAt }: WorkflowStatusView): string {
  if (review?.approvalLifetime === 'until_revoked') return ` ${UNTIL_REVOKED}`;
  return credentialExpiresAt ? ` until ${localDateTime(credentialExpiresAt)}` : '';
}

function expiryWarning(role: Role, now: number): string {
  // A standing approval has no end to warn of, though its credential may have a date. The empty
  // string lets statusLine keep its normal tone.
  if (!role.enabled || role.approvalLifetime === 'until_revoked') return '';
  const warning = nativeRoleExpiry(role.credentialExpiresAt, now);
  return warning && `${nameOf(role)}: ${warning}`;
}
