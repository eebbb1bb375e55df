/** Whether the panel is there, and which project it shows. */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { mayLeaveConversation } from '../conversation/actions.ts';
import { act } from './act.ts';
import { busy, canShare, clearState, cwd, folders, offered, opening, panelStatus } from './panel-state.ts';
import { refresh } from './refresh.ts';

let signInEnded = false;

export async function offerPanel(): Promise<void> {
  await initialize(false).catch(() => {
    offered.value = false;
  });
}

/** For each showing of Settings: the first project may have been linked meanwhile. */
export function lookForProject(): void {
  if (offered.value && !cwd.value) void offerPanel();
}

export async function openPanel(): Promise<void> {
  if (busy.value) return;
  try {
    if (!(await initialize(true))) return;
  } catch (failure) {
    return panelStatus.fail(failure, 'Could not load your project folders.');
  }
  opening.value = {};
  await act(refresh);
}

export async function chooseProject(folder: string): Promise<void> {
  if (!(await mayShow(folder))) return;
  switchTo(folder);
  await act(refresh);
}

/** The panel stays away until the page loads again. */
export function invalidate(): void {
  signInEnded = true;
  batch(() => {
    clearState();
    offered.value = false;
    opening.value = undefined;
  });
}

/** Lists the projects, and answers whether the panel may be shown. It may follow the folder of the Agents screen. */
async function initialize(useSelectedWorkspace: boolean): Promise<boolean> {
  if (!(await bridge.nativeDevices.available()).available) return false;
  const [workspaces, selected, agent] = await Promise.all([
    bridge.nativeAgent.workspaces(),
    useSelectedWorkspace ? bridge.nativeAgent.selectedWorkspace() : null,
    bridge.nativeAgent.available(),
  ]);

  const linked = workspaces.filter((workspace) => workspace.project_id);
  const roots = linked.map(({ root }) => root);
  const next = [selected?.root, cwd.value, roots[0]].find((root) => root && roots.includes(root)) ?? '';
  if (!(await mayShow(next)) || signInEnded) return false;

  batch(() => {
    offered.value = true;
    folders.value = linked;
    canShare.value = agent.available;
    switchTo(next);
  });
  return true;
}

async function mayShow(folder: string): Promise<boolean> {
  return folder === cwd.value || mayLeaveConversation('projects');
}

function switchTo(folder: string): void {
  if (folder === cwd.value) return;
  batch(() => {
    clearState();
    cwd.value = folder;
  });
}
