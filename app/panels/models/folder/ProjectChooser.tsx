/*
 * Draws the project controls from the shared folder signals: the chooser with its context line,
 * the refresh button and the buttons that mend a folder that is not ready. Choosing, refreshing
 * and signing in go to the folder modules or the bridge, while linking is only announced as a page
 * event. The result comes back through the signals, which draw the controls again.
 */
import type { ComponentChildren } from 'preact';
import { bridge } from '../../../manager/frame/bridge.ts';
import { send } from '../../../manager/frame/page-events.ts';
import { action } from '../../../windows/kit/action.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { changeFolder } from './change-folder.ts';
import { folders, projectAction, readiness, root } from './folder-state.ts';
import { listFolders } from './list-folders.ts';
import { projectContext, projectEntry } from './project-context.ts';
import { rosterStatus } from './status-lines.ts';
import './folder.css';

/** The "Project" chooser, any buttons beside it, and the project's context under it. */
export function ProjectChooser({ children }: { children?: ComponentChildren }) {
  // Undefined while no folder is chosen. The chooser is then left out, but the children beside it
  // are still drawn.
  const folder = folders.value.find((row) => row.root === root.value);
  const context = projectContext(folder, readiness.value.context);
  return (
    <div class="project-chooser">
      <div class="cluster">
        {folder && (
          <Chooser
            label="Project"
            title={root.value}
            entries={folders.value.map(projectEntry)}
            value={root.value}
            onChange={changeFolder}
          />
        )}
        {children}
      </div>
      {context && <p class="caption">{context}</p>}
    </div>
  );
}

/**
 * The action is created once for the module, so its busy state is shared by all the refresh
 * buttons on the page.
 */
export function RefreshButton() {
  return (
    <Button icon="refresh" busy={refresh.busy.value} onClick={refresh.run}>
      Refresh
    </Button>
  );
}

/** The ways to get a folder that is ready. */
export function ProjectActions() {
  // The first button is there in each state, and `projectAction` adds at most one primary button.
  // Only the review sends the present root along.
  return (
    <>
      <Button icon="folder-plus" onClick={() => send('vextal:project-link-request', {})}>
        Create or link project
      </Button>
      {projectAction.value === 'review-link' && (
        <Button kind="primary" onClick={() => send('vextal:project-link-request', { root: root.value })}>
          Review project link
        </Button>
      )}
      {projectAction.value === 'sign-in' && (
        <Button kind="primary" onClick={signInAgain}>
          Sign in again
        </Button>
      )}
    </>
  );
}

// A listing tells of its own failures.
const refresh = action(() => listFolders({ refresh: true }), { show() {}, clear() {} });

/**
 * Returns at once; if setup cannot be opened, the failure is put on the roster line instead of
 * being an unhandled rejection.
 */
function signInAgain(): void {
  bridge.openSetup().catch((failure) => rosterStatus.fail(failure, 'Couldn’t open sign-in. Try again.'));
}
