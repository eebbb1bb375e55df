/** Keeps the roles' state and activity fresh while they are in sight. It never touches what the user is filling in. */
import type { WorkflowStatusView } from '@tarrowind/core/devices/requests/roles.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { visit } from '../../../manager/frame/navigation.ts';
import { pollInSight } from '../../../manager/frame/poll-in-sight.ts';
import { busy, cwd, opening, ownDevice, shownProject } from '../panel/panel-state.ts';
import { activity, selectedWorkflowRole, showStatus } from './roles-state.ts';

const MONITOR_MS = 10_000;

export function startMonitor(): void {
  pollInSight(MONITOR_MS, isShown, readAgain);
}

function isShown(): boolean {
  return Boolean(visit.value.view?.key === 'settings' && opening.value && ownDevice.value?.paired);
}

async function readAgain(): Promise<void> {
  if (busy.value) return;
  const isCurrent = shownProject.ask();
  // What an action reads is newer, even if the action is over by the time this answer comes.
  let overtaken = false;
  const stopWatching = busy.subscribe((running) => {
    overtaken ||= running;
  });
  const status = await readStatus(cwd.value, selectedWorkflowRole.value).catch(() => null);
  stopWatching();
  if (overtaken || !isCurrent()) return;
  if (status) showStatus(status);
  else activity.value = [];
}

/** The role's controller may have removed it, and a question about a role that is gone is refused. */
async function readStatus(folder: string, role: string | undefined): Promise<WorkflowStatusView> {
  try {
    return await bridge.nativeDevices.workflowStatus(folder, role);
  } catch (failure) {
    if (!role) throw failure;
    const ofFolder = await bridge.nativeDevices.workflowStatus(folder);
    if (ofFolder.roles?.some(({ id }) => id === role)) throw failure;
    return ofFolder;
  }
}
