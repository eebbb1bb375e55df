/*
 * Lets a parent stage hand tasks to children that a person must review, and brings their sealed
 * results back. A request is sealed and noted under an id of its own before it is sent. Observing
 * that id polls the service's listing, sends the request again if it is missing or has expired,
 * and opens the result once the row carries one. Every answer to an action passes the same checks
 * of project, parent and reviewer before it is used. The object keeps no request state itself:
 * that lies in the parent's records and in the listing.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  NativeChildAction,
  NativeChildListing,
  NativeChildRequest,
  NativeChildTarget,
} from '@tarrowind/shared/contracts/workflows/children/reviewed-children.ts';
import { between, type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { isOutage } from '../../../agent/outages.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { ToolContext } from '../../../agent/run-loop/tool.ts';
import {
  type ChildBinding,
  readNativeChildResult,
  resendNativeChildRequest,
  sealNativeChildRequest,
  targetOfNativeChildRequest,
} from '../../../devices/sealed/child-records.ts';
import type { DeviceEnvelope } from '../../../devices/sealed/envelope.ts';
import type { DeviceIdentity } from '../../../devices/sealed/identity.ts';
import { digestUuid } from '../../digests.ts';
import { type ParentOptions, ParentStage, UNACCEPTED } from '../parent-stage.ts';
import { unconfirmedReply, waitingReply } from './replies.ts';

/**
 * With the 2 second pause, one observation looks at 0, 2, 4 and so on up to 14 seconds, and a last
 * time at 15: nine looks at most. Slow answers make it fewer.
 */
const OBSERVE_MS = 15_000;
const POLL_MS = 2000;

/**
 * The checks below share this one message, so its text does not tell which of them failed.
 */
const reviewed: Refusal = refusal(
  () => new Error('The reviewed native child operation is stopped or requires reconciliation.'),
);

export interface NativeChildToolOptions extends ParentOptions {
  /** The device on which a person reviews each request. */
  reviewer: DeviceIdentity;
  request(action: NativeChildAction): Promise<NativeChildListing>;
  /** Only for a role that was approved for children on its own computer. */
  sameHost?: { agentId: string; approvalId: string; targets(): Promise<NativeChildTarget[]> } | undefined;
}

/** The children of one stage that a person reviews one by one. Request and result travel sealed, through the reviewer. */
export class ReviewedChildren {
  readonly #options: NativeChildToolOptions;
  readonly #parent: ParentStage;

  constructor(options: NativeChildToolOptions) {
    this.#options = options;
    this.#parent = new ParentStage(options, 'reviewed', reviewed);
  }

  async list(call: AbortSignal): Promise<Pick<NativeChildListing, 'targets' | 'requests'>> {
    const { targets, requests } = await this.#listing(call);
    return { targets: [...targets, ...(await this.#sameHostTargets(call))], requests };
  }

  async request(target: NativeChildTarget, task: string, { operationId, signal }: ToolContext) {
    const { leaseId, parentHandoffId } = this.#options;
    await this.#parent.guard(signal);
    // A same-host target comes back from the agent, so it is compared as a whole record with a
    // freshly fetched list. Without `sameHost` that list is empty, and such a target is refused.
    if (target.kind === 'same_host_native') {
      const isOffered = (await this.#sameHostTargets(signal)).some((other) => sameRecord(other, target));
      if (!isOffered) throw this.#parent.refusalToAgent();
    }
    // Derived from the parent's handoff and the operation, so the same call repeated arrives at
    // the same id and does not become a second child.
    const id = digestUuid(`native-child:${parentHandoffId}:${operationId}`);
    const seal = () => sealNativeChildRequest(this.#parent.crypto, this.#binding({ id, target }), task);
    const protected_request = await this.#parent.retried(seal, signal);
    // Must come before sending. If the reply is lost and the listing lacks the row, this note is
    // what lets `observe` tell a lost request from an unknown id.
    await this.#parent.pendingChildRequests([id]);

    const action = { action: 'request', lease_id: leaseId, id, target, protected_request } as const;
    // Any failure here leaves the outcome open, as the request may have arrived. The guard that
    // follows comes before the reply, so a stage it refuses is not told to go on observing.
    const listing = await this.#parent.retried(() => this.#send(action), signal).catch(() => undefined);
    await this.#parent.guard(signal);
    if (!listing) return unconfirmedReply(id);
    const row = rowOf(listing, id);
    // A repeated call may find its row already dispatched or further, which is fine. Only another
    // target or an ended request is refused.
    reviewed.need(row && sameRecord(row.target, target) && row.status !== 'cancelled' && row.status !== 'stale');
    return waitingReply(row);
  }

  /** Waits a while for the result, and consumes it. */
  async observe(id: string, call: AbortSignal) {
    // Limits the polling, not the calls: the time is checked after a look, so even a slow first
    // answer is still used.
    const deadline = performance.now() + OBSERVE_MS;
    for (;;) {
      const listed = rowOf(await this.#listing(call), id);
      await this.#parent.guard(call);
      // An id missing from the listing is acceptable as long as this parent has noted it as
      // pending. Then it is taken for lost and sent again below.
      const isUnknown = !listed && !(await this.#parent.pendingChildRequests()).includes(id);
      if (isUnknown || listed?.status === 'cancelled') throw this.#parent.refusalToAgent();
      // The envelope's expiry counts only during review. At `expiresAt` 1000, a `pending_review`
      // row is sent again once the clock shows 1000, while a dispatched row is kept however old
      // its envelope is.
      const hasArrived =
        listed && (listed.status !== 'pending_review' || listed.protected_request.expiresAt > this.#parent.now());
      const row = hasArrived ? listed : await this.#sendAgain(id, call);
      reviewed.need(row.status !== 'stale');
      if (row.protected_result) return this.#consume(row, row.protected_result, call);

      const left = deadline - performance.now();
      if (left <= 0) return waitingReply(row);
      // The last pause is cut to the time left. An abort during the pause surfaces as the shared
      // refusal and not as the timer's own error.
      await sleep(Math.min(POLL_MS, left), undefined, { signal: this.#parent.until(call) }).catch(() => {
        throw reviewed.error();
      });
    }
  }

  /**
   * One stale row fails the whole question before anything is settled, so the stage cannot pass
   * over it as finished work.
   */
  async pending(): Promise<string[]> {
    const { requests } = await this.#listing();
    reviewed.need(requests.every(({ status }) => status !== 'stale'));
    return this.#parent.settlePending(requests);
  }

  /**
   * Opens the result, compares it with the row, reports it as consumed, and only then returns it.
   * A mismatch thus leaves the row unconsumed at the service.
   */
  async #consume(row: NativeChildRequest, envelope: DeviceEnvelope, call: AbortSignal) {
    const { id, status, review } = row;
    const open = () => readNativeChildResult(this.#parent.crypto, this.#binding(row), envelope);
    const result = await this.#parent.retried(open, call).catch((failure) => {
      // An outage says nothing about the envelope and is passed on unchanged. Other failures
      // become advice to the agent, which might otherwise start the work anew.
      if (isOutage(failure)) throw failure;
      throw new Error(
        'The saved native child result needs attention. Its encrypted delivery could not be opened; review the original request in Flow. Do not launch a replacement child.',
      );
    });
    const { sourceResultHash: hash, childRunId, childHandoffId, agentId, approvalId } = result;
    // `consumed` is accepted beside `relayed`, so that a result can be read again when the reply
    // to an earlier consumption was lost.
    reviewed.need((status === 'relayed' || status === 'consumed') && review);
    // The hash inside the sealed result must equal both hashes in the row, which ties what was
    // opened to what the service lists. The ids below do the same for the run and the reviewed
    // agent.
    reviewed.need(hash === row.source_result_hash && hash === row.child_result_hash);
    reviewed.need(childRunId === row.child_workflow_run_id && childHandoffId === row.child_handoff_id);
    reviewed.need(agentId === review.agent_id && approvalId === review.approval_id);

    const action = { action: 'consume', lease_id: this.#options.leaseId, id, source_result_hash: hash } as const;
    reviewed.need(rowOf(await this.#parent.retried(() => this.#send(action), call), id)?.status === 'consumed');
    return {
      requestId: id,
      status: 'consumed',
      ...result,
      provenance: 'human_reviewed_native_child',
      ...UNACCEPTED,
      accounting: 'original_child_assignment',
    };
  }

  /** It was lost on its way, or its envelope, which lives an hour, ended before the person came to it. */
  #sendAgain(id: string, call: AbortSignal): Promise<NativeChildRequest> {
    // The target is read from this device's record of the request and not from the agent. Without
    // a record there is nothing to repeat, and the call is refused. The id stays the same, so the
    // service gets the same request and not another one.
    return this.#parent.retried(async () => {
      const target = await targetOfNativeChildRequest(this.#parent.crypto, id);
      reviewed.need(target);
      const protected_request = await resendNativeChildRequest(this.#parent.crypto, this.#binding({ id, target }));
      const action = { action: 'request', lease_id: this.#options.leaseId, id, target, protected_request } as const;
      const row = rowOf(await this.#send(action), id);
      reviewed.need(row && sameRecord(row.target, target));
      return row;
    }, call);
  }

  async #sameHostTargets(call: AbortSignal): Promise<NativeChildTarget[]> {
    const { sameHost, crypto } = this.#options;
    if (!sameHost) return [];
    const { agentId, approvalId } = sameHost;
    const targets = await this.#parent.retried(sameHost.targets, call);
    // One unfit target fails the entire list. Each must be on this very device and epoch, name
    // this parent, and differ from it in both agent and approval: sharing either one is enough to
    // be refused.
    for (const target of targets) {
      reviewed.need(target.kind === 'same_host_native');
      reviewed.need(target.node_id === crypto.identity.deviceId && target.node_epoch === crypto.identity.epoch);
      reviewed.need(target.parent_agent_id === agentId && target.parent_approval_id === approvalId);
      reviewed.need(target.agent_id !== agentId && target.approval_id !== approvalId);
    }
    await this.#parent.guard();
    return targets;
  }

  #listing(call?: AbortSignal): Promise<NativeChildListing> {
    return this.#parent.retried(() => this.#send({ action: 'list', lease_id: this.#options.leaseId }), call);
  }

  /** Every answer is the whole listing, which must be of this parent and its reviewer. */
  async #send(action: NativeChildAction): Promise<NativeChildListing> {
    const { request, projectId, parentHandoffId, parentRunId, crypto, reviewer } = this.#options;
    const listing = await between(() => this.#parent.guard())(() => request(action));
    reviewed.need(listing.project_id === projectId);
    // A single row of another parent, device epoch or reviewer voids the whole answer, even if the
    // row being sought is in order.
    for (const row of listing.requests) {
      reviewed.need(row.parent_handoff_id === parentHandoffId && row.parent_workflow_run_id === parentRunId);
      reviewed.need(row.parent_node_id === crypto.identity.deviceId && row.parent_node_epoch === crypto.identity.epoch);
      reviewed.need(row.reviewer_device_id === reviewer.deviceId && row.reviewer_device_epoch === reviewer.epoch);
    }
    return listing;
  }

  /**
   * Sealing, sending again and opening all take their binding from here, so they cannot drift
   * apart. The peer is the reviewer, not the child's computer.
   */
  #binding({ id, target }: Pick<NativeChildRequest, 'id' | 'target'>): ChildBinding {
    const { projectId, parentRunId, parentHandoffId, reviewer } = this.#options;
    return { projectId, parentRunId, parentHandoffId, requestId: id, target, peer: reviewer };
  }
}

function rowOf({ requests }: NativeChildListing, id: string): NativeChildRequest | undefined {
  return requests.find((row) => row.id === id);
}
