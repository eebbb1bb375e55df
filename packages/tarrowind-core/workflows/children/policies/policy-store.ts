/** The receiving policies of one folder, and their withdrawals. */
import { closed, list, Sha256Hex, Uuid, unique } from '@tarrowind/shared/contracts/fields.ts';
import { RecipientPolicy } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { z } from 'zod';
import { sameRecord } from '../../../agent/records/digests.ts';
import type { Persistence } from '../../../devices/sealed/crypto-context.ts';
import { DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { policyChanged, type RecipientPorts } from './ports.ts';

/**
 * Counts distinct ids over rows and withdrawals together: a policy and its own withdrawal take one
 * place, not two.
 */
const MAX_POLICIES = 100;

/**
 * `published` belongs to the present state of the row, not to the policy as such: a new withdrawal
 * sets it back to false, along with `enabled`.
 */
const RecipientPolicyRow = closed({
  version: z.literal(1),
  /** The service knows this state of the row. */
  published: z.boolean(),
  policy: RecipientPolicy,
  policyDigest: Sha256Hex,
  approvalHash: z.string(),
  /** The paired device whose user approved the role. */
  controller: DeviceIdentity,
  enabled: z.boolean(),
});
export type RecipientPolicyRow = z.output<typeof RecipientPolicyRow>;

/**
 * Carries its own role and controller because it may exist without a row, when the id was
 * withdrawn before any approval.
 */
const PolicyWithdrawal = closed({ id: Uuid, approvalId: Uuid, controller: DeviceIdentity, published: z.boolean() });
export type PolicyWithdrawal = z.output<typeof PolicyWithdrawal>;

const Ids = unique(list(Uuid, 0, MAX_POLICIES), (id) => id, 'Policy ids must not repeat.');
const Withdrawals = list(PolicyWithdrawal, 0, MAX_POLICIES);

/**
 * A policy is already expired at the very millisecond of `expires_at`, by the service's clock
 * rather than the local one.
 */
export function hasExpired({ policy }: RecipientPolicyRow): boolean {
  return Date.parse(policy.expires_at) <= serviceNow();
}

/** Whatever writes must run inside `exclusive`. */
export class PolicyStore {
  readonly #store: Persistence;
  /**
   * The bare key holds the list of ids, `key:<id>` one row each, and `key:withdrawn` the
   * withdrawals. The scope in it keeps folders apart.
   */
  readonly #key: string;

  constructor({ store, scope }: Pick<RecipientPorts, 'store' | 'scope'>) {
    this.#store = store;
    this.#key = `native-recipient-policies:${scope}`;
  }

  /**
   * The section is named by the key, so separate `PolicyStore` objects of one scope wait for each
   * other.
   */
  exclusive<T>(work: () => Promise<T>): Promise<T> {
    return this.#store.exclusive(this.#key, work);
  }

  async row(id: string): Promise<RecipientPolicyRow | undefined> {
    const stored = await this.#store.read(`${this.#key}:${id}`);
    return stored === null ? undefined : policyChanged.read(RecipientPolicyRow, stored);
  }

  /** In the order of their approval. */
  async rows(recipientApprovalId?: string): Promise<RecipientPolicyRow[]> {
    // An id whose row is gone is skipped, not reported as a failure.
    const rows = await Promise.all((await this.#ids()).map((id) => this.row(id)));
    return rows
      .filter((row) => row !== undefined)
      .filter(({ policy }) => !recipientApprovalId || policy.recipient.approval_id === recipientApprovalId);
  }

  async withdrawals(): Promise<PolicyWithdrawal[]> {
    return policyChanged.read(Withdrawals, (await this.#store.read(`${this.#key}:withdrawn`)) ?? []);
  }

  /** The same row again changes nothing. */
  async add(row: RecipientPolicyRow): Promise<void> {
    const { id } = row.policy;
    const stored = await this.row(id);
    // Refuses another row under a known id, and an id that was withdrawn, even if the withdrawal
    // came first. A stored row already marked published also differs from its draft, so the draft
    // cannot be added again and reset it.
    policyChanged.need((!stored || sameRecord(stored, row)) && !(await this.#withdrawalOf(id)));
    if ((await this.#ids()).includes(id)) return;
    await this.#makeRoom();
    // The row goes in before its id. A crash between the two leaves a row that is not listed, and
    // adding the same row again passes the check above and completes the list.
    await this.#writeRow(row);
    // Read again, since `#makeRoom` may just have shortened the list.
    await this.#store.write(this.#key, [...(await this.#ids()), id]);
  }

  /** Also of an id that was never approved. */
  async withdraw({ id, approvalId, controller }: Omit<PolicyWithdrawal, 'published'>): Promise<void> {
    const earlier = await this.#withdrawalOf(id);
    if (earlier) {
      // A repeated withdrawal must name the same role and controller as the first.
      policyChanged.need(earlier.approvalId === approvalId && sameDeviceIdentity(earlier.controller, controller));
    } else {
      // A listed id already has its place, so a full folder can still withdraw its own policies.
      if (!(await this.#ids()).includes(id)) await this.#makeRoom();
      // Written before the row is disabled: from here on `add` refuses the id, even if the next
      // write does not happen.
      await this.#writeWithdrawals([...(await this.withdrawals()), { id, approvalId, controller, published: false }]);
    }
    const row = await this.row(id);
    // A repeat keeps what the service already knows: once the withdrawal is published, the row is
    // not turned back to pending.
    if (row) await this.#writeRow({ ...row, enabled: false, published: earlier?.published ?? false });
  }

  /**
   * Writes back the whole row it is given, so the caller must hold the current one and stay inside
   * the same `exclusive`.
   */
  markPublished(row: RecipientPolicyRow): Promise<void> {
    return this.#writeRow({ ...row, published: true });
  }

  async markWithdrawalPublished(id: string): Promise<void> {
    const row = await this.row(id);
    // The row first, and disabled here too: a crash may have come between the two writes of `withdraw`.
    if (row) await this.#writeRow({ ...row, enabled: false, published: true });
    const all = await this.withdrawals();
    await this.#writeWithdrawals(all.map((other) => (other.id === id ? { ...other, published: true } : other)));
  }

  /** A policy lives an hour at most, so a full list forgets what can never be used again. */
  async #makeRoom(): Promise<void> {
    const withdrawals = await this.withdrawals();
    // Leaves a place for one more: 99 distinct ids pass, 100 do not.
    const hasRoom = (ids: string[], withdrawn: PolicyWithdrawal[]) =>
      new Set([...ids, ...withdrawn.map(({ id }) => id)]).size < MAX_POLICIES;
    if (hasRoom(await this.#ids(), withdrawals)) return;

    const rows = await this.rows();
    const expired = rows.filter(hasExpired).map(({ policy }) => policy.id);
    const live = rows.map(({ policy }) => policy.id).filter((id) => !expired.includes(id));
    // Keeps each withdrawal whose row is still live, published or not, so that the id cannot be
    // added again. Without a live row it stays just while the service has yet to hear of it and
    // the policy has not expired. A published withdrawal of an unlisted id is therefore dropped.
    const kept = withdrawals.filter(({ id, published }) => live.includes(id) || !(published || expired.includes(id)));
    // Checked before the first write, so a refusal leaves the folder as it was.
    policyChanged.need(hasRoom(live, kept));
    await this.#store.write(this.#key, live);
    await this.#writeWithdrawals(kept);
  }

  async #ids(): Promise<string[]> {
    return policyChanged.read(Ids, (await this.#store.read(this.#key)) ?? []);
  }

  async #withdrawalOf(policyId: string): Promise<PolicyWithdrawal | undefined> {
    return (await this.withdrawals()).find(({ id }) => id === policyId);
  }

  #writeRow(row: RecipientPolicyRow): Promise<void> {
    return this.#store.write(`${this.#key}:${row.policy.id}`, row);
  }

  #writeWithdrawals(withdrawals: PolicyWithdrawal[]): Promise<void> {
    return this.#store.write(`${this.#key}:withdrawn`, withdrawals);
  }
}
