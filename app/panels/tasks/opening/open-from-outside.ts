/** Opens a task that the tray, the sidebar or a workflow names. */
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { focusHeading } from '../../../manager/frame/navigation.ts';
import type { TaskTarget } from '../../../manager/frame/page-events.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { agentFolder, ready, root } from '../../models/folder/folder-state.ts';
import { rosterStatus } from '../../models/folder/status-lines.ts';
import { selectTask } from '../history/select-task.ts';
import { showApproval } from '../runs/approval.ts';
import { selectedRun } from '../runs/task-run.ts';
import { refreshRoster } from '../workspace/refresh-roster.ts';
import { findAgent, selectedId, unchangedView } from '../workspace/workspace-state.ts';
import { openAgent } from './open-agent.ts';

/**
 * Each request takes a turn here, which ends the claim of the one before it.
 */
const navigations = new Scope();

/** Yields silently to a later request, and to anything that the user does in the meantime. Never rejects. */
export async function selectFromOutside({ cwd, agentId, runId }: TaskTarget): Promise<void> {
  // A task of another folder is ignored without a message.
  if (!ready.value || cwd !== root.value) return;
  // All three are taken before the first wait, so that a change during the roster's refresh counts
  // too.
  const [isSameFolder, isNewest, isUntouched] = [agentFolder.ask(), navigations.next(), unchangedView.ask()];
  const isWanted = () => isSameFolder() && isNewest();
  try {
    await refreshRoster();
    if (!isWanted() || !isUntouched() || !findAgent(agentId)) return;
    const { id, state, localTask, approval } = await bridge.nativeAgent.status(runId, cwd);
    if (!isWanted() || !isUntouched()) return;
    // The answer must be about the task and the agent that were asked for, or nothing is opened.
    if (id !== runId || localTask?.agentId !== agentId) throw new Failure(UNEXPLAINED);

    // The check for an untouched view is left out from here on, because openAgent itself ends that
    // claim when it switches agents.
    const isShown = () => isWanted() && selectedId.value === agentId;
    await openAgent(agentId);
    if (!isShown()) return;
    await selectTask(agentId, { runId, state, label: localTask.label || localTask.task || 'Workflow task' });
    const run = selectedRun.value;
    // The user may have selected another task while this one was read, and the focus must not be
    // moved then.
    if (!isShown() || run?.id !== runId) return;
    if (approval) showApproval(run, 'nearest');
    else focusHeading();
  } catch (failure) {
    // Told while the same folder is open. After a change of folder the message would concern tasks
    // that are no longer shown.
    if (isSameFolder()) rosterStatus.fail(failure, 'Couldn’t open the workflow task. Refresh its activity.');
  }
}
