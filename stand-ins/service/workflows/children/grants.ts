/** A person's permission for a parent, and what is left of it. */
import { sortedKeyDigest } from '@tarrowind/core/workflows/digests.ts';
import type {
  BudgetDimension,
  DelegationBudgetState,
  DelegationCeiling,
} from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import {
  type Grant,
  GrantDraft,
  type GrantedChildRequest,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import type { Store } from '../../data/store.ts';
import type { Row } from '../../data/tables.ts';
import { GRANT_PARENT } from '../executors.ts';
import { personaOf } from '../personas.ts';
import { inSeconds, need } from '../rules.ts';
import { isLeased, type Stage, stageOf } from '../stages.ts';
import { targetsFor } from './policies.ts';

/** What is left out is as generous as a grant can be, and names every policy on offer. */
export type GrantOrder = Partial<Omit<GrantDraft, 'parent_handoff_id'>>;

/**
 * Checks that the stage may be a parent, fills in the order, and stores the grant with a snapshot
 * of its parent and targets. The snapshot keeps what was agreed, while `listedGrant` works out
 * what is left of it.
 */
export function grantChildren(store: Store, stage: Stage, order: object): Row<'childGrants'> {
  const { handoff, executor, device } = stage;
  // The lease id goes into the parent's record below, so there has to be one.
  need(handoff.lease_id && isLeased(store, stage), 'only a stage that is claimed can be given a grant');
  need(executor.capabilities.includes(GRANT_PARENT), 'this role cannot be a parent');
  // Delegation stays one level deep: a child of either kind, reviewed or granted, is turned away.
  need(!handoff.native_child && !handoff.native_grant_child, 'a child cannot be a parent');
  const offered = targetsFor(store, executor);
  // The order is spread over the defaults, and the parent's id comes last so that an order cannot
  // name another stage.
  const draft = GrantDraft.parse({
    target_policy_ids: offered.map(({ policy }) => policy.id),
    task_purpose: handoff.step.title,
    max_children: 8,
    max_concurrent: 4,
    minutes: 60,
    max_result_bytes: 32_000,
    ...order,
    parent_handoff_id: handoff.id,
  });
  const targets = offered.filter(({ policy }) => draft.target_policy_ids.includes(policy.id));
  // An id that is not on offer leaves the counts unequal: three named and two offered gives 2
  // against 3. An id named twice would do the same.
  need(targets.length === draft.target_policy_ids.length, 'a policy is not on offer to this parent');

  const { agent_id, approval_id, persona_id, persona_revision } = executor;
  const node = { node_id: device.id, node_epoch: device.epoch, public_key: device.public_key };
  const parent = {
    handoff_id: handoff.id,
    workflow_run_id: handoff.run_id,
    stage_id: handoff.stage_id,
    stage_attempt: 1,
    lease_id: handoff.lease_id,
    peer: { ...node, agent_id, approval_id, executor_id: executor.id, persona_id, persona_revision },
    configuration_digest: sortedKeyDigest(handoff.step),
    agent_label: 'Local agent',
    device_label: device.label,
    persona_label: personaOf(store, executor).name,
    available: true,
    unavailable_reason: null,
  };
  // Minutes become seconds, so the default 60 gives 3600. The digest covers exactly the draft,
  // parent and targets stored beside it, and has to be made from those same values.
  return store.put('childGrants', {
    parent_handoff_id: handoff.id,
    expires_at: inSeconds(draft.minutes * 60),
    review: {
      draft,
      parent,
      targets,
      review_digest: sortedKeyDigest({ draft, parent, targets }),
      expiry_effect: 'stops_admission_and_running_child_authority',
      acceptance: 'parent_stage_unaccepted',
    },
  });
}

/**
 * Counts are taken from the children's rows at each reading, so no counter on the grant has to be
 * kept in step.
 */
export function listedGrant(store: Store, parent: Stage, grant: Row<'childGrants'>): Grant {
  const { review_digest, draft } = grant.review;
  const children = store.list('grantedChildren', { grant_id: grant.id });
  const offered = targetsFor(store, parent.executor).map(({ policy }) => policy.id);
  // A policy that was revoked or has expired since drops out of the available ones: a draft of A
  // and B with B revoked leaves A. `delegation` is absent when the draft has no budget.
  return {
    ...grant,
    review_digest,
    children_reserved: children.length,
    children_active: children.filter((child) => ['reserved', 'dispatched'].includes(statusOf(store, child))).length,
    available_policy_ids: draft.target_policy_ids.filter((id) => offered.includes(id)),
    ...(draft.delegation_budget && { delegation: budgetUse(draft.delegation_budget, children) }),
  };
}

/**
 * The order decides. A recorded end comes first, then a completed run, so a later revocation does
 * not hide a finished result.
 */
export function statusOf(store: Store, child: Row<'grantedChildren'>): GrantedChildRequest['status'] {
  if (child.ended) return child.ended;
  const { handoff, run } = stageOf(store, child.handoff_id);
  if (run.status === 'completed') return 'completed';
  // The policy is looked up only when the grant itself has no revocation.
  const revokedAt =
    store.get('childGrants', child.grant_id)?.revoked_at ??
    store.get('childPolicies', child.claim.policy.id)?.revoked_at;
  // A failed run is also shown as cancelled. Revocation shows here at once, without a write to the
  // child's row.
  if (run.status !== 'running' || revokedAt) return 'cancelled';
  return handoff.input ? 'dispatched' : 'reserved';
}

/** A child counts with its whole reservation until its use is reported. */
function budgetUse(
  budget: NonNullable<GrantDraft['delegation_budget']>,
  children: Row<'grantedChildren'>[],
): DelegationBudgetState {
  const use: DelegationBudgetState = {};
  for (const [dimension, { ceiling, per_child }] of Object.entries(budget) as [BudgetDimension, DelegationCeiling][]) {
    // With 100 per child and three children, one of which reported 40, this gives 40 + 100 + 100 =
    // 240. A reported 0 counts as 0, because `??` replaces just null and undefined.
    const committed = children.reduce((sum, { usage }) => sum + (usage[dimension] ?? per_child), 0);
    // These children have ended without a reported number, so their whole share stays committed.
    const unknown = children.filter(({ ended, usage }) => ended && typeof usage[dimension] !== 'number');
    use[dimension] = { ceiling, per_child, committed, unknown_children: unknown.length };
  }
  return use;
}
