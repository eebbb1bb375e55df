import { stat } from 'node:fs/promises';
import { isDeepStrictEqual } from 'node:util';
import type {
  WorkspaceHazard,
  WorkspaceRecord,
  WorkspaceResolution,
} from '@tarrowind/shared/app-records/workspaces.ts';
import { findWorkspaceBinding, workspaceBindingPath } from '@tarrowind/shared/workspace/binding.ts';
import { openApiContext } from '../../engine/account/api-context.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { isFinalRefusal } from '../../engine/api/errors.ts';
import type { ServiceAccount, ServiceProject } from '../../engine/api/operations/account.ts';
import { collectGitRemotes } from './git-origin.ts';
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

/**
 * The projects of each account. A folder in use is looked up twice a minute, and a hook waits for that. So they are asked
 * for anew, also after a failure, only in each cycle and for a link that is younger than they are.
 */
export class AccountProjects {
  readonly #byAccount = new Map<string, { at: number; projects: Promise<ServiceProject[]> }>();
  #accounts: Promise<ServiceAccount[]> | undefined;

  list(api: ApiClient, accountId: string, since = 0): Promise<ServiceProject[]> {
    const known = this.#byAccount.get(accountId);
    if (known && known.at > since) return known.projects;
    const projects = api.listProjects({ accountId });
    this.#byAccount.set(accountId, { at: Date.now(), projects });
    return projects;
  }

  /**
   * Looks in the account where the project was linked, and then in the user's others. One that refuses to list its
   * projects has none.
   */
  async find(
    api: ApiClient,
    { account_id, project_id }: LocalBinding,
    since: number,
  ): Promise<FoundProject | undefined> {
    const isLinked = ({ id }: ServiceProject) => id === project_id;
    const own = (await this.list(api, account_id, since)).find(isLinked);
    if (own) return { ...own, account_id };
    this.#accounts ??= api.me().then(({ accounts }) => accounts);
    for (const { id } of await this.#accounts) {
      const projects = await this.list(api, id).catch((failure) => {
        if (isFinalRefusal(failure)) return [];
        throw failure;
      });
      const project = projects.find(isLinked);
      if (project) return { ...project, account_id: id };
    }
    return undefined;
  }

  clear(): void {
    this.#byAccount.clear();
    this.#accounts = undefined;
  }
}

/** A project with the account that has it now. */
type FoundProject = ServiceProject & { account_id: string };

/** By their roots. */
export type WorkspaceRecords = ReadonlyMap<string, WorkspaceRecord>;

/** Null when nobody is signed in. */
export async function lookUpWorkspace(
  root: string,
  projects: AccountProjects,
  records: WorkspaceRecords,
): Promise<WorkspaceLookup | null> {
  const startedAt = performance.now();
  const [context, binding] = await Promise.all([openApiContext({ cwd: root }), findLocalBinding(root)]);
  if (!context) return null;
  const bindingTime = binding ? await modifiedAt(binding.root) : null;
  const { api, config } = context;
  const answer = await askForFolderProject(api, root, config.project_id);
  const judged = { ...answer, hazard: accountMismatchPolicy(answer.resolution, accountMismatchAllowed()) };
  const heeded =
    binding &&
    (await heedLink(
      judged,
      binding,
      () => projects.find(api, binding, bindingTime ?? 0),
      () => isKept(binding, root, records),
    ));
  const { outcome, hazard, resolution: project } = heeded ?? judged;
  const resolution = { ...project, hazard, resolved_at: new Date().toISOString(), cached: false };
  return { root, startedAt, binding, bindingTime, resolution, outcome, api };
}

type JudgedAnswer = FolderAnswer & { hazard: WorkspaceHazard };

/**
 * A folder that a person linked can only be in conflict with a remote that its project has. Without one the link stands,
 * whatever else the service made of the folder's remote and path. So it does once the person has kept it, and as long
 * as the service can't say.
 * Where the project has moved to another of the user's accounts, hooks no longer find it, until it is linked there.
 */
async function heedLink(
  judged: JudgedAnswer,
  { account_id, project_id }: LocalBinding,
  findProject: () => Promise<FoundProject | undefined>,
  isKept: () => Promise<boolean>,
): Promise<JudgedAnswer> {
  const { resolution, outcome, hazard } = judged;
  const isAsLinked = resolution.project_id === project_id;
  const isElsewhere = isAsLinked && resolution.account_id && resolution.account_id !== account_id;
  // Who has no right to its account has to review the link, whatever remotes there are.
  if (outcome === 'refused' || isElsewhere) return { ...judged, hazard: 'warn' };
  if (!project_id || (isAsLinked && hazard === 'none' && resolution.account_id)) return judged;
  const { hasGitRemote } = resolution;
  const linked = { project_id, project_name: null, account_id: null, reason: 'config', hasGitRemote };
  const standing: JudgedAnswer = { resolution: isAsLinked ? resolution : linked, outcome, hazard: 'none' };
  if (outcome === 'unanswered') return standing;
  try {
    const project = await findProject();
    if (!project) return judged;
    if (project.account_id !== account_id) {
      const place = { account_id: project.account_id, project_name: project.name };
      return { resolution: { ...standing.resolution, ...place }, outcome, hazard: 'warn' };
    }
    const hasRemote = project.git_remote || project.github_repos?.length;
    return hasRemote && !(await isKept()) ? judged : standing;
  } catch {
    return { ...standing, outcome: 'unanswered' };
  }
}

/** Whether the person has kept such a link, here or in another checkout of the repository, such as a worktree. */
async function isKept({ project_id }: LocalBinding, root: string, records: WorkspaceRecords): Promise<boolean> {
  const link = { project_id, remotes: await collectGitRemotes(root) };
  return records.values().some(({ kept_link }) => isDeepStrictEqual(kept_link, link));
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
