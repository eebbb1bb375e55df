/*
 * Sends the panel's requests about receiving permissions to the host and writes the answers into
 * the signals of receiving-state.ts. The exported functions run inside `act`, which hands them the
 * project folder, and put their requests through `ask`. A permission takes two steps:
 * `reviewPermission` turns the form into a review, and `approvePermission` sends back that
 * review's id and hash.
 */
import { batch } from '@preact/signals';
import type {
  RecipientPolicy,
  RecipientPolicyAction,
  RecipientPolicyReview,
} from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { act, call } from '../panel/act.ts';
import {
  invalidateReceiverReview,
  receiverForm,
  receiverPending,
  receiverReview,
  receiverStatus,
  receiverView,
  showReceivers,
} from './receiving-state.ts';

const LIMITS = { maxTaskBytes: 8000, maxResultBytes: 32_000 };

/** Every request ends the review that was prepared before it. */
function ask(cwd: string, action: RecipientPolicyAction) {
  invalidateReceiverReview();
  return call(bridge.nativeDevices.workflowRecipient({ cwd, ...action }));
}

export function refreshReceivers(): Promise<void> {
  return act(async (cwd) => showReceivers(await ask(cwd, { action: 'list' })));
}

export function reviewPermission(): Promise<void> {
  return act(async (cwd) => {
    const { approvalId, parentId, purpose, minutes } = receiverForm.value;
    // The request carries the parent's whole peer record from the last listing, not just the id in
    // the form, so a listing must come first.
    const parent = receiverView.value?.roles.find(({ peer }) => peer.approval_id === parentId)?.peer;
    if (!parent) throw new Failure(UNEXPLAINED, 'The parent role is not listed.');
    const view = await ask(cwd, {
      action: 'prepare',
      approvalId,
      parent,
      purpose,
      ...LIMITS,
      minutes: Number(minutes),
    });
    showReceivers(view);
    if (!view.review) throw new Failure(UNEXPLAINED, 'No review was prepared.');
    // Set after the answer, since `ask` has already cleared the earlier review.
    receiverReview.value = view.review;
  });
}

export function approvePermission(review: RecipientPolicyReview): Promise<void> {
  return act(async (cwd) => {
    // Held before the request goes out, so that a failed approval still leaves its review pending.
    batch(() => {
      receiverPending.value = review;
      receiverStatus.value = null;
    });
    try {
      showReceivers(await ask(cwd, { action: 'approve', id: review.id, actionHash: review.actionHash }));
    } finally {
      // Still the same object when the request failed or the answer did not settle it. Otherwise
      // `showReceivers` has cleared it, and the status set there stands.
      if (receiverPending.value === review) {
        receiverStatus.value = {
          text: 'Waiting for confirmation of this original permission. Refresh receiving rules to reconcile it.',
          tone: 'warn',
        };
      }
    }
  });
}

export function withdrawPermission({ id, recipient }: RecipientPolicy): Promise<void> {
  return act(async (cwd) => {
    await ask(cwd, { action: 'revoke', approvalId: recipient.approval_id, id });
    // What is shown comes from this new list; the answer to the revoke is not used.
    showReceivers(await ask(cwd, { action: 'list' }));
  });
}
