import { stat } from 'node:fs/promises';
import type { WorkspaceResolution } from '@tarrowind/shared/app-records/workspaces.ts';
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
  const { resolution: project, outcome } = binding
    ? await heedLink(answer, binding, () => listProjects(api, binding.account_id))
    : answer;
  const isAsLinked = project.project_id !== null && project.project_id === binding?.project_id;
  const hazard = isAsLinked ? 'none' : accountMismatchPolicy(project, accountMismatchAllowed());
  const resolution = { ...project, hazard, resolved_at: new Date().toISOString(), cached: false };
  return { root, startedAt, binding, bindingTime, resolution, outcome, api };
}

/**
 * The project that a person linked the folder to is its project. Only one that has the folder's very remote can stand
 * against that, and only if the linked one has another: then either may be a mistake.
 */
async function heedLink(
  answer: FolderAnswer,
  { project_id: linkedId }: LocalBinding,
  listProjects: () => Promise<ServiceProject[]>,
): Promise<FolderAnswer> {
  const { project_id, reason, hasGitRemote } = answer.resolution;
  if (!linkedId || project_id === null || project_id === linkedId) return answer;
  const resolution = { project_id: linkedId, project_name: null, account_id: null, reason: 'config', hasGitRemote };
  if (reason !== 'git-remote') return { ...answer, resolution };
  try {
    const linked = (await listProjects()).find(({ id }) => id === linkedId);
    const hasNoRemote = linked && !linked.git_remote && !linked.github_repos?.length;
    return hasNoRemote ? { ...answer, resolution } : answer;
  } catch {
    return { resolution, outcome: 'unanswered' };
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
