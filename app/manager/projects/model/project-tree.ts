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
  /** Those in order but for an account that could not be read, so that nobody can say what their links lead to. */
  unreadWorkspaces: LogicalWorkspace[];
  unlinkedWorkspaces: LogicalWorkspace[];
}

/** Stands in place of a project's key. */
const UNREAD = 'unread';

type AccountTest = (accountId: string) => boolean;

/** The folders of a catalog and their tree. Home and Projects both start here, so they count the same folders. */
export function projectTreeOf(catalog: ProjectCatalog): ProjectTree & { workspaces: LogicalWorkspace[] } {
  const workspaces = groupLogicalWorkspaces(catalog.workspaces.filter(isObservedWorkspace));
  return { workspaces, ...buildProjectTree(catalog.accounts, workspaces, unreadTest(catalog)) };
}

/** Makes the function that tells whether an account could not be read. */
function unreadTest({ accounts, catalogError, unreadAccounts }: ProjectCatalog): AccountTest {
  if (!catalogError) return () => false;
  return (accountId) => unreadAccounts?.includes(accountId) ?? !accounts.some(({ id }) => id === accountId);
}

export function buildProjectTree(
  accounts: readonly CatalogAccount[],
  workspaces: readonly LogicalWorkspace[],
  isUnread: AccountTest = () => false,
): ProjectTree {
  const byProject = Map.groupBy(workspaces, projectFinder(accounts, isUnread));
  const withWorkspaces = (account: CatalogAccount): TreeAccount => ({
    ...account,
    projects: account.projects.toSorted(byName).map((project) => ({
      ...project,
      linkedWorkspaces: byProject.get(associationKey(account.id, project.id)) ?? [],
    })),
  });
  return {
    accounts: accounts.toSorted(personalFirst).map(withWorkspaces),
    unreadWorkspaces: byProject.get(UNREAD) ?? [],
    unlinkedWorkspaces: byProject.get(undefined) ?? [],
  };
}

/** Makes the function that gives the association key of the project a folder is listed under, if any. */
function projectFinder(
  accounts: readonly CatalogAccount[],
  isUnread: AccountTest,
): (workspace: LogicalWorkspace) => string | undefined {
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
    // Its project is not gone, so no other project's path may claim it.
    if (accountId && isUnread(accountId)) return workspace.needs_attention ? undefined : UNREAD;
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
