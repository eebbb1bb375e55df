/** The children that a parent starts under its grant. Every action may be repeated, and answers with the listing. */

import { randomUUID } from 'node:crypto';
import { sameRecord } from '@tarrowind/core/agent/records/digests.ts';
import { exhaustedBudgetDimension } from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import {
  GrantedChildAction,
  type GrantedChildRequest,
  type GrantedChildrenListing,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import type { Store } from '../../data/store.ts';
import type { Row } from '../../data/tables.ts';
import { found } from '../../http/route.ts';
import { resultHashOf } from '../results.ts';
import { isAhead, need } from '../rules.ts';
import { endRun, isLive, needLease, type Stage, type StageCall, stageOf, startStage } from '../stages.ts';
import { listedGrant, statusOf } from './grants.ts';

/**
 * Carries out one action of a leased parent stage on the children of its grants, then answers with
 * the grants and children as they stand afterwards. A request reserves a child: it starts a
 * handoff without input and stores a row whose claim fixes the terms. The input action fills that
 * handoff, and consume records the use once the parent names the result by its hash. `consume` and
 * `end` write `ended`; any other status is worked out by `statusOf` from the run, the input and
 * revocations. Repeats are recognised from what is stored, so the order of checks and early
 * returns matters.
 */
type Action<Name> = Extract<GrantedChildAction, { action: Name }>;
type Child = Row<'grantedChildren'>;

/**
 * The lease is checked before anything is written. The listing is read after the transaction, so
 * it shows what the action has just changed.
 */
export function grantedChildren(call: StageCall): GrantedChildrenListing {
  const { store, stage } = call;
  const action = GrantedChildAction.parse(call.body);
  needLease(call, action.lease_id);
  store.transaction(() => act(store, stage, action));
  const own = { parent_handoff_id: stage.handoff.id };
  return {
    flow_id: stage.handoff.flow_id,
    project_id: stage.run.project_id,
    grants: store.list('childGrants', own).map((grant) => listedGrant(store, stage, grant)),
    requests: store.list('grantedChildren', own).map((child) => listed(store, child)),
    admission: 'bounded_parent_native_grant',
    acceptance: 'parent_stage_unaccepted',
  };
}

function act(store: Store, parent: Stage, action: GrantedChildAction): void {
  // The list is narrowed to this parent, so the id of another parent's child is answered as not
  // found.
  const children = store.list('grantedChildren', { parent_handoff_id: parent.handoff.id });
  const child = (id: string) =>
    found(
      children.find((other) => other.id === id),
      'child',
    );
  if (action.action === 'request') reserve(store, parent, action);
  if (action.action === 'input') takeInput(store, child(action.id), action);
  if (action.action === 'consume') consume(store, child(action.id), action);
  // Reaches the children of all this parent's grants. Those that ended earlier keep their reason,
  // because `end` skips them.
  if (action.action === 'stop_all') for (const running of children) end(store, running, 'cancelled');
  if (action.action === 'expire') {
    const expired = child(action.id);
    // The end of the grant counts here, even when the claim ran out sooner because its policy was
    // shorter.
    need(!isAhead(grantOf(store, expired).expires_at), 'the grant has not expired');
    end(store, expired, 'expired_unconsumed');
  }
}

function reserve(store: Store, parent: Stage, request: Action<'request'>): void {
  const { id, lease_id, grant_id, policy_id, policy_digest, task_hash } = request;
  const parent_handoff_id = parent.handoff.id;
  const asked = { parent_handoff_id, grant_id, policy_digest, task_hash };
  const earlier = store.get('grantedChildren', id)?.claim;
  // Laying the four asked fields over the stored claim compares just those four. The lease id is
  // not among them, so a parent that has since taken a new lease can still repeat its request.
  need(!earlier || sameRecord(earlier, { ...earlier, ...asked }), 'another request has this id');
  // A repeat must leave before the limits below. The child already counts towards them, so the
  // last one allowed would be refused when asked for again.
  if (earlier) return;

  const grant = listedGrant(
    store,
    parent,
    found(store.list('childGrants', { id: grant_id, parent_handoff_id })[0], 'grant'),
  );
  const { draft, targets } = grant.review;
  const target = targets.find((other) => other.policy.id === policy_id && other.policy_digest === policy_digest);
  need(isLive(grant), 'the grant has ended');
  need(target && grant.available_policy_ids.includes(policy_id), 'the grant does not offer this policy');
  // Ended children still count here, while the next limit counts those reserved or dispatched.
  // With 8 allowed and 4 at once, four completed children free four places but leave just four
  // more to reserve.
  need(grant.children_reserved < draft.max_children, 'the grant has no child left');
  need(grant.children_active < draft.max_concurrent, 'too many children run at once');
  need(!exhaustedBudgetDimension(grant.delegation), 'the delegation budget is used up');

  const { policy } = target;
  // The stricter side wins for size and time: 32000 bytes in the grant and 16000 in the policy
  // give 16000, and a grant until 12:00 with a policy until 11:30 gives 11:30.
  const claim = {
    version: 1,
    request_id: id,
    ...asked,
    parent_lease_id: lease_id,
    policy,
    max_result_bytes: Math.min(draft.max_result_bytes, policy.task_scope.max_result_bytes),
    expires_at: new Date(Math.min(Date.parse(grant.expires_at), Date.parse(policy.expires_at))).toISOString(),
  } as const;
  // The request and persona fields are taken out, and the rest of the published assignment is
  // spread into the step below.
  const { request_id, persona_id, persona_revision, ...bindings } = found(
    store.get('childPolicies', policy_id),
    'policy',
  ).assignment;
  // The input stays null, which is what makes `statusOf` call the child reserved until `takeInput`
  // fills it.
  const handoff = startStage(store, {
    run_id: randomUUID(),
    flow_id: parent.handoff.flow_id,
    executor_id: policy.recipient.executor_id,
    step: WorkflowStep.parse({
      id: 'child',
      kind: 'task',
      title: 'Delegated task',
      execution: 'external',
      ...bindings,
    }),
    input: null,
    native_grant_child: claim,
  });
  store.put('grantedChildren', { id, parent_handoff_id, grant_id, handoff_id: handoff.id, claim });
}

function takeInput(store: Store, child: Child, { protected_input: sealed, local_input: local }: Action<'input'>): void {
  const { handoff } = stageOf(store, child.handoff_id);
  const { transport, parent, recipient } = child.claim.policy;
  // A local input has to name this child and its task hash. A sealed one has to name the child's
  // run and go from the policy's parent device to its recipient device.
  const fits =
    transport === 'protected_local'
      ? local?.request_id === child.id && local.task_hash === child.claim.task_hash
      : sealed?.runId === handoff.run_id &&
        sealed.senderDeviceId === parent.node_id &&
        sealed.recipientDeviceId === recipient.node_id;
  need(fits, 'that is not the input of this child');
  const input = sealed ? { native_envelope: sealed } : { native_local_child: local };
  // The same input may come again, but a different one may not replace it.
  need(!handoff.input || sameRecord(handoff.input, input), 'this child has another input');
  // A repeat that arrives after the child was dispatched or has ended passes the checks and writes
  // nothing.
  if (statusOf(store, child) === 'reserved') store.put('handoffs', { ...handoff, input });
}

function consume(store: Store, child: Child, { source_result_hash, usage }: Action<'consume'>): void {
  const { output } = stageOf(store, child.handoff_id).handoff;
  need(output && resultHashOf(output) === source_result_hash, 'that is not the result of this child');
  // This comes before the check of the grant, so a repeated consume is still answered after the
  // grant has ended, and the use reported first stays.
  if (child.ended === 'consumed') return;
  need(!child.ended && isLive(grantOf(store, child)), 'the permission for this child has ended');
  // The reported use takes the place of the reserved share in the grant's budget.
  store.put('grantedChildren', { ...child, ended: 'consumed', usage });
}

/**
 * The first reason for an end stays. The run is cancelled in either case; `ended` alone tells a
 * cancelled child from an expired one.
 */
function end(store: Store, child: Child, ended: Child['ended']): void {
  if (child.ended) return;
  endRun(store, stageOf(store, child.handoff_id).run.id, 'cancelled');
  store.put('grantedChildren', { ...child, ended });
}

function grantOf(store: Store, { grant_id }: Child): Row<'childGrants'> {
  return found(store.get('childGrants', grant_id), 'grant');
}

/**
 * The `source_result_hash` given here is the value that the parent has to send back to consume the
 * result.
 */
function listed(store: Store, child: Child): GrantedChildRequest {
  const { id, grant_id, parent_handoff_id, claim } = child;
  const { handoff } = stageOf(store, child.handoff_id);
  const { output } = handoff;
  return {
    id,
    grant_id,
    parent_handoff_id,
    claim,
    policy_id: claim.policy.id,
    policy_digest: claim.policy_digest,
    task_hash: claim.task_hash,
    status: statusOf(store, child),
    child_workflow_run_id: handoff.run_id,
    child_handoff_id: handoff.id,
    child_step_id: handoff.step.id,
    input_ready: handoff.input !== null,
    source_result_hash: output && resultHashOf(output),
    protected_result: output?.protected_result ?? null,
    local_result: output?.native_local_result ?? null,
    execution_status: output?.execution_status ?? null,
  };
}
