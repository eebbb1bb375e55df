import { root } from '../../native-agent-panel/folder/folder-state.ts';
import { addRun, runs, type TaskOutline } from './task-run.ts';

/** Makes sure that the window has an entry for a task that the host knows. Never rejects. */
export async function restoreRun(agentId: string, task: TaskOutline): Promise<void> {
  if (!runs.value.has(task.runId)) addRun(agentId, root.value, task);
}
