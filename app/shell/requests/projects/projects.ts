/*
 * Answers requests about projects from the setup and manager windows: listing, scanning, choosing
 * a folder, creating a project and linking the two. A chosen folder is only handed back to the
 * page, and linking it is a request of its own. Scans and changes to links go through
 * `thenRefreshTray`, while plain lists and new projects do not.
 */
import { driveAnswers } from '@tarrowind/shared/files/drive-answers.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { projects } from '../../../windows/bridge/areas/projects.ts';
import { requireAccountId, requireMemory, requireProjectId, requireWorkspaceRoot } from '../../gate/argument-checks.ts';
import { type Route, routes } from '../../gate/handler.ts';
import { refuse } from '../../gate/refusal.ts';
import { requireEngine, type Shell } from '../../shell.ts';
import { thenRefreshTray } from './then-refresh-tray.ts';

const FOLDER_CHOICE = { title: 'Choose a project workspace', buttonLabel: 'Choose workspace' };

export function answerProjects(shell: Shell): Route[] {
  // Looks the engine up anew for each request, so the routes can be built before there is one.
  const engine = () => requireEngine(shell);
  return routes(projects, {
    getProjectCatalog: { from: 'setupOrManager', run: () => engine().projects.listProjectCatalog() },
    scanProjects: {
      from: 'manager',
      async run() {
        // The scan has to finish first, or the catalog read on the next line could miss what it
        // finds.
        await thenRefreshTray(shell, engine().status.scanWorkspaces());
        return engine().projects.listProjectCatalog();
      },
    },
    rememberMemory: {
      from: 'manager',
      changes: true,
      takes: 1,
      run: ([memory]) => engine().memories.rememberMemory(requireMemory(memory, requireAccountId)),
    },
    chooseWorkspace: {
      from: 'setupOrManager',
      async run() {
        // Looked up before the dialog opens, because the dialog belongs to this window.
        const owner = shell.slots.requireMainWindow();
        const folder = await shell.desktop.dialogs.chooseFolder(owner, FOLDER_CHOICE);
        // A cancelled dialog answers null and is no refusal. For a picked folder, the drive is
        // asked first, since finding the real path means reading from it; if it does not answer,
        // the path goes back as it was picked.
        if (!folder) return null;
        // The engine names each folder so, and by another name it would look like a worktree of itself.
        return (await driveAnswers(folder)) ? realpathOrResolved(folder) : folder;
      },
    },
    createSetupProject: {
      from: 'setupOrManager',
      takes: 2,
      run([accountId, name]) {
        // Tests the types alone, so an empty name goes on to the engine. `refuse` throws, which is
        // what lets both values count as strings in the call below.
        if (typeof accountId !== 'string' || typeof name !== 'string') {
          refuse('Choose an account and project name.');
        }
        return engine().projects.createSetupProject(accountId, name);
      },
    },
    getProjectTargets: {
      from: 'setupOrManager',
      takes: 1,
      run: ([root]) => engine().projects.listWorkspaceLinkTargets(requireWorkspaceRoot(root)),
    },
    linkProject: {
      from: 'setupOrManager',
      takes: 3,
      run([root, account, project]) {
        // Account and project are checked before the folder, and all three before the linking
        // starts, so a refused request leaves the old link as it was.
        const accountId = requireAccountId(account);
        const projectId = requireProjectId(project);
        return thenRefreshTray(shell, engine().links.linkWorkspace(requireWorkspaceRoot(root), accountId, projectId));
      },
    },
    keepLink: {
      from: 'manager',
      takes: 1,
      // Goes to the workspace registry directly, where the other link requests go through the
      // engine's `links`.
      run: ([root]) =>
        thenRefreshTray(shell, engine().services.workspaces.registry.keepLink(requireWorkspaceRoot(root))),
    },
    unlinkProject: {
      from: 'manager',
      takes: 1,
      run: ([root]) => thenRefreshTray(shell, engine().links.unlinkWorkspace(requireWorkspaceRoot(root))),
    },
    forgetMissingProject: {
      from: 'manager',
      takes: 1,
      run: ([root]) => thenRefreshTray(shell, engine().links.forgetMissingWorkspace(requireWorkspaceRoot(root))),
    },
  });
}
