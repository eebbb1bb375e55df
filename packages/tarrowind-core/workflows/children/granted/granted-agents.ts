/** A grant's targets, as the parent's agent chooses among them. */
import type { DelegationBudgetState } from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import { deliveryStageOrder } from '@tarrowind/shared/contracts/workflows/children/delivery-order.ts';
import type { Grant, GrantTarget } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { TaskScope } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { type OrderedRequest, orderedDeliveryState, stageOfPolicy } from './delivery-order.ts';
import { isOnOffer } from './endpoint.ts';
import { budgetSummary } from './replies.ts';

/** Under an order, those that may be asked now come first. */
export function grantedAgentsOf(grant: Grant, requests: readonly OrderedRequest[]) {
  const state = orderedDeliveryState(grant, requests);
  // Targets that are not on offer are dropped before the order is applied, so the agent does not
  // see them even when their stage is next. Without an order the rest keep the sequence of the
  // review's targets and carry no stage or eligibility.
  const offers = grant.review.targets.filter((offer) => isOnOffer(grant, offer));
  if (!state.ordered) return offers.map((offer) => entryOf(grant, offer));

  const { consumedSteps, ceiling, nextStage, mandatoryNextStage, eligiblePolicyIds } = state;
  // Null until a first step is consumed. With two steps consumed, the step below is 3 and the
  // prerequisite is the second request.
  const prerequisiteRequestId = consumedSteps.at(-1)?.requestId ?? null;
  const deliveryOrder = {
    step: consumedSteps.length + 1,
    ceiling,
    nextStage,
    mandatoryNextStage,
    prerequisiteRequestId,
  };
  // A stage that is not in the order, null included, ranks as -1 and so comes before the known
  // stages of equal eligibility.
  const rank = (stage: string | null) => (deliveryStageOrder as readonly unknown[]).indexOf(stage);
  // Eligibility outweighs stage: an eligible offer precedes an ineligible one of an earlier stage,
  // and rank decides only between equals. All entries share one deliveryOrder object.
  return offers
    .map((offer) => ({
      ...entryOf(grant, offer),
      stage: stageOfPolicy(grant, offer.policy.id),
      eligible: eligiblePolicyIds.includes(offer.policy.id),
      deliveryOrder,
    }))
    .sort((a, b) => Number(b.eligible) - Number(a.eligible) || rank(a.stage) - rank(b.stage));
}

function entryOf(grant: Grant, offer: GrantTarget) {
  const { id, recipient, task_scope, transport, funding } = offer.policy;
  return {
    target: { kind: 'granted_native', grant_id: grant.id, policy_id: id, policy_digest: offer.policy_digest },
    agent: offer.agent_label,
    computer: offer.device_label,
    runtime: offer.runtime_label,
    persona: { id: recipient.persona_id, revision: recipient.persona_revision, name: offer.persona_label },
    taskScope: task_scope.purpose,
    transport,
    funding,
    delegated: budgetSummary(grant),
    limits: limitsOf(grant, task_scope),
  };
}

function limitsOf({ review: { draft }, delegation, ...grant }: Grant, scope: TaskScope) {
  // The counters are clamped at zero, so a grant reserved past its maximum shows no negative room.
  // A result must fit both the grant and the policy: 4000 and 6000 bytes give 4000.
  return {
    ...(delegation && { delegation: budgetLeft(delegation) }),
    expiresAt: grant.expires_at,
    tasksRemaining: Math.max(0, draft.max_children - grant.children_reserved),
    concurrentSlotsRemaining: Math.max(0, draft.max_concurrent - grant.children_active),
    maxTaskBytes: scope.max_task_bytes,
    maxResultBytes: Math.min(draft.max_result_bytes, scope.max_result_bytes),
  };
}

/**
 * Dimensions without a limit are left out. Some remaining does not mean that another task fits:
 * with a ceiling of 5, 1 used and 5 reserved per task, 4 remain, which is too few.
 */
function budgetLeft(budget: DelegationBudgetState) {
  const left = Object.entries(budget).flatMap(([dimension, use]) => {
    if (!use) return [];
    const { ceiling, committed: used, per_child: reservedPerTask } = use;
    return [[dimension, { ceiling, used, remaining: Math.max(0, ceiling - used), reservedPerTask }] as const];
  });
  return Object.fromEntries(left);
}
