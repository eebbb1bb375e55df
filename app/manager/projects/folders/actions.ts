/** What a folder's buttons do. Each reloads the screen afterwards, and tells of a failure in its error panel. */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { action } from '../../../windows/kit/action.ts';
import { askToConfirm, type Question } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import { bridge } from '../../frame/bridge.ts';
import { keptFor } from '../kept-for.ts';
import { loadProjects, PROJECT_FAILURE, projectErrors } from '../load-projects.ts';
import type { ProjectRef } from '../picker/choices.ts';

/**
 * Asked only when access is turned off, since that closes running connections.
 */
const TURN_OFF_PHONE: Question = {
  title: 'Turn off phone access for this folder?',
  detail:
    'Active remote connections will close and their tasks may need attention. This does not confirm that every running tool has stopped. To stop a task, use its Stop control first.',
  confirmLabel: 'Turn off',
};

/**
 * Binds the buttons' work to one folder path, so callers pass just what varies: a question, an on
 * or off, or a project.
 */
export const folderActionsOf = keptFor((root) => {
  // Takes the change first and the question at click time, because the question's text depends on
  // the checkout or workspace as it is then. A refusal ends without a change or a reload.
  const confirmed = (change: () => Promise<unknown>) => async (question: Question) => {
    if (!(await askToConfirm(question))) return;
    await change();
    // Comes after the change has settled, so the screen reads the new links. If the change throws,
    // this is skipped and the error goes on to the wrapping action.
    await loadProjects();
  };
  const onScreen = <Args extends unknown[]>(work: (...args: Args) => Promise<void>) =>
    action(work, projectErrors, PROJECT_FAILURE);
  return {
    removePin: onScreen(confirmed(() => bridge.unlinkProject(root))),
    forget: onScreen(confirmed(() => bridge.forgetMissingProject(root))),
    setPhoneAccess: onScreen((on: boolean) => setPhoneAccess(root, on)),
    addSource: onScreen((project: ProjectRef) => addSource(root, project)),
  };
});

async function setPhoneAccess(root: string, on: boolean): Promise<void> {
  if (!on && !(await askToConfirm(TURN_OFF_PHONE))) return;
  // Both handlers are given to one then, so the second covers just the bridge call. An error while
  // reloading is not mistaken for a refusal and passes on to the action.
  await bridge.setRemoteControlWorkspace(root, on).then(
    () => loadProjects(),
    // These refusals are written for the user.
    (refusal) => projectErrors.say(errorMessage(refusal) || 'Could not change phone access.'),
  );
}

async function addSource(root: string, { id, accountId }: ProjectRef): Promise<void> {
  // This step only looks. The planId ties the later confirmation to the very candidates that the
  // user was shown.
  const { planId, candidates, bindingFiles } = await bridge.discoverLocalSources(root);
  const names = candidates.map(({ displayName }) => displayName).join(', ');
  // Warns about candidates linked to a different project. For id p1, a binding to p2 is listed,
  // while one to p1 or none at all is not.
  const moved = candidates.filter(({ existingBinding }) => existingBinding && existingBinding.projectId !== id);
  const warning = moved.map(({ displayName }) => ` This replaces the link of ${displayName} to another project.`);
  const agreed = await askToConfirm({
    title: `Add ${names} to this project as ${candidates.length === 1 ? 'a local source' : 'local sources'}?`,
    detail: `Vextal learns the folder’s name and its Git remote, and the link is saved in ${bindingFiles.join(', ')}.${warning.join('')} Nothing is scanned until you choose “Scan now”.`,
    confirmLabel: 'Add source',
  });
  // Stopping here leaves the discovered plan unconfirmed and the screen as it was.
  if (!agreed) return;
  await bridge.confirmLocalSources({ planId, accountId, projectId: id });
  await loadProjects();
}
