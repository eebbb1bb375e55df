import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { accountOf, associationKey, type Checkout, checkoutOf, type FolderRow, hasHazard } from './checkout.ts';

/** One owner folder with all of its checkouts and Git worktrees. */
export interface LogicalWorkspace {
  owner_root: string;
  /** Owner entries first, then by path. */
  checkouts: Checkout[];
  project_ids: string[];
  /** What the existing checkouts agree on; null when they name nothing, or differ. */
  consensus_account_id: string | null;
  consensus_project_id: string | null;
  consensus_project_name: string | null;
  has_project_conflict: boolean;
  unknown_topology_count: number;
  missing_count: number;
  active_checkout_count: number;
  hazard_count: number;
  worktree_count: number;
  needs_attention: boolean;
  attention_reasons: string[];
  /** The folder that the project picker is opened for. */
  owner_change_root: string;
  /** The owner folder, when it holds a pin that can be removed. */
  owner_remove_root: string | null;
}

/** The account, and the project if any, that a checkout resolves to. */
interface Association {
  accountId: string;
  projectId: string | null;
}

/** Groups registered folders by their owner folder: those that need attention first, then by path. */
export function groupLogicalWorkspaces(rows: readonly FolderRow[]): LogicalWorkspace[] {
  return [...Map.groupBy(rows.map(checkoutOf), (checkout) => checkout.owner_root)]
    .map(([owner, checkouts]) => logicalWorkspace(owner, distinctCheckouts(checkouts)))
    .sort((a, b) => Number(b.needs_attention) - Number(a.needs_attention) || a.owner_root.localeCompare(b.owner_root));
}

function distinctCheckouts(checkouts: Checkout[]): Checkout[] {
  return [...Map.groupBy(checkouts, (checkout) => checkout.canonical_root).values()]
    .map((sameFolder) => sameFolder.reduce(merge))
    .sort(
      (a, b) => Number(b.is_owner_entry) - Number(a.is_owner_entry) || a.canonical_root.localeCompare(b.canonical_root),
    );
}

/** The later row of a folder wins, but what the earlier one warned of stays. */
function merge(earlier: Checkout, later: Checkout): Checkout {
  return {
    ...earlier,
    ...later,
    topology_unknown: earlier.topology_unknown || later.topology_unknown,
    is_worktree: earlier.is_worktree || later.is_worktree,
    is_owner_entry: earlier.is_owner_entry || later.is_owner_entry,
    local_remove_root: earlier.local_remove_root ?? later.local_remove_root,
    hazard: (hasHazard(earlier) ? earlier.hazard : later.hazard) ?? 'none',
  };
}

function logicalWorkspace(owner: string, checkouts: Checkout[]): LogicalWorkspace {
  const existing = checkouts.filter((checkout) => !checkout.missing);
  const associations = associationsOf(existing);
  const consensus = associations.length === 1 ? associations[0] : undefined;
  const projectId = consensus?.projectId ?? null;
  const unclear = checkouts.filter((checkout) => checkout.topology_unknown).length;
  const hazards = existing.filter(hasHazard);
  const reasons = attentionReasons(
    associations.map((association) => labelOf(association, checkouts)),
    unclear,
    hazards,
  );
  return {
    owner_root: owner,
    checkouts,
    project_ids: [...new Set(associations.flatMap((association) => association.projectId ?? []))],
    consensus_account_id: consensus?.accountId ?? null,
    consensus_project_id: projectId,
    consensus_project_name:
      (projectId && existing.find((checkout) => checkout.project_id === projectId)?.project_name) || null,
    has_project_conflict: associations.length > 1,
    unknown_topology_count: unclear,
    missing_count: checkouts.length - existing.length,
    active_checkout_count: existing.length,
    hazard_count: hazards.length,
    worktree_count: existing.filter((checkout) => checkout.is_worktree).length,
    needs_attention: reasons.length > 0,
    attention_reasons: reasons,
    owner_change_root: owner,
    owner_remove_root: existing.some((checkout) => checkout.binding_root === owner) ? owner : null,
  };
}

function associationsOf(checkouts: Checkout[]): Association[] {
  const byKey = new Map<string, Association>();
  for (const checkout of checkouts) {
    if (!checkout.account_id && !checkout.project_id) continue;
    const association = { accountId: accountOf(checkout), projectId: checkout.project_id || null };
    byKey.set(associationKey(association.accountId, association.projectId), association);
  }
  return [...byKey.values()];
}

function labelOf({ accountId, projectId }: Association, checkouts: Checkout[]): string {
  const account = accountId.slice(0, 12);
  if (!projectId) return `Account-only pin ${account}`;
  const named = checkouts.find(
    (row) => row.account_id === accountId && row.project_id === projectId && row.project_name,
  );
  const project = projectId.slice(0, 8);
  return `${named ? `${named.project_name} (${project})` : `Project ${project}`} · account ${account}`;
}

function attentionReasons(associationLabels: string[], unclear: number, hazards: Checkout[]): string[] {
  const reasons: string[] = [];
  if (associationLabels.length > 1) reasons.push(`Project association conflict: ${associationLabels.join(', ')}`);
  if (unclear > 0) reasons.push(`Project link unclear for ${unclear} ${unclear === 1 ? 'checkout' : 'checkouts'}`);
  const conflicts = hazards.filter(({ hazard }) => hazard !== 'no-access').length;
  if (conflicts < hazards.length) reasons.push(agentCodeMessages.NATIVE_ACCOUNT_MISMATCH);
  if (conflicts > 0)
    reasons.push(`${conflicts} ${conflicts === 1 ? 'folder has' : 'folders have'} conflicting project links`);
  return reasons;
}
