/*
 * Shows the folding part that lists permissions to receive tasks and lets the user add or withdraw
 * one. The list, the form, the review and the status line each follow signals in
 * receiving-state.ts, which the actions are there to change. receiverPending ties them together:
 * while it is set the form is hidden, so a second permission cannot be started, and its policy can
 * be withdrawn from the list.
 */
import type { RecipientPolicyState } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { List, Row } from '../../../windows/look/layout/List.tsx';
import { localTime } from '../panel/local-time.ts';
import { PartStatus } from '../panel/PartStatus.tsx';
import { refreshReceivers, withdrawPermission } from './actions.ts';
import { PermissionForm, PermissionReview } from './NewPermission.tsx';
import { receiverPending, receiverStatus, receiverView } from './receiving-state.ts';

type Permission = RecipientPolicyState['policies'][number];

/**
 * Opening the part loads the rules only while there is no view yet. Closing it loads nothing, and
 * opening it again shows what is already there until the user presses refresh.
 */
export function ReceivingRules() {
  return (
    <div class="device-part">
      <Disclosure
        title="Automatic child receiving"
        onToggle={(open) => open && !receiverView.value && refreshReceivers()}
      >
        <div class="stack">
          <p class="device-help">
            Allow a specific approved parent to send tasks to another agent here for up to one hour. Results return
            privately to that native parent. This does not accept the parent’s work. For a parent on another computer,
            review the same receiving rules from its Flow on the web.
          </p>
          <div class="cluster">
            <Button onClick={refreshReceivers}>Refresh receiving rules</Button>
          </div>
          <Permissions />
          {!receiverPending.value && <PermissionForm />}
          <PermissionReview />
          <PartStatus status={receiverStatus.value} />
        </div>
      </Disclosure>
    </div>
  );
}

function Permissions() {
  const permissions = receiverView.value?.policies ?? [];
  const pending = receiverPending.value?.policy;
  // A pending policy gets the extra row only while the list lacks it. With p1 and p2 listed and p3
  // pending, p3 is the extra row; once p3 is listed, its ordinary row takes over and it is not
  // shown twice.
  const unlisted = pending && !permissions.some(({ policy }) => policy.id === pending.id);
  // A pending policy alone is enough to show the list, since its row is the way to withdraw it.
  if (permissions.length === 0 && !unlisted) return null;
  return (
    <List label="Receiving permissions">
      {permissions.map((permission) => (
        <PermissionRow key={permission.policy.id} permission={permission} />
      ))}
      {unlisted && (
        <Row
          title="Unconfirmed receiving permission"
          detail="Keep the original permission or withdraw it before creating another."
          actions={<Button onClick={() => withdrawPermission(pending)}>Withdraw unconfirmed permission</Button>}
        />
      )}
    </List>
  );
}

/**
 * Only a permission that is both disabled and published has no button, because its withdrawal is
 * complete. One whose withdrawal is still pending keeps the button, so it can be tried again.
 */
function PermissionRow({ permission }: { permission: Permission }) {
  const { policy, enabled, published } = permission;
  return (
    <Row
      title={policy.task_scope.purpose}
      detail={`${stateOf(permission)} · expires ${localTime(policy.expires_at)}`}
      actions={
        (enabled || !published) && (
          <Button aria-description={policy.task_scope.purpose} onClick={() => withdrawPermission(policy)}>
            Withdraw permission
          </Button>
        )
      }
    />
  );
}

/**
 * enabled says which way the permission was set, and published whether that has been confirmed.
 * With enabled false, the row reads 'Withdrawal pending' until published turns true, then
 * 'Withdrawn'.
 */
function stateOf({ enabled, published }: Permission): string {
  if (enabled) return published ? 'Enabled' : 'Waiting for confirmation';
  return published ? 'Withdrawn' : 'Withdrawal pending';
}
