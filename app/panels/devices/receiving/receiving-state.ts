/** The permissions under which a role here takes tasks from a parent role, without a review of each. */
import { batch } from '@preact/signals';
import type {
  RecipientPolicyReview,
  RecipientPolicyState,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type { Status } from '../../models/folder/status-lines.ts';
import { shownProject } from '../panel/panel-state.ts';

/**
 * The minutes are text, as the field gives them; `reviewPermission` converts them to a number.
 */
const FIRST_FORM = { approvalId: '', parentId: '', purpose: '', minutes: '30' };

export const receiverView = shownProject.state<RecipientPolicyState | null>(() => null);
export const receiverForm = shownProject.state(() => FIRST_FORM);
export const receiverReview = shownProject.state<RecipientPolicyReview | null>(() => null);
/** Approved here and not yet seen confirmed. No other is offered meanwhile, lest it be taken for a replacement. */
export const receiverPending = shownProject.state<RecipientPolicyReview | null>(() => null);
export const receiverStatus = shownProject.state<Status | null>(() => null);

const UNSETTLED: Status = {
  text: 'The original permission is waiting for central confirmation. Refresh to reconcile it; do not create a replacement.',
  tone: 'warn',
};
const SETTLED: Status = {
  text: 'Receiving permission uses shared memory in read-only mode. Existing approved local coding permissions are unchanged.',
  tone: 'muted',
};

export function invalidateReceiverReview(): void {
  receiverReview.value = null;
}

/**
 * Takes just the changed fields and keeps the others. A review describes the form as it was, so an
 * edit ends it in the same batch.
 */
export function editReceiverForm(change: Partial<typeof FIRST_FORM>): void {
  batch(() => {
    receiverForm.value = { ...receiverForm.value, ...change };
    invalidateReceiverReview();
  });
}

export function showReceivers(view: RecipientPolicyState): void {
  const ids = view.roles.map(({ peer }) => peer.approval_id);
  // Keeps a chosen role while it is listed, else takes the first one, or '' when there are none.
  // With the ids ann and bo, 'bo' stays and '' becomes 'ann'.
  const listed = (id: string) => (ids.includes(id) ? id : (ids[0] ?? ''));
  const form = receiverForm.value;
  batch(() => {
    receiverView.value = view;
    receiverForm.value = { ...form, approvalId: listed(form.approvalId), parentId: listed(form.parentId) };
    // Must come before the status below, which depends on what is still pending.
    if (receiverPending.value && isSettled(receiverPending.value, view)) receiverPending.value = null;
    // The host can also report unfinished publications when nothing is pending here, and that
    // counts as unsettled too.
    receiverStatus.value = receiverPending.value || view.pendingPublicationIds.length > 0 ? UNSETTLED : SETTLED;
  });
}

/**
 * A withdrawal settles a review by id alone. A confirmation needs the id, the digest and
 * `published` in one row, so a published policy with the same id but another digest leaves the
 * review pending.
 */
function isSettled({ policy: { id }, policyDigest }: RecipientPolicyReview, view: RecipientPolicyState): boolean {
  return (
    view.withdrawnIds.includes(id) ||
    view.policies.some((row) => row.policy.id === id && row.policyDigest === policyDigest && row.published)
  );
}
