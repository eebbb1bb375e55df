import { batch } from '@preact/signals';
import type { WorkflowStatusView } from '@tarrowind/core/devices/requests/roles.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { error, hostCode } from '../../../windows/copy/failures/error.ts';
import { call } from '../panel/act.ts';
import { shownProject } from '../panel/panel-state.ts';
import { addingWorkflow, selectedWorkflowRole, setupTrouble, showStatus } from './roles-state.ts';
import { formOpen, offerChoices } from './setup/role-form.ts';

const UNAVAILABLE = 'Workflow setup is unavailable. Check project permissions, paired devices and the server version.';

/** The roles' part of a refresh. When it fails, the rest of the panel is still of use. */
export async function loadRoles(cwd: string): Promise<void> {
  const isCurrent = shownProject.ask();
  try {
    const status = await readStatus(cwd);
    showStatus(status);
    const wantsForm = !status.review || addingWorkflow.value;
    if (!wantsForm) formOpen.value = false;
    const [{ personas }, { agents }] = await call(
      Promise.all([bridge.nativeDevices.workflowChoices(cwd), bridge.nativeAgent.localAgents(cwd)]),
    );
    batch(() => {
      offerChoices(personas, agents);
      setupTrouble.value = null;
      formOpen.value = wantsForm;
    });
  } catch (failure) {
    if (!isCurrent()) throw failure;
    batch(() => {
      setupTrouble.value = { text: whyUnavailable(failure), tone: 'danger' };
      formOpen.value = false;
    });
  }
}

/** Of the selected role, unless that is gone. */
async function readStatus(cwd: string): Promise<WorkflowStatusView> {
  const ofFolder = await call(bridge.nativeDevices.workflowStatus(cwd));
  if (!ofFolder.roles?.some(({ id }) => id === selectedWorkflowRole.value)) return ofFolder;
  return { ...ofFolder, ...(await call(bridge.nativeDevices.workflowStatus(cwd, selectedWorkflowRole.value))) };
}

/** What to check would be wrong advice in Private mode, for one. Only a code tells that, not the failure's words. */
function whyUnavailable(failure: unknown): string {
  const code = hostCode(failure);
  return code && code !== 'NATIVE_DEVICE_UNAVAILABLE' ? error(failure) : UNAVAILABLE;
}
