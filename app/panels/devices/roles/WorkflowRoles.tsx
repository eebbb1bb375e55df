/*
 * Lays out the devices panel's section on workflow roles, from choosing a role through its
 * activity to setting up a new one. The parts defined here read shared signals instead of taking
 * state as props, and their buttons call the functions of actions.ts, which change those signals
 * and refresh. `WorkflowRoles` keeps just the heading's ref, for moving the focus when a role is
 * approved.
 */
import type { RoleReviewView } from '@tarrowind/core/devices/requests/roles.ts';
import { useRef } from 'preact/hooks';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Conversation } from '../conversation/Conversation.tsx';
import { PartStatus } from '../panel/PartStatus.tsx';
import { ReceivingRules } from '../receiving/ReceivingRules.tsx';
import { approveRole, beginAddingRole, cancelAddingRole, chooseRole, disableRole, retryRole } from './actions.ts';
import { Activity } from './activity/Activity.tsx';
import { addingWorkflow, selectedWorkflowRole, setupTrouble, workflowStatus } from './roles-state.ts';
import { RoleForm } from './setup/RoleForm.tsx';
import { RoleReview } from './setup/RoleReview.tsx';
import { currentState, roleOption, statusLine } from './status-line.ts';
import './roles.css';

/**
 * Limits the offer to add a role: at sixteen the button goes, unless adding has already begun and
 * it is needed to cancel.
 */
const MAX_ROLES = 16;

export function WorkflowRoles() {
  const heading = useRef<HTMLHeadingElement>(null);
  // The long review goes away, and the new role appears far above where it was.
  const approve = (review: RoleReviewView) => {
    // Done before `approveRole` drops the review, while the pressed button still exists.
    // `preventScroll` leaves the scrolling to the next line, which puts the heading at the top.
    heading.current?.focus({ preventScroll: true });
    heading.current?.scrollIntoView({ block: 'start' });
    return approveRole(review);
  };

  return (
    <section class="card stack" aria-labelledby="workflow-roles">
      <div>
        <h3 ref={heading} id="workflow-roles" tabIndex={-1}>
          Workflow execution on this computer
        </h3>
        <p class="device-help">
          Connect a saved CLI, local model or direct API agent to approved, encrypted assignments from one trusted
          device. This runs independently of app updates and remote chats. Each run still needs its workflow approval;
          completion does not accept a feature.
        </p>
      </div>
      <RoleChooser />
      <RoleStatus />
      <Activity />
      <Conversation />
      <ReceivingRules />
      <RoleForm />
      <RoleReview onApprove={approve} />
      <RoleControls />
    </section>
  );
}

function RoleChooser() {
  // A status that is not loaded and one without a list both count as no roles, and then there is
  // nothing to choose from.
  const roles = workflowStatus.value?.roles ?? [];
  if (roles.length === 0) return null;
  const adding = addingWorkflow.value;
  return (
    <div class="cluster role-chooser">
      <Chooser
        label="Approved role"
        entries={roles.map((role) => ({ value: role.id, label: roleOption(role, Date.now()) }))}
        value={selectedWorkflowRole.value ?? ''}
        onChange={chooseRole}
      />
      {/* One button for both, so that cancelling keeps the focus. */}
      {(adding || roles.length < MAX_ROLES) && (
        <Button onClick={adding ? cancelAddingRole : beginAddingRole}>
          {adding ? 'Cancel adding role' : 'Add another role'}
        </Button>
      )}
    </div>
  );
}

function RoleStatus() {
  const status = workflowStatus.value;
  // Trouble with the setup hides the role's own status, which may date from before the failure.
  return <PartStatus status={setupTrouble.value ?? (status && statusLine(status, Date.now()))} />;
}

/** Both name their role: a request without one would reach a role that the user did not choose. */
function RoleControls() {
  const status = workflowStatus.value;
  const id = selectedWorkflowRole.value;
  if (!status || !id) return null;
  // Retrying is for an enabled role that needs attention. It stays available while another role is
  // being added; disabling does not.
  const canRetry = status.enabled && currentState(status) === 'needs_attention';
  // In this case neither button would show, so the empty wrapper is left out as well.
  if (!canRetry && addingWorkflow.value) return null;
  return (
    <div class="cluster device-part">
      {canRetry && <Button onClick={() => retryRole(id)}>Retry connection</Button>}
      {!addingWorkflow.value && <Button onClick={() => disableRole(id)}>Stop and disable selected role</Button>}
    </div>
  );
}
