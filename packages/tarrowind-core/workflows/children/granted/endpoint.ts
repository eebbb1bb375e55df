/** The service's side of granted children. Nothing that it answers is believed unless it is of this parent and this task. */
import type { ChildUsageReport } from '@tarrowind/shared/contracts/workflows/children/delegation-budget.ts';
import type {
  Grant,
  GrantedChildAction,
  GrantedChildRequest,
  GrantedChildrenListing,
  GrantTarget,
} from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { between, type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import { sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { sortedKeyDigest } from '../../digests.ts';
import type { ParentOptions, ParentStage } from '../parent-stage.ts';
import type { GrantedTarget } from '../tool-input.ts';
import { type GrantedChildBinding, peerIdentityOf, sendGrantedChildInput } from './mailbox.ts';

/**
 * Shared by the checks below, so whichever one fails, the caller gets this same message.
 */
export const needsAttention: Refusal = refusal(
  () => new Error('The original automatic native child needs attention. Do not replace it or infer task acceptance.'),
);

export interface GrantedParentOptions extends ParentOptions {
  parentAgentId: string;
  parentApprovalId: string;
  request(action: GrantedChildAction): Promise<GrantedChildrenListing>;
}

export interface LocalRequest {
  target: GrantedTarget;
  task: string;
  /**
   * Compared with the hash in the row and the one in its claim, which ties both to this task.
   */
  taskHash: string;
  /**
   * Chosen on this side and sent as the row's id, so a repeated dispatch finds the row it reserved
   * before.
   */
  requestId: string;
}

/**
 * A grant has ended at the exact moment of its expiry. A date that cannot be parsed gives NaN,
 * which compares as false, so the grant is not live.
 */
export function isLive({ revoked_at, expires_at }: Grant, now: number): boolean {
  return !revoked_at && Date.parse(expires_at) > now;
}

/**
 * The target's own flag and the grant's list of available policies must agree.
 */
export function isOnOffer(grant: Grant, { available, policy }: GrantTarget): boolean {
  return available && grant.available_policy_ids.includes(policy.id);
}

export function rowOf({ requests }: GrantedChildrenListing, id: string): GrantedChildRequest | undefined {
  return requests.find((row) => row.id === id);
}

/**
 * Finds the grant even if it is revoked or expired; `lookUp` adds that check.
 */
export function grantOf({ grants }: GrantedChildrenListing, { grant_id }: GrantedTarget): Grant | undefined {
  return grants.find(({ id }) => id === grant_id);
}

export function requestsOf({ requests }: GrantedChildrenListing, grant: Grant): GrantedChildRequest[] {
  return requests.filter(({ grant_id }) => grant_id === grant.id);
}

/**
 * Turns each step of a granted child's life into an action for the service and checks the listing
 * that comes back. Calls go through `#send`, which checks whose listing it is; the methods then
 * check the row they asked about.
 */
export class GrantedEndpoint {
  readonly #options: GrantedParentOptions;
  readonly #parent: ParentStage;

  constructor(options: GrantedParentOptions, parent: ParentStage) {
    this.#options = options;
    this.#parent = parent;
  }

  list(): Promise<GrantedChildrenListing> {
    return this.#send({ action: 'list', lease_id: this.#options.leaseId });
  }

  /** Undefined unless a live grant holds exactly this target. */
  lookUp(listing: GrantedChildrenListing, target: GrantedTarget): { grant: Grant; offer: GrantTarget } | undefined {
    // The id and the digest must both match, so a policy that changed under the same id is not
    // found.
    const grant = grantOf(listing, target);
    const offer = grant?.review.targets.find(
      ({ policy, policy_digest }) => policy.id === target.policy_id && policy_digest === target.policy_digest,
    );
    if (!grant || !offer || !isLive(grant, this.#parent.now())) return undefined;
    // A missing or ended grant is an ordinary answer, but a policy that does not hash to its
    // stated digest is refused.
    needsAttention.need(offer.policy_digest === sortedKeyDigest(offer.policy));
    return { grant, offer };
  }

  /** Does what is still undone of reserving the child and giving it its task. */
  async dispatch(local: LocalRequest, listing: GrantedChildrenListing): Promise<GrantedChildRequest> {
    const { requestId: id, taskHash: task_hash, target } = local;
    // `kind` is left out of the action; the other target fields are sent as they are.
    const { kind, ...names } = target;
    const lease_id = this.#options.leaseId;
    const found = this.lookUp(listing, target);
    let row = rowOf(listing, id);
    // A child that is already reserved may go on after its target is taken off offer; a new one
    // may not. Either way the grant must be live.
    needsAttention.need(found && (row || isOnOffer(found.grant, found.offer)));
    // Reserves only when the listing has no row with this id, so a dispatch that was cut short
    // resumes instead of reserving twice.
    row ??= rowOf(await this.#send({ action: 'request', lease_id, id, ...names, task_hash }), id);
    needsAttention.need(row && row.status !== 'stale');
    this.checkRow(local, row);
    needsAttention.need(row.claim.policy_digest === target.policy_digest);
    needsAttention.need(sameRecord(row.claim.policy, found.offer.policy));
    // A cancelled row is returned without sending the task. It may lack a run, but then it must
    // not name a handoff or a step either.
    if (row.status === 'cancelled') {
      needsAttention.need(row.child_workflow_run_id || !(row.child_handoff_id || row.child_step_id));
      return row;
    }
    // Taken before the early return, so a row whose input is already there must also name its run,
    // handoff and step.
    const binding = this.bindingOf(row);
    if (row.input_ready) return row;

    const sent = await sendGrantedChildInput(this.#parent.crypto, binding, local.task);
    const input =
      'native_envelope' in sent ? { protected_input: sent.native_envelope } : { local_input: sent.native_local_child };
    const after = rowOf(await this.#send({ action: 'input', lease_id, id, ...input }), id);
    // The child may be cancelled while its input is on the way, which is accepted; any other row
    // without ready input is refused.
    needsAttention.need(after && after.status !== 'stale' && (after.input_ready || after.status === 'cancelled'));
    this.checkRow(local, after);
    // The task was prepared for the first binding, so the row must still name the same child and
    // claim.
    needsAttention.need(sameRecord(this.bindingOf(after), binding));
    return after;
  }

  /** The row and its claim are of the request that was stored here. */
  checkRow({ requestId, target, taskHash }: LocalRequest, { claim, ...row }: GrantedChildRequest): void {
    const { parentHandoffId, leaseId } = this.#options;
    needsAttention.need(row.policy_id === target.policy_id && row.policy_digest === target.policy_digest);
    needsAttention.need(row.grant_id === target.grant_id && claim.grant_id === target.grant_id);
    needsAttention.need(row.task_hash === taskHash && claim.task_hash === taskHash && claim.request_id === requestId);
    needsAttention.need(claim.parent_handoff_id === parentHandoffId && claim.parent_lease_id === leaseId);
  }

  /**
   * All three ids must be present, so this fails for a row that has no child yet.
   */
  bindingOf(row: GrantedChildRequest): GrantedChildBinding {
    const { child_workflow_run_id: runId, child_handoff_id: handoffId, child_step_id: stepId, claim } = row;
    needsAttention.need(runId && handoffId && stepId);
    return { projectId: this.#options.projectId, runId, handoffId, stepId, claim };
  }

  /**
   * The usage field is left out entirely when there is no report. An answer whose row is not
   * marked consumed counts as a failure.
   */
  async consume(id: string, source_result_hash: string, usage: ChildUsageReport | undefined): Promise<void> {
    const action = { action: 'consume', lease_id: this.#options.leaseId, id, source_result_hash } as const;
    needsAttention.need(rowOf(await this.#send({ ...action, ...(usage && { usage }) }), id)?.status === 'consumed');
  }

  async expire(id: string): Promise<void> {
    const listing = await this.#send({ action: 'expire', lease_id: this.#options.leaseId, id });
    needsAttention.need(rowOf(listing, id)?.status === 'expired_unconsumed');
  }

  /**
   * One grant or row of another parent refuses the whole listing, so callers need not filter for
   * ownership.
   */
  async #send(action: GrantedChildAction): Promise<GrantedChildrenListing> {
    const { request, projectId, parentHandoffId } = this.#options;
    const listing = await between(() => this.#parent.guard())(() => request(action));
    needsAttention.need(listing.project_id === projectId && listing.grants.every((grant) => this.#isOwn(grant)));
    needsAttention.need(listing.requests.every((row) => row.parent_handoff_id === parentHandoffId));
    return listing;
  }

  /**
   * The approved peer must match in agent, approval and device. Its device identity is built with
   * this device's own account id before the comparison.
   */
  #isOwn({ parent_handoff_id, review }: Grant): boolean {
    const { parentHandoffId, parentRunId, leaseId, parentAgentId, parentApprovalId, crypto } = this.#options;
    const { workflow_run_id, lease_id, peer } = review.parent;
    return (
      parent_handoff_id === parentHandoffId &&
      workflow_run_id === parentRunId &&
      lease_id === leaseId &&
      peer.agent_id === parentAgentId &&
      peer.approval_id === parentApprovalId &&
      sameDeviceIdentity(peerIdentityOf(crypto.identity.accountId, peer), crypto.identity)
    );
  }
}
