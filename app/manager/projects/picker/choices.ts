/** The picker's rules: what it offers, in which order, and in which words. */
import type { ProjectCatalog, ProjectLinkTarget } from '@tarrowind/shared/app-records/projects.ts';
import { isObservedWorkspace, type WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { formatCount } from '../../../windows/copy/format-count.ts';
import { hasHazard } from '../model/checkout.ts';
import { projectSourceSummary } from '../model/names.ts';

export const PAGE_SIZE = 40;

export interface ProjectRef {
  id: string;
  accountId: string;
}

export type ProjectEntry = ProjectRef &
  Pick<ProjectLinkTarget, 'name' | 'accountName'> &
  Partial<Pick<ProjectLinkTarget, 'gitRemote' | 'githubRepos'>>;

export interface Memberships {
  defaultAccountId: string | null;
  accounts: { id: string; name: string }[];
  /** Why accounts are missing. */
  catalogError?: Sentence;
}

export interface PickerRequest {
  root: string;
  preferred?: ProjectRef | undefined;
  /** An agent's panel asked: the folder then becomes its workspace too. */
  nativeContext: boolean;
}

export interface Choices {
  /** The folder that a link will bind. */
  owner: string;
  accounts: Memberships['accounts'];
  projects: ProjectEntry[];
  accountId: string;
  currentLink: ProjectEntry | undefined;
  /** The folders whose conflicts are settled by keeping it. */
  inConflict: string[];
  selected: ProjectEntry | undefined;
  /** Stands second in the list. Choosing a row does not change it, or the arrow keys would swing between two rows. */
  leading: ProjectEntry | undefined;
  search: string;
  limit: number;
  creating: boolean;
  newName: string;
}

export function isSameProject(a: ProjectRef | undefined, b: ProjectRef | undefined): boolean {
  return a !== undefined && a.id === b?.id && a.accountId === b.accountId;
}

/** The project that the folder is linked to, as Projects shows it, if it is among those offered. */
export function projectPickerCurrentLink(
  { workspaces }: ProjectCatalog,
  root: string,
  projects: readonly ProjectEntry[],
): ProjectEntry | undefined {
  return agreedProject(workspaces.filter(isObservedWorkspace), root, projects);
}

/** The folder, its worktrees, and the repositories inside it that follow its link. */
function checkoutsOf(workspaces: readonly WorkspaceRow[], root: string): WorkspaceRow[] {
  return workspaces.filter(
    (row) => row.root_exists !== false && [row.root, row.canonical_root, row.owner_root].includes(root),
  );
}

/** The project that all checkouts of the folder agree on, in the account that they name or in any. */
function agreedProject(
  workspaces: readonly WorkspaceRow[],
  root: string,
  projects: readonly ProjectEntry[],
  inAnyAccount = false,
) {
  const rows = checkoutsOf(workspaces, root);
  // Whoever has linked such a folder can keep the link, as any other that is in conflict.
  if (rows.length === 0 || rows.some((row) => row.hazard === 'block' && !row.explicitly_bound)) return undefined;
  return projects.find(({ id, accountId }) =>
    rows.every((row) => row.project_id === id && (inAnyAccount || row.account_id === accountId)),
  );
}

export function firstChoices(
  targets: { root: string; projects: ProjectEntry[] },
  catalog: ProjectCatalog,
  { accounts, defaultAccountId, catalogError }: Memberships,
  { root, preferred, nativeContext }: PickerRequest,
): Choices {
  const allowed = accounts.map(({ id }) => id);
  const projects = targets.projects.filter(({ accountId }) => allowed.includes(accountId));
  const holdsClones = catalog.workspaces.some((row) => row.root === targets.root && row.matched_by_clones);
  // Who links such a folder wants its own notes synced. An agent's task needs no link, which would reach all the clones.
  const currentLink =
    holdsClones && !nativeContext ? undefined : projectPickerCurrentLink(catalog, targets.root, projects);
  // Projects shows the repositories inside the folder, too. One that Vextal matches with another project stays marked.
  const isMeant = (row: WorkspaceRow) =>
    [row.root, row.repository_root].some((place) => [targets.root, root].includes(place)) ||
    (!nativeContext && row.reason === 'config');
  const inConflict = checkoutsOf(catalog.workspaces, targets.root)
    .filter((row) => hasHazard(row) && isMeant(row))
    .map((row) => row.root);
  const selected =
    projects.find((project) => isSameProject(project, preferred)) ??
    currentLink ??
    // What the service has matched with a folder that only an agent's list names is no link yet, but a good guess. So is
    // the linked project where it has moved to.
    agreedProject(catalog.workspaces, targets.root, projects, true);
  const accountId = [selected?.accountId, preferred?.accountId, defaultAccountId, ...allowed].find(
    (id) => id && allowed.includes(id),
  );
  if (!accountId) throw new Failure(catalogError ?? UNEXPLAINED);
  const blank = { search: '', limit: PAGE_SIZE, creating: false, newName: '' };
  const links = { currentLink, inConflict, selected, leading: selected };
  return { owner: targets.root, accounts, projects, accountId, ...links, ...blank };
}

export function listedProjects({ projects, accountId, search, limit, currentLink, leading }: Choices) {
  const query = search.trim().toLocaleLowerCase();
  const rank = (project: ProjectEntry) =>
    isSameProject(project, currentLink) ? 0 : isSameProject(project, leading) ? 1 : 2;
  const matches = projects
    .filter((project) => project.accountId === accountId && project.name.toLocaleLowerCase().includes(query))
    .sort((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name));
  const rows = matches.slice(0, limit).map((project) => {
    const details = [rank(project) === 0 && 'Currently linked to this folder', projectSourceSummary(project)];
    return { project, detail: details.filter(Boolean).join(' · ') };
  });
  return { rows, hasMore: rows.length < matches.length, resultLine: resultLine(rows.length, matches.length, query) };
}

function resultLine(shown: number, matches: number, query: string): string {
  if (matches > 0) return `${shown} of ${formatCount(matches, 'project')}${query ? ' matching your search' : ''}`;
  return query ? 'No projects match. Try another name or clear the search.' : 'No projects in this account yet.';
}

export function applyLabel({ creating, selected, currentLink }: Choices): string {
  if (creating) return 'Create and link project';
  return isSameProject(selected, currentLink) ? 'Keep current link' : 'Link project';
}

export function copyLine({ root, nativeContext }: PickerRequest, owner: string): string {
  if (owner === root) return `Owner workspace: ${owner}`;
  return nativeContext
    ? `Tasks will run in ${root}. Its project link is inherited from ${owner}.`
    : `Git worktree ${root} will use the owner workspace at ${owner}. This change manages the project pin at that owner workspace.`;
}
