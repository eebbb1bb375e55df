/*
 * Wires the task workspace to the window's events, the roster and the loading of the folder, and
 * starts the polling. Nothing is returned to undo this, so a second call would add the listeners
 * and effects again. Most reactions end in saving the view or refreshing the roster.
 */
import { effect, untracked } from '@preact/signals';
import { showView } from '../../manager/frame/navigation.ts';
import { on } from '../../manager/frame/page-events.ts';
import { ready, timesLoaded } from '../models/folder/folder-state.ts';
import { activeTasks, openActiveTask } from './agents/ActiveTaskLink.tsx';
import { dropNoticesOfReadyClis } from './agents/cli-setup.ts';
import { editor, followEditorCli, resetEditor, takeSavedModel } from './agents/editor-state.ts';
import { followTaskCli, offerSavedModel } from './composer/composer-state.ts';
import { saveUnsaved } from './drafts/read-view.ts';
import { persistView } from './drafts/save-view.ts';
import { leaveFolder } from './opening/context-reset.ts';
import { followOpenedAgent, openAgent } from './opening/open-agent.ts';
import { selectFromOutside } from './opening/open-from-outside.ts';
import { startPolling } from './runs/poll.ts';
import { followSentTask } from './runs/start.ts';
import { startCheckingAgain } from './workspace/check-again.ts';
import { followRoster, refreshRoster } from './workspace/refresh-roster.ts';
import { isRosterInSight } from './workspace/task-screen.ts';
import { selectedAgent } from './workspace/workspace-state.ts';

/** Has the task workspace follow the folder, the host and the rest of the window. */
export function startTaskWorkspace(): void {
  on('vextal:context-reset', leaveFolder);
  on('vextal:context-reset', resetEditor);
  on('vextal:model-saved', takeSavedModel);
  on('vextal:model-saved', offerSavedModel);
  on('vextal:select-native-task', selectFromOutside);
  on('vextal:open-active-task', openActiveTask);
  on('vextal:return-to-agent', returnToAgent);
  addEventListener('pagehide', () => persistView());
  addEventListener('focus', refreshWhatIsInSight);

  followRoster(followOpenedAgent);
  // The flag tells a whole reading of the roster from a partial one; this step and the next act on
  // whole ones only.
  followRoster((whole) => whole && dropNoticesOfReadyClis());
  followRoster((whole) => {
    // A reading does not wait for it.
    if (whole) void saveUnsaved();
  });
  followTaskCli();
  followSentTask();
  followEditorCli();
  // Runs again when timesLoaded changes and at no other signal, since untracked hides whatever
  // catchUp reads. At 0 no folder has loaded yet, so the first run does nothing.
  effect(() => {
    if (timesLoaded.value > 0) untracked(catchUp);
  });
  startPolling();
  startCheckingAgain();
}

/** Nothing is read or saved while the folder is not ready. */
function catchUp(): void {
  persistView();
  void refreshRoster();
}

/**
 * Active tasks keep the refresh going even while the roster itself is out of sight.
 */
function refreshWhatIsInSight(): void {
  if (isRosterInSight() || activeTasks.value.length > 0) void refreshRoster();
}

/**
 * An open editor wins over the selected agent, so returning leads to the agents view and not away
 * from the editor.
 */
function returnToAgent(): void {
  const agent = selectedAgent.value;
  if (editor.value || !agent || !ready.value) showView('nativeAgents');
  else void openAgent(agent.id);
}
