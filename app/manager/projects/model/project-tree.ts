import type { CatalogAccount, CatalogProject, ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { isObservedWorkspace } from '@tarrowind/shared/app-records/workspaces.ts';
import { associationKey } from './checkout.ts';
import { groupLogicalWorkspaces, type LogicalWorkspace } from './logical-workspace.ts';

export interface TreeProject extends CatalogProject {
  linkedWorkspaces: LogicalWorkspace[];
}

export interface TreeAccount extends CatalogAccount {
  projects: TreeProject[];
}

/** Accounts, their projects, and the folders linked to each. Every folder stands in exactly one place. */
export interface ProjectTree {
  accounts: TreeAccount[];
  unlinkedWorkspaces: LogicalWorkspace[];
}

/** The folders of a catalog and their tree. Home and Projects both start here, so they count the same folders. */
export function projectTreeOf(catalog: ProjectCatalog): ProjectTree & { workspaces: LogicalWorkspace[] } {
  const workspaces = groupLogicalWorkspaces(catalog.workspaces.filter(isObservedWorkspace));
  return { workspaces, ...buildProjectTree(catalog.accounts, workspaces) };
}

export function buildProjectTree(
  accounts: readonly CatalogAccount[],
  workspaces: readonly LogicalWorkspace[],
): ProjectTree {
  const byProject = Map.groupBy(workspaces, projectFinder(accounts));
  const withWorkspaces = (account: CatalogAccount): TreeAccount => ({
    ...account,
    projects: account.projects.toSorted(byName).map((project) => ({
      ...project,
      linkedWorkspaces: byProject.get(associationKey(account.id, project.id)) ?? [],
    })),
  });
  return {
    accounts: accounts.toSorted(personalFirst).map(withWorkspaces),
    unlinkedWorkspaces: byProject.get(undefined) ?? [],
  };
}

/** Makes the function that gives the association key of the project a folder is listed under, if any. */
function projectFinder(accounts: readonly CatalogAccount[]): (workspace: LogicalWorkspace) => string | undefined {
  const projectKeys = new Set<string>();
  const projectsByPath = new Map<string, Set<string>>();
  for (const account of accounts) {
    for (const project of account.projects) {
      const key = associationKey(account.id, project.id);
      projectKeys.add(key);
      for (const path of (project.localPaths ?? []).map(normalizedLocalPath).filter(Boolean)) {
        projectsByPath.set(path, (projectsByPath.get(path) ?? new Set<string>()).add(key));
      }
    }
  }

  return (workspace) => {
    if (workspace.has_project_conflict || workspace.active_checkout_count === 0) return undefined;
    const { consensus_account_id: accountId, consensus_project_id: projectId } = workspace;
    const pinned = accountId && projectId && associationKey(accountId, projectId);
    if (pinned && projectKeys.has(pinned)) return pinned;
    const claimants = [...(projectsByPath.get(normalizedLocalPath(workspace.owner_root)) ?? [])];
    return claimants.length === 1 ? claimants[0] : undefined;
  };
}

function byName(a: { name: string }, b: { name: string }): number {
  return a.name.localeCompare(b.name);
}

function personalFirst(a: CatalogAccount, b: CatalogAccount): number {
  return Number(b.kind === 'personal') - Number(a.kind === 'personal') || byName(a, b);
}

/** Parts the folders that no project took into those that the user should look at and those merely found. */
export function partitionUnlinkedWorkspaces(workspaces: readonly LogicalWorkspace[]): {
  needsLinking: LogicalWorkspace[];
  discovered: LogicalWorkspace[];
} {
  return {
    needsLinking: workspaces.filter(needsLinking),
    discovered: workspaces.filter((workspace) => !needsLinking(workspace)),
  };
}

function needsLinking(workspace: LogicalWorkspace): boolean {
  const pinned = workspace.owner_remove_root ?? workspace.consensus_project_id ?? workspace.consensus_account_id;
  return workspace.needs_attention || workspace.missing_count > 0 || pinned !== null;
}

/** A key under which two spellings of one folder are equal. Only paths with a drive letter ignore case. */
export function normalizedLocalPath(path: unknown): string {
  if (typeof path !== 'string') return '';
  const key = path.replaceAll('\\', '/').replace(/\/+$/, '');
  return /^[a-z]:\//i.test(key) ? key.toLocaleLowerCase() : key;
}
