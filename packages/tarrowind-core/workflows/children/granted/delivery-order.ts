/** Design, then engineering, then QA: which child a grant that spans these stages allows next. */
import {
  type DeliveryStage,
  deliveryStage,
  deliveryStageOrder,
  orderByCreation,
  orderedDeliveryChildCap,
} from '@tarrowind/shared/contracts/workflows/children/delivery-order.ts';
import type { Grant, GrantedChildRequest } from '@tarrowind/shared/contracts/workflows/children/grants.ts';

export type OrderedRequest = Pick<
  GrantedChildRequest,
  'id' | 'policy_id' | 'status' | 'source_result_hash' | 'execution_status'
>;

interface DeliveryStep {
  requestId: string;
  policyId: string;
  stage: DeliveryStage;
  sourceResultHash: string;
  /**
   * Counts from 1 within the stage: the second consumed engineering result has attempt 2.
   */
  attempt: number;
}

interface Progress {
  consumedSteps: DeliveryStep[];
  /** The first request that is neither a step nor over. */
  active: { requestId: string; stage: DeliveryStage | null } | undefined;
  /** The first consumed result whose child did not complete. */
  uncompleted: { requestId: string; stage: DeliveryStage; status: string } | undefined;
}

export interface DeliveryOrderState extends Progress {
  /**
   * True when every target has a stage and at least two different stages occur. Otherwise no order
   * is enforced and the progress fields stay empty.
   */
  ordered: boolean;
  ceiling: number;
  reservedCount: number;
  /** The stages of the delivery's steps. */
  sequence: DeliveryStage[];
  /**
   * Null while a child is active, after a child that did not complete, when consumed steps left
   * the sequence, or when no place remains.
   */
  nextStage: DeliveryStage | null;
  /** What must still be delivered before the parent may finish. */
  mandatoryNextStage: DeliveryStage | null;
  /**
   * Every policy of an unordered grant; in an ordered one, those of `nextStage`, and so none when
   * that is null.
   */
  eligiblePolicyIds: string[];
}

export interface DeliveryOrderDecision {
  allowed: boolean;
  requestedStage: DeliveryStage | null;
  expectedStage: DeliveryStage | null;
  /**
   * The last consumed step, or the uncompleted request when that is what blocks.
   */
  prerequisiteRequestId: string | null;
  message: string;
}

/**
 * Null stands both for a policy that the grant does not hold and for a recipient whose persona has
 * no delivery stage.
 */
export function stageOfPolicy({ review }: Grant, policyId: string): DeliveryStage | null {
  return deliveryStage(review.targets.find(({ policy }) => policy.id === policyId)?.policy.recipient.persona_id);
}

/**
 * Compares the consumed steps with a planned sequence. Targets for all three stages plan design,
 * engineering, qa, engineering, qa, cut to the ceiling: a ceiling of 3 leaves no second pass. With
 * design consumed and no child active, the next stage is engineering.
 */
export function orderedDeliveryState(grant: Grant, requests: readonly OrderedRequest[]): DeliveryOrderState {
  const policyIds = grant.review.targets.map(({ policy }) => policy.id);
  const stages = policyIds.map((id) => stageOfPolicy(grant, id));
  const presentStages = deliveryStageOrder.filter((stage) => stages.includes(stage));
  const ordered = !stages.includes(null) && presentStages.length >= 2;
  const ceiling = Math.min(grant.review.draft.max_children, ordered ? orderedDeliveryChildCap : Infinity);
  // The larger count wins, so a counter or a list that lags behind does not open an extra place.
  // Cancelled and expired requests in the list take up places too.
  const reservedCount = Math.max(grant.children_reserved, requests.length);

  const hasSecondPass = presentStages.includes('engineering') && presentStages.includes('qa');
  const secondPass: DeliveryStage[] = hasSecondPass ? ['engineering', 'qa'] : [];
  const sequence = ordered ? [...presentStages, ...secondPass].slice(0, ceiling) : [];
  const progress = progressOf(grant, ordered ? requests : []);
  const done = progress.consumedSteps;
  // A step beyond the end of the sequence is compared with undefined, so it also counts as out of
  // order.
  const isInOrder = !progress.uncompleted && done.every(({ stage }, step) => stage === sequence[step]);
  const candidate = (isInOrder && reservedCount < ceiling && sequence[done.length]) || null;
  // An active child blocks the next request but does not lift the duty to deliver, so
  // `mandatoryNextStage` is taken from `candidate`. After a first pass of three steps nothing is
  // mandatory; after a fourth, qa is if the sequence still has it.
  const nextStage = progress.active ? null : candidate;
  return {
    ordered,
    ceiling,
    reservedCount,
    sequence,
    ...progress,
    nextStage,
    // The second pass need not be begun, but once begun it ends with QA.
    mandatoryNextStage: hasSecondPass && done.length === presentStages.length ? null : candidate,
    eligiblePolicyIds: policyIds.filter((_, index) => !ordered || stages[index] === nextStage),
  };
}

/**
 * The first rule that matches gives the answer, so the order of the checks decides which message
 * the caller sees. Past the early rules, a request that is not for the expected stage is always
 * refused, and one that is must still pass the active, uncompleted and ceiling checks.
 */
export function orderedDeliveryCheck(
  grant: Grant,
  requests: readonly OrderedRequest[],
  policyId: string,
): DeliveryOrderDecision {
  const state = orderedDeliveryState(grant, requests);
  const { ordered, ceiling, sequence, consumedSteps, active, uncompleted } = state;
  const requested = stageOfPolicy(grant, policyId);
  const expected = sequence[consumedSteps.length] ?? null;
  const prerequisiteStep = consumedSteps.at(-1);
  const step = consumedSteps.length + 1;
  const facts = {
    requestedStage: requested,
    expectedStage: expected,
    prerequisiteRequestId: prerequisiteStep?.requestId ?? null,
  };
  const violation = (what: string) => ({ ...facts, allowed: false, message: `Ordered delivery violation: ${what}.` });

  if (!ordered) return { ...facts, allowed: true, message: 'Grant does not enforce multi-stage delivery order.' };
  if (!requested)
    return {
      ...facts,
      allowed: false,
      message: `Requested policy ${policyId} is not an approved ordered delivery stage.`,
    };
  // While design is still running it is not yet a consumed step, so `expected` is design and a
  // request for engineering ends here rather than at the active check.
  if (requested === 'engineering' && expected === 'design')
    return violation(
      'cannot request engineering before a completed, consumed design child result exists for this grant',
    );
  if (requested === 'qa' && (expected === 'design' || expected === 'engineering'))
    return violation(
      'cannot request qa before a completed, consumed engineering child result exists for the latest engineering attempt',
    );
  if (requested === expected && active)
    return violation(
      `stage ${active.stage ?? requested} request ${active.requestId} is still active or unconsumed; observe and consume it before requesting another child`,
    );
  // The prerequisite becomes the child that failed to complete, since that one needs attention,
  // not the last good step.
  if (requested === expected && uncompleted) {
    const { stage, requestId, status } = uncompleted;
    const what = `stage ${stage} request ${requestId} ended with status ${status} and needs attention; do not replace it or continue to another stage`;
    return { ...violation(what), prerequisiteRequestId: requestId };
  }
  // `expected` is null once every planned step is consumed. The ceiling can also be reached
  // earlier, through requests that never became steps.
  if (!expected || state.reservedCount >= ceiling) {
    const what = `cannot request ${requested}; bounded ordered delivery ceiling (${ceiling} tasks) has been reached`;
    return { ...violation(what), expectedStage: null };
  }
  if (requested !== expected) {
    const after = prerequisiteStep
      ? ` after consumed ${prerequisiteStep.stage} result ${prerequisiteStep.requestId}`
      : '';
    return violation(
      `cannot request ${requested} at delivery step ${step}; canonical order requires ${expected}${after}`,
    );
  }
  const message = `Approved ordered delivery stage ${requested} (step ${step} of ${sequence.length}).`;
  return { ...facts, allowed: true, message };
}

/**
 * Sorts each request into one of three outcomes or skips it. Creation order matters: `??=` keeps
 * the earliest blocker, and attempts are counted as the steps are added.
 */
function progressOf(grant: Grant, requests: readonly OrderedRequest[]): Progress {
  const progress: Progress = { consumedSteps: [], active: undefined, uncompleted: undefined };
  for (const request of orderByCreation(requests)) {
    const { id: requestId, policy_id: policyId, source_result_hash: sourceResultHash, execution_status } = request;
    const stage = stageOfPolicy(grant, policyId);
    // These are over without a result, so they do not block and their stage can be requested
    // again.
    if (request.status === 'cancelled' || request.status === 'expired_unconsumed') continue;
    // A consumed request without a stage or a result hash cannot count as a step, so it blocks
    // like one that is still running.
    if (request.status !== 'consumed' || !stage || !sourceResultHash) {
      progress.active ??= { requestId, stage };
    } else if (execution_status === 'interrupted' || execution_status === 'unable') {
      // The result was consumed, but the child did not finish its work, so the stage does not
      // advance.
      progress.uncompleted ??= { requestId, stage, status: execution_status };
    } else {
      const attempt = progress.consumedSteps.filter((other) => other.stage === stage).length + 1;
      progress.consumedSteps.push({ requestId, policyId, stage, sourceResultHash, attempt });
    }
  }
  return progress;
}
