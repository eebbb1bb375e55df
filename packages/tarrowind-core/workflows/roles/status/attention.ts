import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import type { RoleAttentionReason } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import { isOutage } from '../../../agent/outages.ts';
import { defaultRetryPolicy, nextRetry, type RetryState } from '../../../agent/retry.ts';
import { WorkflowSetupError } from '../../refusals.ts';
import { hostKeyOf, type RoleGrant } from '../grants/grant.ts';

export interface Attention {
  reason: RoleAttentionReason;
  since?: string | undefined;
}

export function roleFailureReason(failure: unknown): RoleAttentionReason {
  const { status, code } = failureFacts(failure);
  if (code === 'NATIVE_DEVICE_PRIVATE_MODE' || status === 423) return 'private_mode';
  // A coding agent that is away is an outage too; but one that outlasts an outage has gone.
  if (failure instanceof WorkflowSetupError || code === 'NATIVE_CLI_UNAVAILABLE') return 'setup_changed';
  if (status === 401 || status === 403 || code === 'NATIVE_SIGN_IN_REQUIRED') return 'access_refused';
  if (typeof status === 'number') return status === 429 || status >= 500 ? 'server_unavailable' : 'request_refused';
  return isOutage(failure) ? 'server_unreachable' : 'check_failed';
}

/** Which roles wait for their next attempt, and which for the user. A restart forgets both. */
export class RoleAttention {
  readonly #log: Logger;
  readonly #held = new Map<string, Attention>();
  /** On the clock of `performance.now`, which nobody sets. */
  readonly #pollFailures = new Map<string, RetryState>();
  readonly #monitoringFailures = new Set<string>();

  constructor(log: Logger) {
    this.#log = log;
  }

  held(grant: RoleGrant): Attention | undefined {
    return this.#held.get(hostKeyOf(grant));
  }

  /** The first reason stays. */
  hold(grant: RoleGrant, reason: RoleAttentionReason, failure?: unknown): void {
    this.forgetFailures(grant);
    if (this.held(grant)) return;
    this.#held.set(hostKeyOf(grant), { reason, since: new Date().toISOString() });
    const why = failure === undefined ? '' : ` (${traceForLog(failure)})`;
    this.#log.warn(`workflows: role ${grant.approval.id.slice(0, 8)} waits for the user: ${reason}${why}`);
  }

  release(grant: RoleGrant): void {
    this.#held.delete(hostKeyOf(grant));
    this.forgetFailures(grant);
  }

  /**
   * True when the role is held for it, false when it will be tried again.
   *
   * @param policy how long an outage is borne
   */
  checkFailed(grant: RoleGrant, failure: unknown, started: boolean, policy = defaultRetryPolicy): boolean {
    const key = hostKeyOf(grant);
    const now = performance.now();
    const earlier = this.#pollFailures.get(key);
    // The role was not tried meanwhile: the computer slept, or the folder itself was out of reach.
    const isNewOutage = earlier && now - earlier.retryAt > defaultRetryPolicy.totalMs;
    const retry = !started && isOutage(failure) && nextRetry(isNewOutage ? null : earlier, now, policy);
    if (retry) this.#pollFailures.set(key, retry);
    else this.hold(grant, started ? 'task_needs_review' : roleFailureReason(failure), failure);
    return !retry;
  }

  waitsForRetry(grant: RoleGrant): boolean {
    const retry = this.#pollFailures.get(hostKeyOf(grant));
    return retry !== undefined && performance.now() < retry.retryAt;
  }

  forgetFailures(grant: RoleGrant): void {
    this.#pollFailures.delete(hostKeyOf(grant));
  }

  /** Whether its last activity could not be stored. */
  isUnmonitored(grant: RoleGrant): boolean {
    return this.#monitoringFailures.has(hostKeyOf(grant));
  }

  setUnmonitored(grant: RoleGrant, failed: boolean): void {
    this.#monitoringFailures[failed ? 'add' : 'delete'](hostKeyOf(grant));
  }

  /** What waits for the user outlasts a sign-out. */
  invalidate(): void {
    this.#pollFailures.clear();
    this.#monitoringFailures.clear();
  }
}
