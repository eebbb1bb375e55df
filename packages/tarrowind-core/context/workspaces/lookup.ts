import { stat } from 'node:fs/promises';
import type { WorkspaceHazard, WorkspaceResolution } from '@tarrowind/shared/app-records/workspaces.ts';
import { findWorkspaceBinding, workspaceBindingPath } from '@tarrowind/shared/workspace/binding.ts';
import { openApiContext } from '../../engine/account/api-context.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import type { ServiceProject } from '../../engine/api/operations/account.ts';
import {
  accountMismatchAllowed,
  accountMismatchPolicy,
  askForFolderProject,
  type FolderAnswer,
  type QuestionOutcome,
} from './project-resolution.ts';
import { findLocalBinding, type LocalBinding } from './topology.ts';

/** All that the disk and the service said about a root at one time. */
export interface WorkspaceLookup {
  root: string;
  /** On the clock of `performance.now`, to tell whether a link or unlink has overtaken it. */
  startedAt: number;
  binding: LocalBinding | undefined;
  bindingTime: number | null;
  resolution: WorkspaceResolution;
  outcome: QuestionOutcome;
  api: ApiClient;
}

export type ListProjects = (api: ApiClient, accountId: string) => Promise<ServiceProject[]>;

/** Null when nobody is signed in. */
export async function lookUpWorkspace(
  root: string,
  listProjects: ListProjects = (api, accountId) => api.listProjects({ accountId }),
): Promise<WorkspaceLookup | null> {
  const startedAt = performance.now();
  const [context, binding] = await Promise.all([openApiContext({ cwd: root }), findLocalBinding(root)]);
  if (!context) return null;
  const bindingTime = binding ? await modifiedAt(binding.root) : null;
  const { api, config } = context;
  const answer = await askForFolderProject(api, root, config.project_id);
  const found = { ...answer, hazard: accountMismatchPolicy(answer.resolution, accountMismatchAllowed()) };
  const {
    resolution: project,
    outcome,
    hazard,
  } = binding ? await heedLink(found, binding, () => listProjects(api, binding.account_id)) : found;
  const resolution = { ...project, hazard, resolved_at: new Date().toISOString(), cached: false };
  return { root, startedAt, binding, bindingTime, resolution, outcome, api };
}

/**
 * A folder that a person linked can only be in conflict with a remote that its project has. Without one the link stands,
 * whatever else the service made of the folder's remote and path.
 */
async function heedLink<Found extends FolderAnswer & { hazard: WorkspaceHazard }>(
  found: Found,
  { project_id: linkedId }: LocalBinding,
  listProjects: () => Promise<ServiceProject[]>,
): Promise<Found> {
  const { resolution, outcome, hazard } = found;
  const isInDoubt = resolution.project_id !== linkedId || hazard !== 'none';
  if (!linkedId || !isInDoubt || outcome !== 'answered') return found;
  const { hasGitRemote } = resolution;
  const asLinked = { project_id: linkedId, project_name: null, account_id: null, reason: 'config', hasGitRemote };
  try {
    const project = (await listProjects()).find(({ id }) => id === linkedId);
    const hasRemote = !project || project.git_remote || project.github_repos?.length;
    return hasRemote ? found : { ...found, resolution: asLinked, hazard: 'none' };
  } catch {
    return { ...found, resolution: asLinked, hazard: 'none', outcome: 'unanswered' };
  }
}

/** When the binding file that applies to a root was last written; null without one. */
export async function bindingMtime(root: string): Promise<number | null> {
  const found = await findWorkspaceBinding(root);
  return found ? modifiedAt(found.workspaceRoot) : null;
}

async function modifiedAt(bindingRoot: string): Promise<number | null> {
  const status = await stat(workspaceBindingPath(bindingRoot)).catch(() => undefined);
  return status?.mtimeMs ?? null;
}
