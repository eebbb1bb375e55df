import { resolve } from 'node:path';
import type { ProjectResolution, WorkspaceHazard } from '@tarrowind/shared/app-records/workspaces.ts';
import { findWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { classifyApiFailure, refusesAccount } from '../../engine/api/errors.ts';
import type { ProjectMatch } from '../../engine/api/operations/account.ts';
import { collectGitRemotes } from './git-origin.ts';

type ProjectMatcher = Pick<ApiClient, 'resolveProject'>;

/** "refused": the user has no right to the client's account. "unanswered": any other failure. */
export type QuestionOutcome = 'answered' | 'refused' | 'unanswered';

export interface FolderAnswer {
  resolution: ProjectResolution;
  outcome: QuestionOutcome;
}

/**
 * Asks the service which project a folder belongs to. When it names none or cannot answer, the fallback project
 * serves, provided that the folder's binding names it. Never fails.
 */
export async function resolveFolderProject(
  api: ProjectMatcher,
  folder: string,
  fallbackProjectId: string | null,
): Promise<ProjectResolution> {
  return (await askForFolderProject(api, folder, fallbackProjectId)).resolution;
}

/** As `resolveFolderProject`, and tells what came of the question. */
export async function askForFolderProject(
  api: ProjectMatcher,
  folder: string,
  fallbackProjectId: string | null,
): Promise<FolderAnswer> {
  const cwd = resolve(folder);
  let hasGitRemote = false;
  try {
    const remotes = await collectGitRemotes(cwd);
    hasGitRemote = remotes.length > 0;
    const match = await api.resolveProject({ git_remote: remotes[0] ?? null, git_remotes: remotes, cwd });
    const resolution = match.project_id
      ? matchedByService(match, hasGitRemote)
      : await matchedByBinding(cwd, fallbackProjectId, hasGitRemote);
    return { resolution, outcome: 'answered' };
  } catch (error) {
    const server_failure = classifyApiFailure(error);
    const resolution = await matchedByBinding(cwd, fallbackProjectId, hasGitRemote);
    return {
      resolution: { ...resolution, ...(server_failure && { server_failure }) },
      outcome: refusesAccount(error) ? 'refused' : 'unanswered',
    };
  }
}

function matchedByService(match: ProjectMatch, hasGitRemote: boolean): ProjectResolution {
  const { project_id, name, account_id, reason, enforce_done_deployed } = match;
  return {
    project_id,
    project_name: name ?? null,
    account_id: account_id ?? null,
    reason: reason === 'none' ? 'config' : reason,
    hasGitRemote,
    ...(enforce_done_deployed !== undefined && { enforce_done_deployed }),
  };
}

async function matchedByBinding(
  folder: string,
  projectId: string | null,
  hasGitRemote: boolean,
): Promise<ProjectResolution> {
  const isBound = projectId && (await findWorkspaceBinding(folder))?.binding.project_id === projectId;
  return {
    project_id: isBound ? projectId : null,
    project_name: null,
    account_id: null,
    reason: isBound ? 'config' : 'none',
    hasGitRemote,
  };
}

/** A folder that has a remote but was matched some other way may be linked to an account that does not own it. */
export function accountMismatchPolicy(resolution: ProjectResolution, allowMismatch: boolean): WorkspaceHazard {
  if (!resolution.hasGitRemote || !resolution.project_id) return 'none';
  if (resolution.reason === 'local-path') return allowMismatch ? 'warn' : 'block';
  return resolution.reason === 'config' ? 'warn' : 'none';
}

export function accountMismatchAllowed(env = process.env): boolean {
  return ['1', 'true', 'yes'].includes(env.VEXTAL_ALLOW_ACCOUNT_MISMATCH ?? '');
}
