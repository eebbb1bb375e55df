/** The sidebar's way to the task that is working or waits for an approval. */
import { computed } from '@preact/signals';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { showView } from '../../../manager/frame/navigation.ts';
import { send } from '../../../manager/frame/page-events.ts';
import type { ActiveTaskTarget } from '../../../windows/bridge/records/navigation.ts';
import { StatusDot } from '../../../windows/look/feedback/Badge.tsx';
import { ready } from '../../models/folder/folder-state.ts';
import { selectTask } from '../history/select-task.ts';
import { openAgent } from '../opening/open-agent.ts';
import { agents, selectedId, selectedRunId } from '../workspace/workspace-state.ts';
import { activeTasksLabel, activeTaskTargets } from './roster-texts.ts';
import './agents.css';

/**
 * Empty until the folder is ready, which hides the link and makes openActiveTask(null) show the
 * agents instead.
 */
export const activeTasks = computed(() => (ready.value ? activeTaskTargets(agents.value) : []));

export function ActiveTaskLink() {
  // The first task alone sets the tone and is the one that a click opens; the label is made from
  // the whole list.
  const first = activeTasks.value[0]?.task;
  if (!first) return null;
  const label = activeTasksLabel(activeTasks.value);
  return (
    <button
      type="button"
      class="sidebar-item active-task-link"
      data-tone={first.awaitingApproval ? 'warn' : 'accent'}
      aria-label={`${label}. Open ${first.label ?? 'the task'}`}
      onClick={() => openActiveTask(null)}
    >
      <StatusDot tone={first.awaitingApproval ? 'warn' : 'accent'}>{label}</StatusDot>
    </button>
  );
}

/** @param target the task that the tray chose among all folders; without one, the present folder's first */
export async function openActiveTask(target: ActiveTaskTarget | null): Promise<void> {
  // A target that lacks a folder or a proper id is treated like none, and the present folder's
  // first task is opened.
  if (typeof target?.cwd === 'string' && isUuid(target.agentId) && isUuid(target.runId)) {
    const { cwd, agentId, runId } = target;
    return send('vextal:open-native-task', { cwd, agentId, runId, source: 'menu' });
  }
  // Read anew at the click, because the task that was drawn may have ended since.
  const first = activeTasks.value[0];
  if (!first) return showView('nativeAgents');
  const { agentId, task } = first;
  await openAgent(agentId);
  // While openAgent was awaited, another agent may have been selected, and that choice must stand.
  // If the run is selected already, there is nothing left to do.
  if (selectedId.value === agentId && selectedRunId.value !== task.runId) await selectTask(agentId, task);
}
