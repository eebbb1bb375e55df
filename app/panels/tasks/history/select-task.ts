import { batch } from '@preact/signals';
import { viewChanged } from '../drafts/save-view.ts';
import { restoreRun } from '../runs/read.ts';
import { runs, type TaskOutline } from '../runs/task-run.ts';
import { focusOn, narrow, PLACES, taskListOpen } from '../workspace/task-screen.ts';
import { continueFromRunId, selectedRunId } from '../workspace/workspace-state.ts';

/** Shows a task in the conversation, and ends when it has been read. Never rejects. */
export async function selectTask(agentId: string, task: TaskOutline): Promise<void> {
  const isInList = document.getElementById(PLACES.taskList)?.contains(document.activeElement);
  if (narrow.value && taskListOpen.value && isInList) focusOn('conversation');
  batch(() => {
    taskListOpen.value = false;
    selectedRunId.value = task.runId;
    // Opening a result never turns an unsent draft into a continuation of it.
    if (continueFromRunId.value !== task.runId) continueFromRunId.value = null;
  });
  viewChanged();
  const isUnconfirmed = runs.value.get(task.runId)?.confirmed.value === false;
  if (!isUnconfirmed) await restoreRun(agentId, task);
}
