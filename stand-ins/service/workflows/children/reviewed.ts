/** The children that a person reviews one by one. Request and result both pass through that person's device. */
import { sameRecord } from '@tarrowind/core/agent/records/digests.ts';
import {
  NativeChildAction,
  type NativeChildListing,
  type NativeChildRequest,
  type NativeChildTarget,
} from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import type { DeviceEnvelope } from '@tarrowind/shared/contracts/workflows/device-envelope.ts';
import type { Store } from '../../data/store.ts';
import type { NewRow, Row } from '../../data/tables.ts';
import { found } from '../../http/route.ts';
import { resultHashOf } from '../results.ts';
import { isAhead, need } from '../rules.ts';
import { endRun, inputEnvelopeOf, needLease, type Stage, type StageCall, stageOf, startStage } from '../stages.ts';

/**
 * Takes a parent's requests for children and leads each through a person's review. A request waits
 * as `pending_review` until `dispatchChild` starts a stage for it; when that stage has output,
 * `relayResult` stores the copy sealed for the parent, and the parent consumes it by its hash.
 * `declineChild` can stop a child at any point before it is consumed. The row holds the progress
 * of the review, while `listed` adds what the child's own run says.
 */
const MAX_CHILDREN = 8;

type Child = Row<'reviewedChildren'>;

/**
 * Each action ends in the full listing, so a parent that lost an answer can ask again.
 */
export function reviewedChildren(call: StageCall): NativeChildListing {
  const { store, stage } = call;
  const action = NativeChildAction.parse(call.body);
  needLease(call, action.lease_id);
  if (action.action === 'request') takeRequest(store, stage, action);
  if (action.action === 'consume') {
    // Looking up by parent as well as id makes another parent's child not found.
    const child = found(
      store.list('reviewedChildren', { id: action.id, parent_handoff_id: stage.handoff.id })[0],
      'child',
    );
    // A consumed child passes too, which lets the parent repeat its consume.
    need(child.status === 'relayed' || child.status === 'consumed', 'this child has no result');
    // `listed` gives this hash only once a sealed result has been relayed, so before that there is
    // nothing to match.
    need(
      listed(store, stage, child).source_result_hash === action.source_result_hash,
      'that is not the result of this child',
    );
    store.put('reviewedChildren', { ...child, status: 'consumed' });
  }
  return {
    flow_id: stage.handoff.flow_id,
    project_id: stage.run.project_id,
    targets: pairedTargets(store, stage),
    requests: requestsOf(store, stage),
    admission: 'per_child_human_review',
  };
}

export function requestsOf(store: Store, parent: Stage): NativeChildRequest[] {
  return store
    .list('reviewedChildren', { parent_handoff_id: parent.handoff.id })
    .map((child) => listed(store, parent, child));
}

/** The reviewer said yes, and has sealed the task for the child. */
export function dispatchChild(store: Store, requestId: string, order: NewRow<'handoffs'>): Row<'handoffs'> {
  const child = found(store.get('reviewedChildren', requestId), 'child');
  const { target, parent_handoff_id: parentHandoffId } = child;
  // The stage has to go to the executor that the request named; the reviewer cannot redirect it
  // here. A second dispatch fails, since the status has moved on.
  need(
    child.status === 'pending_review' && order.executor_id === target.executor_id,
    'no such child waits for its review',
  );
  const { agent_id: agentId, approval_id: approvalId } = found(store.get('executors', target.executor_id), 'executor');
  // For a paired target this is false, and spreading false adds nothing.
  const sameHost = target.kind === 'same_host_native' && {
    sameHost: { parentAgentId: target.parent_agent_id, parentApprovalId: target.parent_approval_id },
  };
  // The flow comes from the parent, whatever the order says. `native_child` marks the new stage as
  // a child, which later keeps it from having children of its own.
  const handoff = startStage(store, {
    ...order,
    flow_id: stageOf(store, parentHandoffId).handoff.flow_id,
    native_child: { requestId, parentHandoffId, agentId, approvalId, ...sameHost },
  });
  store.put('reviewedChildren', { ...child, status: 'dispatched', handoff_id: handoff.id });
  return handoff;
}

/** The reviewer has read the child's result, and sealed it for the parent. */
export function relayResult(store: Store, requestId: string, protected_result: DeviceEnvelope): void {
  const child = found(store.get('reviewedChildren', requestId), 'child');
  // The status is tested first, so the empty id is not looked up for a child that was never
  // dispatched.
  need(
    child.status === 'dispatched' && stageOf(store, child.handoff_id ?? '').handoff.output,
    'this child has no result to relay',
  );
  store.put('reviewedChildren', { ...child, status: 'relayed', protected_result });
}

export function declineChild(store: Store, requestId: string): void {
  const child = found(store.get('reviewedChildren', requestId), 'child');
  need(child.status !== 'consumed', 'this child’s result was consumed');
  // A child still waiting for review has no handoff, and so no run to end.
  if (child.handoff_id) endRun(store, stageOf(store, child.handoff_id).run.id, 'cancelled');
  store.put('reviewedChildren', { ...child, status: 'cancelled' });
}

/** While it waits for its review, a request may come again in a fresh envelope. */
function takeRequest(store: Store, parent: Stage, request: Extract<NativeChildAction, { action: 'request' }>): void {
  const { id, target, protected_request } = request;
  const { handoff, device } = parent;
  const { runId, messageId, senderDeviceId, recipientDeviceId } = protected_request;
  // The envelope has to come from the parent's own device and run, and its message id doubles as
  // the request id.
  need(
    runId === handoff.run_id && messageId === id && senderDeviceId === device.id,
    'the envelope is of another request',
  );
  // The reviewer is the device that sealed this stage's own input, so the request has to go back
  // to it.
  need(recipientDeviceId === inputEnvelopeOf(handoff).senderDeviceId, 'the request is not sealed for the reviewer');
  const earlier = store.get('reviewedChildren', id);
  if (earlier) {
    need(earlier.parent_handoff_id === handoff.id && sameRecord(earlier.target, target), 'another request has this id');
    // Once the review is over, a repeat leaves the stored envelope as it was.
    if (earlier.status === 'pending_review') store.put('reviewedChildren', { ...earlier, protected_request });
    // Leaving here keeps a repeat clear of the limit below, which already counts this request.
    return;
  }
  need(!handoff.native_child && !handoff.native_grant_child, 'a child cannot be a parent');
  // Cancelled and consumed requests count as well, so a declined child does not free its place:
  // after eight requests the ninth is refused.
  need(requestsOf(store, parent).length < MAX_CHILDREN, 'this stage has no child left');
  need(isOnOffer(store, parent, target), 'that is no target of this stage');
  store.put('reviewedChildren', { id, parent_handoff_id: handoff.id, target, protected_request });
}

/** The device lists the targets on itself; the service only checks them. */
function isOnOffer(store: Store, parent: Stage, target: NativeChildTarget): boolean {
  // The whole record has to match, so a target listed before its device's epoch or its persona
  // revision changed is refused.
  if (target.kind === 'paired_native') return pairedTargets(store, parent).some((other) => sameRecord(other, target));
  const { executor, device } = parent;
  const { executor_id: id, agent_id, approval_id, parent_approval_id } = target;
  // The ids have to belong to one and the same executor row, on the parent's device and in its
  // project.
  const role = { id, agent_id, approval_id, node_id: device.id, project_id: executor.project_id };
  return parent_approval_id === executor.approval_id && id !== executor.id && store.list('executors', role).length > 0;
}

/**
 * Lists the working executors of the project on other devices. Those on the parent's own device
 * are left out, as they are asked for as same-host targets.
 */
function pairedTargets(store: Store, { run, device }: Stage): NativeChildTarget[] {
  return store.list('executors', { project_id: run.project_id }).flatMap((executor) => {
    const { id: executor_id, node_id, persona_id, persona_revision } = executor;
    const node = store.get('devices', node_id);
    const isWorking = isAhead(executor.expires_at) && !store.get('credentials', executor.credential_id)?.revoked_at;
    // A device that cannot be found gives undefined here, which is not null, so its executor is
    // skipped as if it were revoked.
    if (!isWorking || node?.revoked_at !== null || node_id === device.id) return [];
    return {
      kind: 'paired_native' as const,
      node_id,
      node_epoch: node.epoch,
      executor_id,
      persona_id,
      persona_revision,
    };
  });
}

/**
 * Joins the row with its stage, if one was started. Without a stage the child fields are null and
 * `input_ready` is false.
 */
function listed(store: Store, parent: Stage, child: Child): NativeChildRequest {
  const { id, target, protected_request, protected_result } = child;
  const stage = child.handoff_id === null ? undefined : stageOf(store, child.handoff_id);
  const hash = stage?.handoff.output ? resultHashOf(stage.handoff.output) : null;
  // A run that was cancelled or failed overrides the row's status in the listing; the row itself
  // is not changed.
  const wasStopped = stage?.run.status === 'cancelled' || stage?.run.status === 'failed';
  // `child_result_hash` appears as soon as the child has output, but `source_result_hash` waits
  // for the relayed copy. The two carry the same hash.
  return {
    id,
    target,
    protected_request,
    protected_result,
    status: wasStopped ? 'cancelled' : child.status,
    parent_handoff_id: parent.handoff.id,
    parent_workflow_run_id: parent.run.id,
    parent_stage_id: parent.handoff.stage_id,
    parent_stage_attempt: 1,
    parent_node_id: parent.device.id,
    parent_node_epoch: parent.device.epoch,
    reviewer_device_id: protected_request.recipientDeviceId,
    reviewer_device_epoch: protected_request.recipientEpoch,
    review: stage
      ? {
          agent_id: stage.executor.agent_id,
          approval_id: stage.executor.approval_id,
          request_id: id,
          assignment: stage.handoff.step,
        }
      : null,
    child_assignment_id: stage?.handoff.stage_id ?? null,
    child_workflow_run_id: stage?.run.id ?? null,
    child_handoff_id: stage?.handoff.id ?? null,
    child_step_id: stage?.handoff.step.id ?? null,
    input_ready: Boolean(stage),
    child_status: stage?.run.status ?? null,
    child_result_hash: hash,
    child_protected_result: stage?.handoff.output?.protected_result ?? null,
    source_result_hash: protected_result ? hash : null,
  };
}
