/** What the screens read from one registered folder. */
import type { BindingMode, WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';

interface GitTopologyDetails {
  known?: boolean;
  kind?: string;
  status?: string;
  is_worktree?: boolean;
  is_owner?: boolean;
}

/** A workspace row of which only the folder is sure to be known. */
export interface FolderRow extends Partial<Omit<WorkspaceRow, 'git_topology'>> {
  root: string;
  git_topology?: string | GitTopologyDetails;
}

/** One checkout or Git worktree: its row, with what follows from it. */
export interface Checkout extends FolderRow {
  canonical_root: string;
  owner_root: string;
  effective_binding_mode: BindingMode;
  missing: boolean;
  topology_unknown: boolean;
  is_worktree: boolean;
  is_owner_entry: boolean;
  /** The worktree itself, when it holds a pin of its own that can be removed. */
  local_remove_root: string | null;
}

const bindingModes: readonly BindingMode[] = ['owner', 'worktree-local', 'inherited', 'automatic', 'none'];

export function checkoutOf(row: FolderRow): Checkout {
  const root = canonicalWorkspaceRoot(row);
  const owner = ownerGroupKey(row);
  const mode = bindingMode(row);
  const missing = row.root_exists === false;
  const isWorktree = isWorktreeCheckout(row);
  return {
    ...row,
    canonical_root: root,
    owner_root: owner,
    effective_binding_mode: mode,
    missing,
    topology_unknown: !missing && isUnknownGitTopology(row),
    is_worktree: isWorktree,
    is_owner_entry: row.is_owner === true || (root === owner && !isWorktree),
    local_remove_root: !missing && mode === 'worktree-local' && row.binding_root === root ? root : null,
  };
}

export function canonicalWorkspaceRoot(row: FolderRow): string {
  return row.canonical_root || row.root;
}

/** The folder that all checkouts of one repository are listed under. */
export function ownerGroupKey(row: FolderRow): string {
  return row.owner_root || row.repository_root || canonicalWorkspaceRoot(row);
}

export function bindingMode(row: FolderRow): BindingMode {
  if (row.binding_mode && bindingModes.includes(row.binding_mode)) return row.binding_mode;
  if (row.explicitly_bound) return row.binding_root === canonicalWorkspaceRoot(row) ? 'owner' : 'inherited';
  return row.project_id ? 'automatic' : 'none';
}

export function gitTopologyKind(row: FolderRow): string {
  const topology = row.git_topology ?? {};
  if (typeof topology === 'string') return topology;
  if (topology.known === false) return 'unknown';
  return (
    topology.kind ??
    topology.status ??
    kindByFlags(topology.is_worktree, topology.is_owner) ??
    kindByFlags(row.is_git_worktree, row.is_owner) ??
    'unknown'
  );
}

function kindByFlags(isWorktree = false, isOwner = false): string | undefined {
  if (isWorktree) return 'worktree';
  return isOwner ? 'owner' : undefined;
}

export function isUnknownGitTopology(row: FolderRow): boolean {
  return ['unknown', 'unavailable', 'error'].includes(gitTopologyKind(row));
}

export function isWorktreeCheckout(row: FolderRow): boolean {
  return ['worktree', 'linked-worktree'].includes(gitTopologyKind(row));
}

export function hasHazard(row: FolderRow): boolean {
  return Boolean(row.hazard) && row.hazard !== 'none';
}

export function accountOf(row: FolderRow): string {
  return row.account_id || 'unknown-account';
}

/** Names an account's project, or the account alone. */
export function associationKey(accountId: string, projectId: string | null): string {
  return `${accountId}:${projectId ?? 'account-only'}`;
}

export function resolvedProjectKey(row: FolderRow): string | null {
  return row.project_id ? associationKey(accountOf(row), row.project_id) : null;
}
