/*
 * Writes or clears a folder's project binding, brings the registry up to date and answers the
 * folder's record. Linking and unlinking take the same path: settle the folder, change the stored
 * binding, then let `bindingsChanged` refresh the folders it reaches before the record is looked
 * up. Forgetting stands apart, since it concerns a folder that is gone and touches only the
 * registry. The registry is the state that the methods share, and a refusal comes before the
 * change it prevents.
 */
import { resolve } from 'node:path';
import type { WorkspaceRecord, WorkspaceTopology } from '@tarrowind/shared/app-records/workspaces.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import { isSameOrInside, samePath } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import {
  clearWorkspaceBinding,
  findWorkspaceBinding,
  writeWorkspaceBinding,
} from '@tarrowind/shared/workspace/binding.ts';
import type { WorkspaceRegistry } from '../../../context/workspaces/registry.ts';
import { workspaceTopologyOf } from '../../../context/workspaces/topology.ts';
import type { ProjectsFacade } from './catalog.ts';
import { resolveWorkspaceDirectory, verifiedTopology } from './folders.ts';

/** Links folders to projects and unlinks them. A checkout and its worktrees show each change together. */
export class LinksFacade {
  readonly #log: Logger;
  readonly #registry: WorkspaceRegistry;
  readonly #projects: ProjectsFacade;

  constructor(log: Logger, registry: WorkspaceRegistry, projects: ProjectsFacade) {
    this.#log = log;
    this.#registry = registry;
    this.#projects = projects;
  }

  /** Answers the record of the folder that was bound: for a worktree, its owner's. */
  async linkWorkspace(folder: string, accountId: string, projectId: string): Promise<WorkspaceRecord> {
    // The returned root may differ from the given folder, so every later step uses the root.
    // Without a project this ends before anything is written.
    const { root, project } = await this.#projects.findLinkTarget(folder, accountId, projectId);
    if (!project) throw new Failure(projectFailures.projectNotYours);

    await writeWorkspaceBinding(root, {
      account_id: accountId,
      account_name: project.accountName,
      project_id: projectId,
    });
    const projectName = project.name;
    // Follows the write, so a failed write leaves the registry without a binding that the folder
    // does not have.
    await this.#registry.recordExplicitBinding(root, { bindingRoot: root, accountId, projectId, projectName });
    return this.#recordAfter('linked', root);
  }

  /** Removes only a binding that lies in this very folder. */
  async unlinkWorkspace(folder: string): Promise<WorkspaceRecord> {
    const root = await resolveWorkspaceDirectory(folder, projectFailures.linkedFolderGone);
    // Throws when the Git layout is unknown, before the binding is touched. The result also
    // chooses the wording if there is nothing to unlink.
    const place = await verifiedTopology(root, 'unlink');
    const found = await findWorkspaceBinding(root);
    const bindingRoot = found && (await realpathOrResolved(found.workspaceRoot));
    // The binding found may belong to another folder. With `/a` bound, unlinking `/a/b` finds
    // `/a`, the paths differ, and the inherited binding stays. Both sides are resolved first, so
    // that two spellings of one folder still match.
    if (!bindingRoot || !samePath(bindingRoot, root)) throw nothingToUnlink(place, bindingRoot);

    await clearWorkspaceBinding(root);
    return this.#recordAfter('unlinked', root);
  }

  async forgetMissingWorkspace(folder: string): Promise<void> {
    // Only made absolute, not resolved to a real path, because the folder has to be missing here.
    const root = resolve(folder);
    if (!(await isMissing(root))) throw new Failure(projectFailures.folderStillThere);
    if (!(await this.#registry.forget(root))) throw new Failure(projectFailures.alreadyForgotten);
  }

  /** Shows changed bindings at once in every folder that they reach. What fails here is made up for by the next cycle. */
  async bindingsChanged(roots: string[]): Promise<void> {
    try {
      const places = await Promise.all(roots.map((root) => workspaceTopologyOf({ root, project_id: null })));
      // A folder is reached if it shares its owner with a changed place, or if its owner lies in
      // the changed folder. After a change to `/a`, a checkout owned by `/a/b` is therefore
      // refreshed too.
      const isReached = ({ owner_root }: WorkspaceTopology) =>
        places.some(
          (place) => samePath(owner_root, place.owner_root) || isSameOrInside(owner_root, place.canonical_root),
        );
      const known = (await this.#projects.listWorkspaces()).filter(isReached).map(({ root }) => root);
      const present = places.filter(({ root_exists }) => root_exists);
      // For a worktree these are two different folders, and both are refreshed. Places that no
      // longer exist add nothing here, though a registered folder is still covered by `known`.
      const changed = present.flatMap(({ owner_root, canonical_root }) => [owner_root, canonical_root]);
      await this.#registry.refreshLocalBindings([...known, ...changed]);
      await Promise.all(present.map(({ canonical_root }) => this.#registry.resolveWorkspace(canonical_root)));
    } catch (error) {
      // Failing here does not undo the binding already written, so the error is logged and not
      // passed on to the caller.
      this.#log.debug(`changed links of ${roots.join(', ')} not followed up yet: ${errorMessage(error)}`);
    }
  }

  async #recordAfter(change: 'linked' | 'unlinked', root: string): Promise<WorkspaceRecord> {
    await this.bindingsChanged([root]);
    // Searched only after the refresh, which is what brings a newly bound folder into the list.
    const record = this.#registry.list().find((candidate) => samePath(candidate.root, root));
    if (!record) throw new Failure(UNEXPLAINED, `The workspace was ${change} but did not enter the registry.`);
    return record;
  }
}

/**
 * Chooses the reason for refusing. A worktree is named first, even when no binding was found at
 * all; then comes a folder without any binding, and last one whose binding lies in another folder.
 */
function nothingToUnlink(place: WorkspaceTopology, bindingRoot: string | undefined): Failure {
  const { linkInherited, noLinkOfItsOwn } = projectFailures;
  if (place.is_git_worktree) {
    return new Failure(
      linkInherited,
      `This Git worktree inherits its Vextal project from ${place.owner_root}. Only a binding stored directly in this worktree can be removed here.`,
    );
  }
  if (!bindingRoot) return new Failure(noLinkOfItsOwn);
  return new Failure(
    linkInherited,
    `This workspace inherits its Vextal binding from ${bindingRoot}. Unlink that owner workspace instead.`,
  );
}
