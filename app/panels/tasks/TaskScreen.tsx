/*
 * Lays out the task screen: a header, the task list at the side, and a pane with the settings, the
 * conversation and the composer. What is open or narrow lives in signals outside the component, so
 * the markup, the scrim and the Escape key read the same state. On a narrow screen the list
 * becomes a layer over the pane, and the navigation can lie over both. The scrim's click and
 * Escape end in the same function, which takes away one layer per call.
 */
import { useLayoutEffect } from 'preact/hooks';
import { navigationOpen, showView } from '../../manager/frame/navigation.ts';
import { closeNavigation, MenuButton } from '../../manager/frame/sidebar/drawer.tsx';
import { classes } from '../../windows/look/classes.ts';
import { Button } from '../../windows/look/controls/Button.tsx';
import { ready } from '../models/folder/folder-state.ts';
import { editAgent } from './agents/editor-state.ts';
import { Composer } from './composer/Composer.tsx';
import { newTask } from './composer/composer-state.ts';
import { ModelSetup, RuntimeSettings } from './composer/RuntimeSettings.tsx';
import { Suggestions } from './composer/Suggestions.tsx';
import { ConnectionLine, Toolbar } from './composer/Toolbar.tsx';
import { Conversation } from './history/Conversation.tsx';
import { TaskList } from './history/TaskList.tsx';
import { loadSavedDraft } from './opening/load-saved-draft.ts';
import { openAgent } from './opening/open-agent.ts';
import { closeTaskList, isTaskScreenShown, narrow, taskListOpen } from './workspace/task-screen.ts';
import { selectedAgent } from './workspace/workspace-state.ts';
import './task-screen.css';

/** One agent's tasks, the conversation of the selected one, and the composer. */
export function TaskScreen() {
  // The listener is a module function that reads the signals when a key is pressed, so it can be
  // added once and never goes stale. The cleanup needs that same reference to remove it.
  useLayoutEffect(() => {
    document.addEventListener('keydown', closeByEscape);
    return () => document.removeEventListener('keydown', closeByEscape);
  }, []);

  // On a wide screen the list stands beside the pane, so its open flag alone must not bring up a
  // scrim.
  const listLiesOver = narrow.value && taskListOpen.value;
  return (
    <div class="task-screen">
      <Header />
      <div class="task-side" hidden={narrow.value && !taskListOpen.value}>
        <TaskList onNewTask={newTask} />
      </div>
      <div class="task-pane">
        <div class="task-top">
          <Toolbar />
          <RuntimeSettings onChooseAgent={openAgent} />
          <ModelSetup />
          <ConnectionLine />
        </div>
        <div class="task-talk">
          <Conversation empty={<Suggestions />} />
        </div>
        <Composer onLoadSavedDraft={loadSavedDraft} />
      </div>
      {(navigationOpen.value || listLiesOver) && (
        <div
          class={classes('task-scrim', navigationOpen.value && 'over-all')}
          aria-hidden="true"
          onClick={closeDrawer}
        />
      )}
    </div>
  );
}

/**
 * The heading has a tabIndex of -1 so that code can focus it while the Tab key passes it by. Agent
 * settings needs a ready folder and a selected agent, since the agent is handed to the editor.
 */
function Header() {
  const agent = selectedAgent.value;
  return (
    <header class="task-header">
      <MenuButton />
      <Button kind="quiet" onClick={() => showView('nativeAgents')}>
        ← Agents
      </Button>
      <h1 class="truncate" tabIndex={-1}>
        {agent?.name ?? 'Your agent'}
      </h1>
      <Button kind="quiet" disabled={!ready.value || !agent} onClick={() => editAgent(agent)}>
        Agent settings
      </Button>
      <Button kind="quiet" onClick={() => showView('nativeModels')}>
        Models
      </Button>
    </header>
  );
}

/** Escape closes one layer at a time: a dialog or a menu has it first. */
function closeByEscape(event: KeyboardEvent): void {
  // While an input method is composing, Escape belongs to it. The listener hears keys from the
  // whole document, hence the question whether this screen is shown.
  if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || !isTaskScreenShown()) return;
  // The browser closes an open dialog or popover by itself and need not mark the key as handled,
  // so these are looked up in the page.
  if (!document.querySelector('dialog[open], :popover-open')) closeDrawer();
}

/**
 * With both layers open, the first call closes the navigation and the second the list. With
 * neither open, a call does nothing.
 */
function closeDrawer(): void {
  if (navigationOpen.value) closeNavigation();
  else if (narrow.value && taskListOpen.value) closeTaskList();
}
