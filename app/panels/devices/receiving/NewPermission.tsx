/*
 * Takes the details of a permission to receive tasks, then shows the resulting policy for approval
 * as a second step. Each field passes its own change to editReceiverForm, and submitting runs
 * reviewPermission. PermissionReview appears while receiverReview holds a review. Its text is
 * built from that review and not from the form, so what the user reads is the same object that
 * approvePermission gets.
 */
import { useLayoutEffect, useRef } from 'preact/hooks';
import { submitTo } from '../../../windows/kit/submit-to.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Field, NumberInput, TextArea } from '../../../windows/look/controls/Field.tsx';
import { localTime } from '../panel/local-time.ts';
import { approvePermission, reviewPermission } from './actions.ts';
import {
  editReceiverForm,
  invalidateReceiverReview,
  receiverForm,
  receiverReview,
  receiverView,
} from './receiving-state.ts';

/**
 * Shared by the submit button and the cancel handler, which finds the button by it to hand the
 * focus back.
 */
const REVIEW_BUTTON = 'review-permission';

/**
 * The browser checks the limits before reviewPermission runs: a purpose of at most 1000 characters
 * and 1 to 60 minutes, in line with the hour that the help text promises. The minutes arrive from
 * the input as text and are kept in the form that way.
 */
export function PermissionForm() {
  const { approvalId, parentId, purpose, minutes } = receiverForm.value;
  return (
    <form class="stack" aria-label="New receiving permission" onSubmit={submitTo(reviewPermission)}>
      <div class="cluster device-fields">
        <RoleField label="Receiving agent" value={approvalId} onChange={(id) => editReceiverForm({ approvalId: id })} />
        <RoleField
          label="Parent on this computer"
          value={parentId}
          onChange={(id) => editReceiverForm({ parentId: id })}
        />
      </div>
      <Field label="Task purpose">
        <TextArea
          required
          rows={2}
          maxLength={1000}
          value={purpose}
          onChange={(text) => editReceiverForm({ purpose: text })}
        />
      </Field>
      <div class="cluster device-fields">
        <Field label="Permission duration in minutes">
          <NumberInput
            required
            min={1}
            max={60}
            value={minutes}
            onChange={(text) => editReceiverForm({ minutes: text })}
          />
        </Field>
        <Button id={REVIEW_BUTTON} type="submit">
          Review receiving permission
        </Button>
      </div>
    </form>
  );
}

/**
 * Both fields offer the same roles and store the approval_id, not the name. An agent "Writer" with
 * the persona "Editor" reads "Writer · Editor". Before the view is loaded there are no entries.
 */
function RoleField(field: { label: string; value: string; onChange(id: string): void }) {
  const roles = receiverView.value?.roles ?? [];
  const entries = roles.map(({ peer, agentName, personaName }) => ({
    value: peer.approval_id,
    label: `${agentName} · ${personaName}`,
  }));
  return <Chooser required entries={entries} {...field} />;
}

export function PermissionReview() {
  const review = receiverReview.value;
  const text = useRef<HTMLParagraphElement>(null);
  // Each new review takes the focus, so that a screen reader reads it out; the negative tabIndex
  // lets the paragraph accept focus from code alone. The whole box, not just the text, is then
  // scrolled into sight. Without a review the ref is null and nothing happens. The hook stands
  // above the early return because hooks must run in the same order at every drawing.
  useLayoutEffect(() => {
    text.current?.focus({ preventScroll: true });
    text.current?.parentElement?.scrollIntoView({ block: 'nearest' });
  }, [review]);
  if (!review) return null;

  const { task_scope: scope, expires_at } = review.policy;
  // Focus first, then the review goes: the button that was pressed disappears with it.
  const cancel = () => {
    document.getElementById(REVIEW_BUTTON)?.focus();
    invalidateReceiverReview();
  };
  return (
    <div class="stack device-review">
      <p ref={text} tabIndex={-1}>
        {`${review.agentName} may receive tasks from the selected parent for “${scope.purpose}” until ${localTime(expires_at)}. Each task is limited to ${scope.max_task_bytes} bytes and each result to ${scope.max_result_bytes} bytes. Results remain private to the native parent; a separate Flow grant limits child count and concurrency.`}
      </p>
      <div class="cluster">
        <Button kind="primary" onClick={() => approvePermission(review)}>
          Approve receiving permission
        </Button>
        <Button onClick={cancel}>Cancel review</Button>
      </div>
    </div>
  );
}
