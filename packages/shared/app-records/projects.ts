import type { Sentence } from '../failures/sentence.ts';
import type { LocalSource } from './local-sources.ts';
import type { WorkspaceRow } from './workspaces.ts';

export interface CatalogSource {
  id: string;
  /** "local" for a folder that was linked on some computer. */
  type: string;
  displayName: string;
  provider: string | null;
  remoteIdentity: string | null;
  scanMode: string | null;
  /** The service's record of the last scan, when there was one. */
  latestScan?: unknown;
  /** Present when this computer holds the source. */
  local?: LocalSource;
}

export interface CatalogProject {
  id: string;
  name: string;
  kind: string;
  gitRemote?: string | null;
  githubRepos: string[];
  /** The folders that the service has registered for the project. */
  localPaths?: string[];
  sources: CatalogSource[];
}

export interface CatalogAccount {
  id: string;
  name: string;
  /** "personal", or a kind of organization. */
  kind: string;
  tier?: string;
  role?: string;
  /** The account is on the memory-sync edition. */
  feryl: boolean;
  projects: CatalogProject[];
}

/** The user's accounts with their projects: personal accounts first, then by name. */
export interface AccountProjectCatalog {
  defaultAccountId: string | null;
  accounts: CatalogAccount[];
  /** Why accounts are missing. Without any, the service could not be read. */
  catalogError?: Sentence;
  /** The ids of the missing accounts, where it is known which these are. */
  unreadAccounts?: string[];
}

/** The accounts' projects beside the folders that this computer knows. */
export interface ProjectCatalog extends AccountProjectCatalog {
  workspaces: WorkspaceRow[];
}

export interface ProjectLinkTarget extends CatalogProject {
  accountId: string;
  accountName: string;
  accountKind: string;
}

/** The projects that a folder can be linked to, by account name and then project name. */
export interface ProjectLinkTargets {
  /** The folder that a link will bind: for a Git worktree, its owner. */
  root: string;
  projects: ProjectLinkTarget[];
}

export interface CreatedProject {
  id: string;
  name: string;
}
