/*
 * Reduces the project catalog to what Home needs: projects with a usable folder, a count of
 * folders to look at, and whether the result can be relied on. The tree from projectTreeOf
 * supplies accounts and workspaces, and projects are then flattened, filtered and freed of
 * duplicates.
 */
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import { projectTreeOf } from '../projects/model/project-tree.ts';

export interface LinkedProject {
  id: string;
  name: string;
  accountId: string;
  accountName: string;
  /** A folder and its worktrees count as one. */
  folderCount: number;
}

export interface ProjectSummary {
  /** Those with a folder that is on this computer's disk. */
  projects: LinkedProject[];
  /** Folders whose link should be looked at. */
  attentionCount: number;
  /**
   * Can be true beside a filled list, when the catalog carries an error but some accounts were
   * read.
   */
  unavailable: boolean;
}

export function dashboardProjectSummary(catalog: ProjectCatalog | null | undefined): ProjectSummary {
  // Covers null, undefined and catalogs that lack either list, before projectTreeOf has to deal
  // with them.
  if (!Array.isArray(catalog?.accounts) || !Array.isArray(catalog.workspaces)) {
    return { projects: [], attentionCount: 0, unavailable: true };
  }
  const { accounts, workspaces } = projectTreeOf(catalog);
  const projects = accounts.flatMap((account) =>
    account.projects.map(({ id, name, linkedWorkspaces }) => ({
      id,
      name,
      accountId: account.id,
      accountName: account.name,
      folderCount: linkedWorkspaces.filter((workspace) => workspace.active_checkout_count > 0).length,
    })),
  );
  const linked = projects.filter((project) => project.folderCount > 0);
  // For a repeated key the map keeps the first position but the last record.
  return {
    projects: [...new Map(linked.map((project) => [projectKey(project), project])).values()],
    attentionCount: workspaces.filter((workspace) => workspace.needs_attention).length,
    unavailable: Boolean(catalog.catalogError),
  };
}

/**
 * The account is included so that equal project ids in two accounts stay separate.
 */
export function projectKey({ accountId, id }: LinkedProject): string {
  return `${accountId}:${id}`;
}
