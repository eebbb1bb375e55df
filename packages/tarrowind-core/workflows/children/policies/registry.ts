/*
 * Takes a policy from draft to approval, publication and withdrawal, and answers whether it still
 * holds. Preparing keeps a draft row in memory, approving moves that same row into the folder's
 * store, and a sync tells the service. Withdrawing takes effect locally before the service hears
 * of it. The changes to stored policies run inside the store's `exclusive`, and the set of synced
 * roles is cleared there before each change, so that a following sync looks again.
 */
import { randomUUID } from 'node:crypto';
import { outsideRequestMemo, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import {
  RecipientPolicy,
  type RecipientPolicyAction,
  type RecipientPolicyReview,
  type RecipientPolicyState,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { sameRecord } from '../../../agent/records/digests.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { sortedKeyDigest } from '../../digests.ts';
import { agentOf } from '../../role-approval.ts';
import { checkPeer, checkRecipientPolicy, roleIfAvailable } from './check-policy.ts';
import { policyState } from './policy-state.ts';
import { PolicyStore, type RecipientPolicyRow } from './policy-store.ts';
import { policyChanged, type RecipientPorts, type RoleEntry } from './ports.ts';
import { publishPending } from './publish.ts';
import { configurationDigest, findEligibleRole, rolePeer } from './recipient-roles.ts';

/**
 * Shared by all folders and senders, as one registry serves them all.
 */
const MAX_REVIEWS = 16;
const REVIEW_MS = 300_000;

type Action<Name> = Extract<RecipientPolicyAction, { action: Name }>;

/**
 * The exact row the user was shown. Approval stores this one and builds no new one, so nothing can
 * differ from the review.
 */
interface PendingPolicyReview {
  scope: string;
  review: RecipientPolicyReview;
  row: RecipientPolicyRow;
  sender: DeviceIdentity | undefined;
}

/** The user's permissions for a role to take tasks from one exact parent, without a review of each. One serves all folders. */
export class RecipientPolicyRegistry {
  /**
   * By policy id, which is also the review's id. Held in memory alone, so a restart ends open
   * reviews but not stored policies.
   */
  readonly #pending = new Map<string, PendingPolicyReview>();
  /** The roles of which the service knows all, so that their ticks need not read a folder's hundred policies. */
  readonly #inSync = new Set<string>();

  /** `sender` is the paired device that asks; none for this computer's own window. */
  handle(ports: RecipientPorts, action: RecipientPolicyAction, sender?: DeviceIdentity): Promise<RecipientPolicyState> {
    return withRequestMemo(async () => {
      await ports.current();
      if (sender) await checkPeer(ports, sender);
      const review = action.action === 'prepare' && (await this.#prepare(ports, action, sender));
      if (action.action === 'approve') await this.#approve(ports, action, sender);
      if (action.action === 'revoke') await this.#revoke(ports, action, sender);
      // Read after the action, so the answer shows its effect. An action without an approval id
      // gets the policies of every role the asker may see.
      const state = await policyState(ports, 'approvalId' in action ? action.approvalId : undefined, sender);
      return { ...state, ...(review && { review }) };
    });
  }

  /** Refuses unless the policy still holds. */
  read(ports: RecipientPorts, policyId: string): Promise<RecipientPolicy> {
    return withRequestMemo(async () => {
      const row = await new PolicyStore(ports).row(policyId);
      policyChanged.need(row);
      await checkRecipientPolicy(ports, row);
      return row.policy;
    });
  }

  hasAvailable(ports: RecipientPorts, approvalId: string): Promise<boolean> {
    return withRequestMemo(async () => {
      // Stops at the first policy that can be used, so the rest of the rows are not checked.
      for (const row of await new PolicyStore(ports).rows(approvalId)) {
        if (await roleIfAvailable(ports, row)) return true;
      }
      return false;
    });
  }

  /** Whether `sync` has nothing to do. */
  isInSync(approvalId: string): boolean {
    return this.#inSync.has(approvalId);
  }

  /** Publishes what is still unpublished of one role. */
  sync(ports: RecipientPorts, approvalId: string): Promise<void> {
    return new PolicyStore(ports).exclusive(async () => {
      // Asked inside the section: of two syncs that wait in line, the second sees what the first
      // completed and reads nothing.
      if (this.#inSync.has(approvalId)) return;
      const { published, isComplete } = await withRequestMemo(() => publishPending(ports, approvalId));
      // Until now the same approval could be repeated without harm. Once published, the review is
      // spent.
      for (const id of published) this.#pending.delete(id);
      // Not reached when publishing throws, so the role stays out of the set and its next sync
      // tries again.
      if (isComplete) this.#inSync.add(approvalId);
    });
  }

  async #prepare(
    ports: RecipientPorts,
    action: Action<'prepare'>,
    sender: DeviceIdentity | undefined,
  ): Promise<RecipientPolicyReview> {
    const role = await findEligibleRole(ports, action.approvalId, sender);
    policyChanged.need(role);
    const row = draftRow(ports, role, action);
    await checkRecipientPolicy(ports, row);

    const { scope } = ports;
    const { policy, policyDigest } = row;
    const review = {
      id: policy.id,
      actionHash: sortedKeyDigest({ scope, row, sender: sender ?? null }),
      expiresAt: new Date(serviceNow() + REVIEW_MS).toISOString(),
      policy,
      policyDigest,
      agentName: agentOf(role.approval).name,
    };
    // Ended reviews are cleared here, before the count, so that 16 forgotten ones block new
    // reviews for five minutes at most.
    for (const [id, pending] of this.#pending) if (isOver(pending)) this.#pending.delete(id);
    policyChanged.need(this.#pending.size < MAX_REVIEWS);
    this.#pending.set(policy.id, { scope, review, row, sender });
    // A copy, so that a caller who alters the answer does not alter the pending review.
    return structuredClone(review);
  }

  async #approve(
    ports: RecipientPorts,
    { id, actionHash }: Action<'approve'>,
    sender: DeviceIdentity | undefined,
  ): Promise<void> {
    const pending = this.#pending.get(id);
    // The scope must match too, because a review from another folder sits in the same map.
    policyChanged.need(pending?.scope === ports.scope && pending.review.actionHash === actionHash && !isOver(pending));
    policyChanged.need(sameRecord(pending.sender ?? null, sender ?? null));
    const { row } = pending;
    const approvalId = row.policy.recipient.approval_id;
    const store = new PolicyStore(ports);
    await store.exclusive(async () => {
      // Checked again although `#prepare` did so: up to five minutes have passed, and the role or
      // the parent may have changed.
      await checkRecipientPolicy(ports, row);
      // Cleared before the row is added. If the write fails, the cost is one needless sync; the
      // other order could leave a stored policy that no sync looks for.
      this.#inSync.delete(approvalId);
      await store.add(row);
    });
    // Nobody waits for the service: what fails shows as pending, and the role's next tick sends it again.
    outsideRequestMemo(() => this.sync(ports, approvalId)).catch(() => {});
  }

  async #revoke(
    ports: RecipientPorts,
    { id, approvalId }: Action<'revoke'>,
    sender: DeviceIdentity | undefined,
  ): Promise<void> {
    const store = new PolicyStore(ports);
    const [role, row] = [await ports.role(approvalId), await store.row(id)];
    // The stored row decides who controls the policy, even if the role is gone. For an id that was
    // never approved, the role's own sender stands in. With neither, the request is refused.
    const controller = row?.controller ?? role?.approval.inputSender;
    policyChanged.need(controller && (!sender || sameDeviceIdentity(controller, sender)));
    policyChanged.need(!row || row.policy.recipient.approval_id === approvalId);
    await store.exclusive(async () => {
      await ports.current();
      this.#inSync.delete(approvalId);
      await store.withdraw({ id, approvalId, controller });
    });
    // Ends a review that is still open. For one already stored, `add` would refuse the id by its
    // withdrawal.
    this.#pending.delete(id);
    // Told before the sync, so that a running task is dropped even when the service cannot be
    // reached.
    ports.withdrew(id, approvalId);
    // A failure here reaches the caller, but the withdrawal stays stored as pending. Without the
    // role there is nothing to publish through, so it is left for a later sync.
    if (role) await this.sync(ports, approvalId);
  }
}

function draftRow(ports: RecipientPorts, role: RoleEntry, action: Action<'prepare'>): RecipientPolicyRow {
  const { parent, purpose, maxTaskBytes, maxResultBytes, minutes } = action;
  const { approval, approvalHash } = role;
  // The scope hash covers just these three fields, so two policies with equal purpose and limits
  // share it, whatever their parent or expiry.
  const limits = { purpose, max_task_bytes: maxTaskBytes, max_result_bytes: maxResultBytes };
  // The expiry counts from the draft, not from the approval: with 30 minutes, a review approved
  // after four leaves 26.
  const policy = RecipientPolicy.parse({
    version: 1,
    id: randomUUID(),
    transport: parent.node_id === ports.identity.deviceId ? 'protected_local' : 'paired_native',
    parent,
    recipient: rolePeer(ports, role),
    configuration_digest: configurationDigest(role),
    task_scope: { ...limits, scope_hash: sortedKeyDigest(limits) },
    funding: approval.cliAgent ? 'external_unknown' : 'approved_model_limits',
    expires_at: new Date(serviceNow() + minutes * 60_000).toISOString(),
  });
  return {
    version: 1,
    published: false,
    policy,
    policyDigest: sortedKeyDigest(policy),
    approvalHash,
    controller: approval.inputSender,
    enabled: true,
  };
}

/**
 * Over at the exact moment of expiry, as with `hasExpired` for policies.
 */
function isOver({ review }: PendingPolicyReview): boolean {
  return Date.parse(review.expiresAt) <= serviceNow();
}
