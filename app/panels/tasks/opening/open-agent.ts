/** The way into an agent's task screen. */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { showView } from '../../../manager/frame/navigation.ts';
import { agentFolder, ready, root } from '../../models/folder/folder-state.ts';
import { blankSignature, placeKey, unreadEdits } from '../drafts/kept-views.ts';
import { readView } from '../drafts/read-view.ts';
import { persistView, rememberOpenedAgent } from '../drafts/save-view.ts';
import { applyView, viewState } from '../drafts/shown-view.ts';
import { stateSignature } from '../drafts/view-record.ts';
import { history, loadHistory } from '../history/load-history.ts';
import { readRun, restoreRun } from '../runs/read.ts';
import { hasBrokenOff } from '../runs/run-facts.ts';
import { runs, selectedRun } from '../runs/task-run.ts';
import {
  findAgent,
  openedAgent,
  selectedAgent,
  selectedId,
  selectedRunId,
  unchangedView,
  viewHydrating,
} from '../workspace/workspace-state.ts';

const tasksAskedFor = openedAgent.state(() => false);

/** Shows an agent with the draft and the task that it was left with. It never starts work, and never rejects. */
export async function openAgent(id: string, { navigate = true } = {}): Promise<void> {
  if (!ready.value || !findAgent(id)) return;
  const isOther = selectedId.value !== id;
  if (isOther) select(id);
  // The folder's last agent comes back by itself, which must not put off a task that is being opened from outside.
  if (isOther && navigate) unchangedView.end();
  if (navigate) showView('nativeAgent');

  const isOpen = openedAgent.ask();
  await completeOpening();
  if (isOpen() && navigate) rememberOpenedAgent();
}

/** For after each reading of the roster. */
export async function followOpenedAgent(whole: boolean): Promise<void> {
  const run = selectedRun.value;
  // The user may have seen to what kept it from being resumed.
  if (whole && run && hasBrokenOff(run)) void readRun(run);
  if (selectedId.value) void completeOpening();
  else if (whole) await reopenLastAgent();
}

export async function restoreSelectedTask(): Promise<void> {
  const [agentId, runId] = [selectedId.value, selectedRunId.value];
  if (!agentId || !runId || selectedRun.value?.confirmed.value === false) return;
  await restoreRun(agentId, { runId, state: 'recovering', label: 'Saved task', recalled: true });
}

function select(id: string): void {
  persistView();
  batch(() => {
    openedAgent.end();
    selectedId.value = id;
    viewHydrating.value = true;
    blankSignature.value = stateSignature(viewState());
    const edit = unreadEdits.value.get(placeKey({ cwd: root.value, agentId: id }));
    if (edit) applyView(edit.state);
  });
}

/** Fetches whatever the opened agent still lacks: a read may have failed, or the folder was not ready for it. */
async function completeOpening(): Promise<void> {
  const isOpen = openedAgent.ask();
  await readView();
  if (!isOpen() || !ready.value) return;
  const isFirstTime = !tasksAskedFor.value;
  tasksAskedFor.value = true;
  restoreActiveTasks();
  if (!history.value) void loadHistory();
  if (isFirstTime || !selectedRun.value) await restoreSelectedTask();
}

function restoreActiveTasks(): void {
  const agent = selectedAgent.value;
  for (const task of agent?.activeTasks ?? []) {
    if (agent && !runs.value.get(task.runId)?.confirmed.value) void restoreRun(agent.id, task);
  }
}

async function reopenLastAgent(): Promise<void> {
  const isCurrent = agentFolder.ask();
  const { state } = await bridge.nativeAgent.getLocalView({ cwd: root.value });
  if (isCurrent() && !selectedId.value && state?.selectedAgentId) {
    void openAgent(state.selectedAgentId, { navigate: false });
  }
}
