/*
 * Joins what the service knows of the user's accounts, projects and sources with the folders and
 * local sources of this computer. The service side is read through `readAccount`, `projectEntry`
 * and `sourceEntry`, which turn its snake_case records into the app's own. The folder side comes
 * from the workspace registry, one row for each record. The whole catalog and the list of link
 * targets both build on `listAccountProjectCatalog`, and creating a project uses it to check the
 * account first.
 */
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import type {
  AccountProjectCatalog,
  CatalogAccount,
  CatalogProject,
  CatalogSource,
  CreatedProject,
  ProjectCatalog,
  ProjectLinkTargets,
} from '@tarrowind/shared/app-records/projects.ts';
import type { WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { createAccountApiClient } from '../../account/account-clients.ts';
import { requireApiContext } from '../../account/api-context.ts';
import { isSyncTierAccount } from '../../account/edition.ts';
import type { ApiClient } from '../../api/client.ts';
import type { ServiceAccount, ServiceProject, ServiceSource } from '../../api/operations/account.ts';
import type { EngineServices } from '../../modules.ts';
import { resolveLinkRoot } from './folders.ts';

/** Rows are read this many at a time, so that a long list leaves the file threads to the hooks in between. */
const ROWS_AT_ONCE = 8;

/** The user's accounts and projects beside the folders of this computer. Nothing is cached. */
export class ProjectsFacade {
  readonly #log: Logger;
  readonly #services: EngineServices;

  constructor(log: Logger, services: EngineServices) {
    this.#log = log;
    this.#services = services;
  }

  /** Never fails for the service's sake: the folders are worth showing without it. */
  async listProjectCatalog(): Promise<ProjectCatalog> {
    // Only the service's half has a catch. An error while reading the folders still fails the
    // whole call.
    const [workspaces, catalog] = await Promise.all([
      this.listWorkspaces(),
      this.listAccountProjectCatalog().catch((error) => ({
        defaultAccountId: null,
        accounts: [],
        catalogError: told(this.#log, 'projects not listed', error),
      })),
    ]);
    return { ...catalog, workspaces };
  }

  async listAccountProjectCatalog(): Promise<AccountProjectCatalog> {
    const { api } = await requireApiContext(projectFailures.signedOut);
    const me = await api.me();
    // Read once and handed to each account, so that all projects are matched against the same
    // list.
    const localSources = this.#services.sources.coordinator.list();
    // One account that cannot be read fails the entire list, since `Promise.all` rejects with the
    // first failure. No partial catalog is returned.
    const accounts = await Promise.all(me.accounts.map((account) => readAccount(api, account, localSources)));
    return { defaultAccountId: me.default_account_id, accounts: accounts.sort(personalFirstThenByName) };
  }

  async listWorkspaces(): Promise<WorkspaceRow[]> {
    const { registry, topology } = this.#services.workspaces;
    const records = registry.list();
    const rows: WorkspaceRow[] = [];
    // The number of finished rows is also the place to go on from, which works because each record
    // yields exactly one row. Twenty records are read as 8, 8 and 4, and the rows keep the
    // registry's order.
    while (rows.length < records.length) {
      const batch = records.slice(rows.length, rows.length + ROWS_AT_ONCE);
      rows.push(...(await Promise.all(batch.map((record) => topology.workspaceRowOf(record)))));
    }
    return rows;
  }

  async listWorkspaceLinkTargets(folder: string): Promise<ProjectLinkTargets> {
    // Comes before the request to the service, so that a folder that cannot be resolved fails
    // without one.
    const root = await resolveLinkRoot(this.#services.workspaces.topology, folder);
    const { accounts } = await this.listAccountProjectCatalog();
    const projects = accounts.flatMap(({ id, name, kind, projects }) =>
      projects.map((project) => ({ ...project, accountId: id, accountName: name, accountKind: kind })),
    );
    // By account name first, then by project name within it. This order does not put personal
    // accounts first, as the catalog does.
    projects.sort((a, b) => compareTexts(a.accountName, b.accountName) || compareTexts(a.name, b.name));
    return { root, projects };
  }

  async createSetupProject(accountId: string, projectName: string): Promise<CreatedProject> {
    const { accounts } = await this.listAccountProjectCatalog();
    // Checked against a fresh list of the user's accounts, before a client for this account is
    // made.
    if (!accounts.some(({ id }) => id === accountId)) throw new Failure(projectFailures.accountNotYours);
    const name = projectName.trim();
    // Measured after trimming, so " a " counts as 1 and is refused. The length is in UTF-16 units:
    // an emoji outside the basic plane counts as 2.
    if (name.length < 2 || name.length > 64) {
      throw new Failure(projectFailures.nameLength, 'Project name must be 2–64 characters.');
    }
    const api = await createAccountApiClient(accountId);
    // The request names no remote and no folder, so the project starts without either.
    return api.createProject({
      name,
      kind: 'code',
      git_remote: null,
      local_paths: [],
      auto_bind: false,
      source: 'tarrowind',
    });
  }
}

async function readAccount(
  api: ApiClient,
  { id, name, kind, tier, role }: ServiceAccount,
  localSources: LocalSource[],
): Promise<CatalogAccount> {
  // The two questions are independent and go out together. Either one failing fails the account.
  const [projects, feryl] = await Promise.all([api.listProjects({ accountId: id }), isSyncTierAccount(api, id)]);
  return {
    id,
    name,
    kind,
    tier,
    role,
    feryl,
    projects: projects.map((project) => projectEntry(project, localSources)),
  };
}

function projectEntry(project: ServiceProject, localSources: LocalSource[]): CatalogProject {
  return {
    id: project.id,
    name: project.name,
    kind: project.kind,
    gitRemote: project.git_remote,
    githubRepos: project.github_repos ?? [],
    localPaths: project.local_paths,
    sources: (project.sources ?? []).map((source) => sourceEntry(source, localSources)),
  };
}

function sourceEntry(source: ServiceSource, localSources: LocalSource[]): CatalogSource {
  // This is `false` for other types and `undefined` when this computer has no such source.
  // Spreading either below adds nothing, so the `local` key is then absent rather than empty.
  const local = source.type === 'local' && localSources.find(({ sourceId }) => sourceId === source.id);
  return {
    id: source.id,
    type: source.type,
    displayName: source.display_name,
    provider: source.provider,
    remoteIdentity: source.remote_identity,
    scanMode: source.scan_mode,
    latestScan: source.latest_scan,
    ...(local && { local }),
  };
}

function personalFirstThenByName(a: CatalogAccount, b: CatalogAccount): number {
  // For a personal `a` and another kind of `b` this is 0 - 1 = -1, which puts `a` first. Two of
  // the same sort give 0, and the names decide.
  return Number(b.kind === 'personal') - Number(a.kind === 'personal') || compareTexts(a.name, b.name);
}
