/*
 * Joins the user's accounts and projects at the service with the folder rows of this computer,
 * finds targets for linking a folder, and creates projects. What concerns accounts goes through
 * `#readAccounts`, which asks anew on each call and sets an account aside in `unread` when it
 * can't be read, instead of failing the whole list. `unread` is what tells an account that failed
 * from one that isn't the user's. The catalog turns it into a message and ids, from which the
 * rows' `no-access` hazard is worked out.
 */
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import type {
  AccountProjectCatalog,
  CatalogAccount,
  CatalogProject,
  CatalogSource,
  CreatedProject,
  ProjectCatalog,
  ProjectLinkTarget,
  ProjectLinkTargets,
} from '@tarrowind/shared/app-records/projects.ts';
import type { WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { accountsUnread, projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { told } from '@tarrowind/shared/failures/told.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { withoutRepeats } from '@tarrowind/shared/logging/without-repeats.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { workspaceRowOf } from '../../../context/workspaces/topology.ts';
import { requireApiContext } from '../../../engine/account/api-context.ts';
import { isSyncTierAccount } from '../../../engine/account/edition.ts';
import type { ApiClient } from '../../../engine/api/client.ts';
import type { ServiceAccount, ServiceProject, ServiceSource } from '../../../engine/api/operations/account.ts';
import type { EngineServices } from '../../lifecycle.ts';
import { resolveLinkRoot } from './folders.ts';
import { ProjectCreation } from './project-creation.ts';

/** Rows are read this many at a time, so that a long list leaves the file threads to the hooks in between. */
const ROWS_AT_ONCE = 8;

interface UnreadAccount {
  account: ServiceAccount;
  failure: unknown;
}

interface AccountsReading extends AccountProjectCatalog {
  /** The accounts whose projects could not be read. */
  unread: UnreadAccount[];
}

/** The user's accounts and projects beside the folders of this computer. Nothing is cached. */
export class ProjectsFacade {
  readonly #log: Logger;
  readonly #services: EngineServices;
  /**
   * This initialiser runs before the constructor body, so the callback must not be called until
   * `#services` is set.
   */
  readonly #creation = new ProjectCreation(async (accountId) => {
    const { accounts } = await this.#readAccounts();
    return accounts.find(({ id }) => id === accountId)?.projects ?? [];
  });

  constructor(log: Logger, services: EngineServices) {
    this.#log = withoutRepeats(log);
    this.#services = services;
  }

  /** Never fails for the service's sake: the folders are worth showing without it. */
  async listProjectCatalog(): Promise<ProjectCatalog> {
    // The two halves are read side by side, and just the service half is caught: a failure to list
    // the folders still fails the catalog.
    const [workspaces, catalog] = await Promise.all([
      this.listWorkspaces(),
      this.listAccountProjectCatalog().catch((error) => ({
        defaultAccountId: null,
        accounts: [],
        catalogError: told(this.#log, 'projects not listed', error),
      })),
    ]);
    // Deleted worktrees go before the access check, while their hazard is still the stored one; a
    // `no-access` set there would keep them in sight.
    const shown = workspaces.filter((row) => !isDeletedWorktree(row));
    return { ...catalog, workspaces: withAccessChecked(shown, catalog) };
  }

  async listAccountProjectCatalog(): Promise<AccountProjectCatalog> {
    const { defaultAccountId, accounts, unread } = await this.#readAccounts();
    if (unread.length === 0) return { defaultAccountId, accounts };
    const names = unread.map(({ account }) => account.name).join(', ');
    const unreadAccounts = unread.map(({ account }) => account.id);
    return { defaultAccountId, accounts, catalogError: accountsUnread.of({ accounts: names }), unreadAccounts };
  }

  async listWorkspaces(): Promise<WorkspaceRow[]> {
    const records = this.#services.workspaces.registry.list();
    const rows: WorkspaceRow[] = [];
    // `rows.length` is also the cursor. Twenty records are read as 8, 8 and 4, and `Promise.all`
    // keeps the registry's order.
    while (rows.length < records.length) {
      const batch = records.slice(rows.length, rows.length + ROWS_AT_ONCE);
      rows.push(...(await Promise.all(batch.map(workspaceRowOf))));
    }
    return rows;
  }

  async listWorkspaceLinkTargets(folder: string): Promise<ProjectLinkTargets> {
    const { root, projects } = await this.#readLinkTargets(folder);
    return { root, projects };
  }

  /** One of them; absent when it is none, which nobody knows while its account can't be read. */
  async findLinkTarget(
    folder: string,
    accountId: string | null,
    projectId: string,
  ): Promise<{ root: string; project: ProjectLinkTarget | undefined }> {
    const { root, projects, unread } = await this.#readLinkTargets(folder);
    // Asked before the project is looked up; otherwise a project of an unread account would pass
    // for one that doesn't exist. A null `accountId` matches no account and gives an absent
    // project.
    const failure = failureOf(accountId, unread);
    if (failure) throw failure;
    const project = projects.find((target) => target.id === projectId && target.accountId === accountId);
    return { root, project };
  }

  async createSetupProject(accountId: string, projectName: string): Promise<CreatedProject> {
    const { accounts, unread } = await this.#readAccounts();
    const account = accounts.find(({ id }) => id === accountId);
    // The reason why the account couldn't be read comes first, so an outage isn't reported as an
    // account that isn't the user's.
    if (!account) throw failureOf(accountId, unread) ?? new Failure(projectFailures.accountNotYours);
    const name = projectName.trim();
    // Counted after trimming, with both limits allowed: " A " has length 1 and is refused, while a
    // length of 64 passes.
    if (name.length < 2 || name.length > 64) {
      throw new Failure(projectFailures.nameLength, 'Project name must be 2–64 characters.');
    }
    return this.#creation.create(account, name);
  }

  async #readLinkTargets(folder: string): Promise<ProjectLinkTargets & Pick<AccountsReading, 'unread'>> {
    const root = await resolveLinkRoot(folder);
    const { accounts, unread } = await this.#readAccounts();
    const projects = accounts.flatMap(({ id, name, kind, projects }) =>
      projects.map((project) => ({ ...project, accountId: id, accountName: name, accountKind: kind })),
    );
    projects.sort((a, b) => compareTexts(a.accountName, b.accountName) || compareTexts(a.name, b.name));
    return { root, projects, unread };
  }

  /** Fails only if no account could be read. */
  async #readAccounts(): Promise<AccountsReading> {
    const { api } = await requireApiContext(projectFailures.signedOut);
    const me = await api.me();
    const localSources = this.#services.sources.coordinator.list();
    const accounts: CatalogAccount[] = [];
    const unread: UnreadAccount[] = [];
    // Keeps a failure instead of rejecting, so `Promise.all` below waits for every account and one
    // failure doesn't hide the others.
    const read = async (account: ServiceAccount) => {
      try {
        accounts.push(await readAccount(api, account, localSources));
      } catch (failure) {
        this.#log.warn(`projects of account ${account.id} not listed: ${redactForLog(failure)}`);
        unread.push({ account, failure });
      }
    };
    await Promise.all(me.accounts.map(read));
    // With no accounts at all `unread` is empty too, and the answer is an empty list, not an
    // error.
    if (accounts.length === 0 && unread[0]) throw unread[0].failure;
    // Accounts arrive in the order in which their requests finish, so without sorting the list
    // could change its order from call to call.
    accounts.sort(personalFirstThenByName);
    unread.sort((a, b) => personalFirstThenByName(a.account, b.account));
    return { defaultAccountId: me.default_account_id, accounts, unread };
  }
}

/** Many delete several a day. One in conflict stays in sight, since the tray goes on asking for a review. */
function isDeletedWorktree({ seen_as_worktree, root_exists, hazard }: WorkspaceRow): boolean {
  return seen_as_worktree === true && !root_exists && hazard === 'none';
}

/** Only a complete list of accounts tells that access is lost, or back. Without one, what was last known stands. */
function withAccessChecked(
  rows: WorkspaceRow[],
  { accounts, catalogError, unreadAccounts = [] }: AccountProjectCatalog,
): WorkspaceRow[] {
  // An error without unread ids means that the accounts themselves are unknown. With ids, all the
  // accounts are known and just some of their projects are missing.
  if (catalogError && unreadAccounts.length === 0) return rows;
  // With account A read and B unread, a row of account C gets `no-access`, while a row of B that
  // was marked so earlier goes back to `none`.
  const own = new Set([...accounts.map(({ id }) => id), ...unreadAccounts]);
  return rows.map((row) => {
    if (row.account_id && !own.has(row.account_id)) return { ...row, hazard: 'no-access' };
    // A row without an account loses the mark here as well, and hazards of another kind stay as
    // they are.
    return row.hazard === 'no-access' ? { ...row, hazard: 'none' } : row;
  });
}

/** What kept an account from being read, which must not be taken for lost access. */
function failureOf(accountId: string | null, unread: readonly UnreadAccount[]): unknown {
  return unread.find(({ account }) => account.id === accountId)?.failure;
}

async function readAccount(
  api: ApiClient,
  { id, name, kind, tier, role }: ServiceAccount,
  localSources: LocalSource[],
): Promise<CatalogAccount> {
  // If either call fails, the whole account counts as unread, even when the other one has
  // answered.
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
  // A local source that this computer doesn't have gives `undefined`, and another type gives
  // `false`; both spread to nothing, so the `local` key is absent.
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

function personalFirstThenByName(a: Pick<ServiceAccount, 'kind' | 'name'>, b: typeof a): number {
  // Personal against another kind gives 0 − 1 = −1, so `a` goes first; two of the same kind give 0
  // and fall through to the names.
  return Number(b.kind === 'personal') - Number(a.kind === 'personal') || compareTexts(a.name, b.name);
}
