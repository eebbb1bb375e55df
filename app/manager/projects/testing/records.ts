/*
 * Builds the catalogs, workspace rows and scan statuses that tests of the Projects screen feed to
 * the page. The defaults fit together: the source made by catalogWithSource and the status made by
 * scanStatus share the id "source", so the status lands on that source's card. Tests pass only
 * what differs.
 */
import type { LocalSource, LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import type { CatalogSource, ProjectCatalog, ProjectLinkTargets } from '@tarrowind/shared/app-records/projects.ts';
import type { WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';
import { catalogOf, folder } from '../../testing/records.ts';

export const SHOP = '/work/shop';

/** The Shop project's checkout, pinned there. */
export function shopFolder(changes: Partial<WorkspaceRow> = {}): WorkspaceRow {
  const pinned = { root: SHOP, owner_root: SHOP, binding_root: SHOP, binding_mode: 'owner', hazard: 'none' } as const;
  return folder('Harbor', 'Shop', { ...pinned, project_name: 'Shop', ...changes });
}

/** A folder that an agent has opened, on that day of January. */
export function foundFolder(name: string, day = 1): WorkspaceRow {
  // The day follows a fixed 0, so it has to be from 1 to 9.
  return { root: `/found/${name}`, git_topology: 'main', last_seen_at: `2026-01-0${day}T00:00:00Z` } as WorkspaceRow;
}

export function withRows(catalog: ProjectCatalog, ...rows: WorkspaceRow[]): ProjectCatalog {
  // Gives a new catalog and leaves the one passed in as it was.
  return { ...catalog, workspaces: [...catalog.workspaces, ...rows] };
}

export function catalogWithSource(local: Partial<LocalSource> = {}): ProjectCatalog {
  const catalog = catalogOf(shopFolder());
  const held = { sourceId: 'source', root: SHOP, autoRefresh: false, lastScanAt: null, documents: [], ...local };
  const source = { id: 'source', type: 'local', displayName: 'shop', provider: 'no-vcs', local: held };
  // Relies on shopFolder giving the catalog a first account with a first project to hold the
  // source.
  catalog.accounts[0]!.projects[0]!.sources.push(source as CatalogSource);
  return catalog;
}

export function scanStatus(phase: LocalSourceScanStatus['phase'], message = ''): LocalSourceScanStatus {
  return { sourceId: 'source', phase, message, startedAt: '', finishedAt: null };
}

export function targetsOf({ accounts }: ProjectCatalog, root = SHOP): ProjectLinkTargets {
  // Flattens the accounts, copying the account's id, name and kind onto its projects.
  const projects = accounts.flatMap(({ id, name, kind, projects }) =>
    projects.map((project) => ({ ...project, accountId: id, accountName: name, accountKind: kind })),
  );
  return { root, projects };
}
