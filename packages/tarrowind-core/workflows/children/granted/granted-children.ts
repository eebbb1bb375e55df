import { failureFacts } from '@tarrowind/shared/agent/errors.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { exhaustedBudgetDimension } from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import type {
  Grant,
  GrantedChildRequest,
  GrantedChildrenListing,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { ToolContext } from '../../../agent/run-loop/tool.ts';
import type { OpenedStageResult } from '../../../devices/sealed/workflow-records.ts';
import { PeerExchangeMonitor, repeatedStepsNotice } from '../../chats/exchange-monitor.ts';
import { digestUuid, sortedKeyDigest } from '../../digests.ts';
import { ParentStage } from '../parent-stage.ts';
import type { GrantedTarget } from '../tool-input.ts';
import { orderedDeliveryCheck, orderedDeliveryState } from './delivery-order.ts';
import {
  GrantedEndpoint,
  type GrantedParentOptions,
  grantOf,
  isLive,
  isOnOffer,
  type LocalRequest,
  needsAttention,
  requestsOf,
  rowOf,
} from './endpoint.ts';
import { grantedAgentsOf } from './granted-agents.ts';
import { readGrantedChildResult } from './mailbox.ts';
import { GrantedRecords } from './records.ts';
import {
  budgetRefusal,
  consumedReply,
  GRANTED_ADMISSION,
  orderRefusal,
  type RefusedReply,
  repeatsRefusal,
  statusReply,
  unconfirmedReply,
} from './replies.ts';
import { grantedChildUsage } from './usage.ts';

export interface GrantedChildToolOptions extends GrantedParentOptions {
  onGuardNotice(notice: { kind: string; limit: string; count?: number }): void;
  /** May hear of the same child more than once. */
  onExpiredUnconsumed(requestId: string): void;
}

/** The children that one stage starts under its grants, without a review of each. */
export class GrantedChildren {
  readonly #options: GrantedChildToolOptions;
  readonly #parent: ParentStage;
  readonly #endpoint: GrantedEndpoint;
  readonly #records: GrantedRecords;
  /** It has a conversation for each policy. */
  readonly #monitor: PeerExchangeMonitor;
  readonly #stoppedPolicies = new Set<string>();
  /** A coding CLI may send several requests at once; each must see what those before it have reserved. */
  readonly #requests = new SerialQueue();

  constructor(options: GrantedChildToolOptions) {
    const { persistence } = options.crypto;
    this.#options = options;
    this.#parent = new ParentStage(options, 'granted', needsAttention);
    this.#endpoint = new GrantedEndpoint(options, this.#parent);
    this.#records = new GrantedRecords(this.#parent);
    this.#monitor = new PeerExchangeMonitor({ persistence, scope: `native-granted:${this.#parent.prefix}` });
  }

  async list(call: AbortSignal) {
    const listing = await this.#listing(call);
    const sent = listing.requests.map(({ id, status, execution_status }) => ({
      requestId: id,
      status,
      ...(execution_status && { executionStatus: execution_status }),
    }));
    const refused = (await this.#records.refusals()).filter(({ requestId }) => !rowOf(listing, requestId));
    return {
      grantedAgents: this.#liveGrants(listing).flatMap((grant) => grantedAgentsOf(grant, requestsOf(listing, grant))),
      requests: [
        ...sent.map((request) => ({ ...request, admission: GRANTED_ADMISSION })),
        ...refused.map(({ message, nextAction, acceptance, ...facts }) => facts),
      ],
    };
  }

  request(target: GrantedTarget, task: string, { operationId, signal }: ToolContext): Promise<object> {
    const requestId = digestUuid(`native-granted:${this.#options.parentHandoffId}:${operationId}`);
    return this.#requests.run(() => this.#request({ target, task, taskHash: sha256Hex(task), requestId }, signal));
  }

  /** Undefined when the id is not of a granted child. */
  async observe(id: string, call: AbortSignal): Promise<object | undefined> {
    await this.#parent.guard(call);
    const [local, refused] = await Promise.all([this.#records.request(id), this.#records.refusal(id)]);
    if (!local) return refused ?? undefined;
    // Every step may be taken again, so a lost reply does not cost the parent its run.
    return this.#parent.retried(async () => {
      const listing = await this.#endpoint.list();
      if (refused && !rowOf(listing, id)) {
        await this.#parent.pendingChildRequests([], [id]);
        return refused;
      }
      if (await this.#endsExpired(local, listing)) {
        this.#options.onExpiredUnconsumed(id);
        return statusReply(id, 'expired_unconsumed');
      }
      const row = await this.#endpoint.dispatch(local, listing).catch((failure) => {
        // The service has no room for it yet, as when too many children run at once. The others must still be observed.
        if (rowOf(listing, id) || failureFacts(failure).status !== 409) throw failure;
      });
      if (!row) return unconfirmedReply(id);
      if (row.status !== 'completed' && row.status !== 'consumed') return statusReply(id, row.status);
      return this.#consume(row, grantOf(listing, local.target));
    }, call);
  }

  /** The unresolved requests; when there are none, the stages that an ordered delivery still lacks. */
  async pending(): Promise<string[]> {
    const listing = await this.#listing();
    for (const { id, status } of listing.requests)
      if (status === 'expired_unconsumed') this.#options.onExpiredUnconsumed(id);
    const ids = await this.#parent.settlePending(listing.requests);
    if (ids.length > 0 || this.#stoppedPolicies.size > 0) return ids;
    return this.#liveGrants(listing).flatMap((grant) => {
      const requests = requestsOf(listing, grant);
      const isBroken = requests.some(({ status }) => ['cancelled', 'expired_unconsumed', 'stale'].includes(status));
      const stage = orderedDeliveryState(grant, requests).mandatoryNextStage;
      return stage && !isBroken && !exhaustedBudgetDimension(grant.delegation) ? `stage:${stage}` : [];
    });
  }

  async #request(local: LocalRequest, call: AbortSignal): Promise<object> {
    const { requestId: id, target, task } = local;
    await this.#parent.guard(call);
    const listing = await this.#listing(call);
    const found = this.#endpoint.lookUp(listing, target);
    const isPossible =
      found &&
      isOnOffer(found.grant, found.offer) &&
      Buffer.byteLength(task) <= found.offer.policy.task_scope.max_task_bytes;
    if (!isPossible) throw this.#parent.refusalToAgent();

    const { grant } = found;
    const refused = !rowOf(listing, id) && (await this.#refusalOf(local, grant, requestsOf(listing, grant)));
    if (refused) return refused;
    await this.#parent.guard(call);
    await this.#records.keepRequest(local);
    await this.#parent.pendingChildRequests([id]);
    try {
      return statusReply(id, (await this.#endpoint.dispatch(local, listing)).status);
    } catch {
      await this.#parent.guard();
      const overBudget = grant.delegation && (await this.#refusedByService(local).catch(() => this.#parent.guard()));
      return overBudget || unconfirmedReply(id);
    }
  }

  /** Why a new request must not be sent, if there is a reason. */
  async #refusalOf(
    { requestId: id, target, task }: LocalRequest,
    grant: Grant,
    requests: GrantedChildRequest[],
  ): Promise<RefusedReply | undefined> {
    const earlier = await this.#records.refusal(id);
    if (earlier) return earlier;
    const decision = orderedDeliveryCheck(grant, requests, target.policy_id);
    if (!decision.allowed) return this.#records.keepRefusal(orderRefusal(id, decision));
    const overBudget = await this.#refuseOverBudget(id, grant);
    if (overBudget) return overBudget;
    // The service would never take it, and it would keep the parent from finishing for good.
    if (grant.children_reserved >= grant.review.draft.max_children) throw this.#parent.refusalToAgent();

    const message = { messageId: `task:${id}`, direction: 'out', content: task } as const;
    const { stopped, repeats } = await this.#monitor.observe(target.policy_id, message);
    if (!stopped) return undefined;
    const refusal = await this.#records.keepRefusal(repeatsRefusal(id, repeats));
    this.#noteStopped(target.policy_id, repeats);
    return refusal;
  }

  async #refuseOverBudget(id: string, grant: Grant): Promise<RefusedReply | undefined> {
    const dimension = exhaustedBudgetDimension(grant.delegation);
    if (!dimension) return undefined;
    const refusal = await this.#records.keepRefusal(budgetRefusal(id, grant));
    this.#options.onGuardNotice({ kind: 'delegation_refused', limit: dimension === 'usd_micros' ? 'cost' : dimension });
    return refusal;
  }

  /** After a request failed: the budget may have run out since it was last listed. */
  async #refusedByService({ requestId: id, target }: LocalRequest): Promise<RefusedReply | undefined> {
    const listing = await this.#endpoint.list();
    const grant = grantOf(listing, target);
    const refusal = grant && !rowOf(listing, id) ? await this.#refuseOverBudget(id, grant) : undefined;
    if (refusal) await this.#parent.pendingChildRequests([], [id]);
    return refusal;
  }

  /** Tells the service, if the grant has run out before the child's result was taken. */
  async #endsExpired(local: LocalRequest, listing: GrantedChildrenListing): Promise<boolean> {
    const [grant, row] = [grantOf(listing, local.target), rowOf(listing, local.requestId)];
    if (!grant || !row) return false;
    this.#endpoint.checkRow(local, row);
    if (row.status === 'expired_unconsumed') return true;
    if (row.status === 'consumed' || row.status === 'cancelled') return false;
    if (Date.parse(grant.expires_at) > this.#parent.now()) return false;
    await this.#endpoint.expire(row.id);
    return true;
  }

  async #consume(row: GrantedChildRequest, grant: Grant | undefined): Promise<object> {
    const { id, source_result_hash, claim } = row;
    needsAttention.need(source_result_hash);
    const result = await readGrantedChildResult(this.#parent.crypto, this.#endpoint.bindingOf(row), row);
    const { status } = result.execution;
    if (status !== 'completed') await this.#records.keepUncompleted(id, status);
    const usage = grant?.delegation && grantedChildUsage(result, grant.delegation, claim.policy.funding);
    await this.#endpoint.consume(id, source_result_hash, usage);
    // The result is consumed: the agent gets it, whatever becomes of the count.
    const stoppedAfter = await this.#watchResult(row, result).catch(() => undefined);
    await this.#parent.guard();
    return consumedReply(id, result, stoppedAfter);
  }

  /** The number of repeats, if they have stopped the exchange. */
  async #watchResult({ id, policy_id }: GrantedChildRequest, { execution, checks, evidence }: OpenedStageResult) {
    for (const { kind, value } of evidence)
      if (kind === 'artifact') await this.#monitor.progress(policy_id, `artifact:${sortedKeyDigest(value)}`);
    // Like an artifact, a check that ends otherwise than before is something new, whatever the answer says.
    const verdicts = checks.map((check) => isRecord(check) && check.status);
    await this.#monitor.progress(policy_id, `checks:${JSON.stringify(verdicts)}`);
    // The record around the answer is much the same in every result, and would outweigh a short one.
    const { value } = execution;
    const content = isRecord(value) && typeof value.text === 'string' ? value.text : JSON.stringify(value);
    const message = { messageId: `result:${id}`, direction: 'in', content } as const;
    const { stopped, repeats } = await this.#monitor.observe(policy_id, message);
    if (!stopped) return undefined;
    this.#noteStopped(policy_id, repeats);
    return repeats;
  }

  #noteStopped(policyId: string, count: number): void {
    if (this.#stoppedPolicies.has(policyId)) return;
    this.#stoppedPolicies.add(policyId);
    this.#options.onGuardNotice(repeatedStepsNotice(count));
  }

  /** With how each consumed child ended, which the service need not know. */
  async #listing(call?: AbortSignal): Promise<GrantedChildrenListing> {
    const listing = await this.#parent.retried(() => this.#endpoint.list(), call);
    for (const row of listing.requests)
      if (row.status === 'consumed') row.execution_status ??= await this.#records.uncompletedStatus(row.id);
    return listing;
  }

  #liveGrants({ grants }: GrantedChildrenListing): Grant[] {
    return grants.filter((grant) => isLive(grant, this.#parent.now()));
  }
}
