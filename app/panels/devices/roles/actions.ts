/*
 * Carries out the user's choices about workflow roles: adding, approving, selecting, retrying and
 * disabling. Those that reach the host run inside `act` and end in a refresh. The status is read
 * for the selected role, so `showRole` sets the selection before it refreshes.
 */
import { batch } from '@preact/signals';
import type { RoleReviewView } from '@tarrowind/core/devices/requests/roles.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { act, call, note } from '../panel/act.ts';
import { refresh } from '../panel/refresh.ts';
import { addingWorkflow, selectedWorkflowRole } from './roles-state.ts';
import { dropRoleReview, formOpen } from './setup/role-form.ts';

export function beginAddingRole(): void {
  batch(() => {
    addingWorkflow.value = true;
    formOpen.value = true;
  });
}

export function cancelAddingRole(): void {
  batch(() => {
    addingWorkflow.value = false;
    formOpen.value = false;
    dropRoleReview();
  });
}

/** A review is used once: after a failure the user needs a new one. */
export function approveRole({ id, actionHash }: RoleReviewView): Promise<void> {
  return act(async (cwd) => {
    dropRoleReview();
    await call(bridge.nativeDevices.workflowApprove({ cwd, id, actionHash }));
    // The review's id serves as the role's id from here on, so the approved role becomes the
    // selected one.
    await showRole(cwd, id);
    note('Workflow access approved for this exact agent, role, folder and controller.', 'ok');
  });
}

export function chooseRole(id: string): Promise<void> {
  return act((cwd) => showRole(cwd, id));
}

export function retryRole(id: string): Promise<void> {
  return act(async (cwd) => {
    await call(bridge.nativeDevices.workflowRetry(cwd, id));
    // Not `showRole`: a retry leaves the selection and any adding under way as they are.
    await refresh(cwd);
    note('Connection checked. Uncertain actions still require review and will not run again.');
  });
}

export function disableRole(id: string): Promise<void> {
  return act(async (cwd) => {
    await call(bridge.nativeDevices.workflowDisable(cwd, id));
    // With no selection, the refresh reads the folder's own status instead of asking for the
    // disabled role.
    await showRole(cwd, undefined);
    note('Selected workflow role stopped and its credential revoked. Other roles keep their access.', 'ok');
  });
}

function showRole(cwd: string, id: string | undefined): Promise<void> {
  // The batch inside `cancelAddingRole` joins this one, so subscribers see the new selection and
  // the closed form together.
  batch(() => {
    selectedWorkflowRole.value = id;
    cancelAddingRole();
  });
  return refresh(cwd);
}
