/** What the parent's agent reads of a granted child. */
import { delegationBudgetSummary } from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import type { Grant } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { OpenedStageResult } from '../../../devices/sealed/workflow-records.ts';
import { UNACCEPTED } from '../parent-stage.ts';
import type { DeliveryOrderDecision } from './delivery-order.ts';

export const GRANTED_ADMISSION = 'bounded_parent_native_grant';
/**
 * Used both when a last result is handed over and when a further task is refused.
 */
const SAY_STOPPED = 'Finish with what you have and say that the exchange was stopped for repeating without progress.';

export interface RefusedReply {
  requestId: string;
  status: 'refused';
  reason: 'stage_order_violation' | 'delegation_budget_reached' | 'peer_no_progress';
  guard: 'stage_order' | 'limit_reached' | 'repeated_steps';
  nextAction: 'none';
  message: string;
  admission: string;
  acceptance: string;
  /**
   * This and the next two are set only by `orderRefusal`, and only where the order decision names
   * them.
   */
  requestedStage?: string;
  expectedStage?: string;
  prerequisiteRequestId?: string;
}

export function budgetSummary({ review, children_reserved, delegation }: Grant): string {
  return delegationBudgetSummary({ max_children: review.draft.max_children, children_reserved, delegation });
}

/** For a child that has no result. */
export function statusReply(requestId: string, status: string) {
  // This status and the expired one below are final, so the agent is given no next action and is
  // told not to start a replacement.
  if (status === 'cancelled') {
    const message =
      'The original child task was stopped. No successful result was accepted. Do not replace it without new instructions.';
    return reply(requestId, status, { nextAction: 'none', message });
  }
  if (status === 'expired_unconsumed') {
    const message =
      'The permission for this child task ended before its result was accepted. No result was received from it and none can be. This is not a success. Say in your final answer that this child task was not completed for that reason. Do not replace it without new instructions.';
    return reply(requestId, status, { nextAction: 'none', message });
  }
  // Any other status, even one not known here, sends the agent back to observe the same request.
  return reply(requestId, status, { nextAction: 'observe' });
}

/**
 * The child may already be reserved although no answer confirmed it, so the agent must keep the
 * id: a second request could start the work twice.
 */
export function unconfirmedReply(requestId: string) {
  const message =
    'Keep this original request ID. Observe it to reconcile the original reserved child; do not create a replacement.';
  return reply(requestId, 'unconfirmed', { nextAction: 'observe', message });
}

/** `stoppedAfter` is the number of repeats, when they have ended the exchange. */
export function consumedReply(requestId: string, result: OpenedStageResult, stoppedAfter: number | undefined) {
  const { execution, checks, evidence } = result;
  // Compared with undefined, so a count of 0 would still report a stop. Without a count this is
  // false, and spreading false below adds nothing.
  const exchange = stoppedAfter !== undefined && {
    status: 'stopped',
    guard: 'repeated_steps',
    message: `${exchanged(stoppedAfter)} No further task will be sent to it. ${SAY_STOPPED}`,
  };
  // The result is delivered in full even when the exchange has been stopped; the stop only rules
  // out further tasks.
  return reply(requestId, 'consumed', {
    ...(exchange && { exchange }),
    execution,
    checks,
    evidence,
    provenance: 'bounded_native_grant',
    accounting: 'original_child_assignment',
  });
}

export function orderRefusal(requestId: string, decision: DeliveryOrderDecision): RefusedReply {
  const { message, requestedStage, expectedStage, prerequisiteRequestId } = decision;
  // The conditional spreads leave a key out altogether when the decision has no value for it,
  // instead of sending it as undefined.
  return {
    ...refused(requestId, 'stage_order_violation', 'stage_order', `${message} No child task was started.`),
    ...(requestedStage && { requestedStage }),
    ...(expectedStage && { expectedStage }),
    ...(prerequisiteRequestId && { prerequisiteRequestId }),
  };
}

export function budgetRefusal(requestId: string, grant: Grant): RefusedReply {
  // The remaining budget is spelled out so that the agent can report which limit was reached.
  // Rewording is ruled out because the refusal rests on the count, not on the text.
  const message = `This permission's delegation budget has no room for another child task: ${budgetSummary(grant)}. No child task was started. Do not retry or reword the request. Finish with the results you have and say that this limit was reached.`;
  return refused(requestId, 'delegation_budget_reached', 'limit_reached', message);
}

/**
 * The counterpart of the stop in `consumedReply`: there a finished result is still handed over,
 * here a new task is turned away before a child exists.
 */
export function repeatsRefusal(requestId: string, repeats: number): RefusedReply {
  const message = `${exchanged(repeats)} The exchange was stopped and no further child task was started. Do not send it again in other words. ${SAY_STOPPED}`;
  return refused(requestId, 'peer_no_progress', 'repeated_steps', message);
}

function refused(requestId: string, reason: RefusedReply['reason'], guard: RefusedReply['guard'], message: string) {
  // `as const` keeps the literal type, which would otherwise widen to string and no longer fit
  // `RefusedReply`.
  return reply(requestId, 'refused', { reason, guard, nextAction: 'none' as const, message });
}

/**
 * Admission and acceptance come after `rest`, so no caller can override them and no reply can
 * claim that the parent stage was accepted. The const type parameter keeps each status literal.
 */
function reply<const Status extends string, Rest>(requestId: string, status: Status, rest: Rest) {
  return { requestId, status, ...rest, admission: GRANTED_ADMISSION, ...UNACCEPTED };
}

function exchanged(repeats: number): string {
  return `You and this child agent exchanged ${repeats} tasks and results in a row with nothing new.`;
}
