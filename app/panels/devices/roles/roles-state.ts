/** The roles that this computer serves in the shown project. */
import { batch, computed } from '@preact/signals';
import type { WorkflowStatusView } from '@tarrowind/core/devices/requests/roles.ts';
import type { Status } from '../../models/folder/status-lines.ts';
import { shownProject } from '../panel/panel-state.ts';

export const workflowStatus = shownProject.state<WorkflowStatusView | null>(() => null);
export const selectedWorkflowRole = shownProject.state<string | undefined>(() => undefined);
/** Apart from the status, as it is taken away when it may be out of date. */
export const activity = shownProject.state<NonNullable<WorkflowStatusView['activity']>>(() => []);
export const setupTrouble = shownProject.state<Status | null>(() => null);
export const addingWorkflow = shownProject.state(() => false);

/** The role that a status tells of. */
export function roleOf({ roles, review }: WorkflowStatusView) {
  return roles?.find(({ id }) => id === review?.id);
}

export const peerChat = computed(() => workflowStatus.value?.peerChat === true);

export function showStatus(status: WorkflowStatusView): void {
  batch(() => {
    workflowStatus.value = status;
    selectedWorkflowRole.value = status.review?.id;
    activity.value = status.activity ?? [];
    // Without a role only the setup is of interest, and a status does not say whether that works again.
    if (status.review) setupTrouble.value = null;
  });
}
