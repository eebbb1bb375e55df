/** How badly a folder's project disagrees with the signed-in account. */
export type WorkspaceHazard = 'none' | 'warn' | 'block';

/** One folder of the workspace registry, as it is stored. */
export interface WorkspaceRecord {
  /** The folder with its links resolved; the record's key. */
  root: string;
  /** The agent that last reported the folder, or "tarrowind". */
  host: string;
  /** A binding file applies to the folder: its own, or one above it. */
  explicitly_bound: boolean;
  /** The folder that holds that binding file. */
  binding_root: string | null;
  account_id: string | null;
  project_id: string | null;
  project_name: string | null;
  /** As in `ProjectResolution`. Beside a link, anything but "config" tells how the service matched the folder. */
  reason: string;
  hazard: WorkspaceHazard;
  /** The epoch for a folder known only from an agent's list of past projects. */
  last_seen_at: string;
  last_resolved_at: string | null;
  /** Whether it was a Git worktree when that could last be told. Earlier versions did not note it. */
  seen_as_worktree?: boolean;
  /** The signature of the last wrong-account notice; empty once the hazard cleared. */
  notified_hazard?: string;
  /** What the person last kept here after a review: the link to that project, for a folder with these remotes. */
  kept_link?: { project_id: string | null; remotes: string[] };
}

/** When a folder was last seen that is known only from an agent's list of past projects. */
export const NEVER_SEEN = new Date(0).toISOString();

/** Whether an agent was seen at work in a folder, or a person linked it. No other is shown. */
export function isObservedWorkspace({ last_seen_at = '' }: { last_seen_at?: string }): boolean {
  const lastSeen = Date.parse(last_seen_at);
  return Number.isNaN(lastSeen) || lastSeen > 0;
}

/** An outage of the service, with the line that tells an agent about it. */
export interface ServerFailure {
  kind: 'routing' | 'http' | 'network';
  status: number | null;
  detail: string;
  line: string;
}

/** Which project a folder belongs to, and how that was found. */
export interface ProjectResolution {
  project_id: string | null;
  project_name: string | null;
  account_id: string | null;
  /** "git-remote", "local-path", "config", "none", or another reason that the service gave. */
  reason: string;
  /** The folder or one of its child repositories has an origin remote. */
  hasGitRemote: boolean;
  /** Present only when the service matched a project. */
  enforce_done_deployed?: boolean;
  server_failure?: ServerFailure;
}

export interface WorkspaceResolution extends ProjectResolution {
  hazard: WorkspaceHazard;
  resolved_at: string;
  cached: boolean;
}

/** "unknown": the folder's Git metadata is unreadable. */
export type GitTopology = 'main' | 'worktree' | 'none' | 'unknown';

/** Where a folder's project comes from. */
export type BindingMode = 'worktree-local' | 'owner' | 'inherited' | 'automatic' | 'none';

/** Where a folder stands among the checkouts and worktrees of its repository. */
export interface WorkspaceTopology {
  canonical_root: string;
  root_exists: boolean;
  /** The main checkout of a worktree, else the checkout that holds the folder, else the folder. */
  repository_root: string;
  /** The folder whose binding governs the whole family of checkouts. */
  owner_root: string;
  is_owner: boolean;
  is_git_worktree: boolean;
  git_topology: GitTopology;
  binding_mode: BindingMode;
}

/** A registered folder as the windows see it: its record, with what the disk says now. */
export interface WorkspaceRow extends Omit<WorkspaceRecord, 'hazard'>, WorkspaceTopology {
  /** "no-access": the signed-in user has no right to the folder's account. */
  hazard: WorkspaceHazard | 'no-access';
  /** Memory sync waits for a link: nobody has made one, and only the clones right inside the folder tell its project. */
  matched_by_clones: boolean;
}
