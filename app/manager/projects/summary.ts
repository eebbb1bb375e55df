/*
 * Sums up the workspaces in one sentence and a tone, counting linked projects only from checkouts
 * that aren't missing.
 */
import { formatCount } from '../../windows/copy/format-count.ts';
import { resolvedProjectKey } from './model/checkout.ts';
import type { LogicalWorkspace } from './model/logical-workspace.ts';
import { partitionUnlinkedWorkspaces } from './model/project-tree.ts';

export function projectsSummary(tree: { workspaces: LogicalWorkspace[]; unlinkedWorkspaces: LogicalWorkspace[] }) {
  const { workspaces, unlinkedWorkspaces } = tree;
  const checkouts = workspaces.flatMap((workspace) => workspace.checkouts);
  const active = checkouts.filter(({ missing }) => !missing);
  const folders = workspaces.filter((workspace) => workspace.active_checkout_count > 0).length;
  // Checkouts without a key drop out through the empty array, and two checkouts of one project
  // count once.
  const projects = new Set(active.flatMap((checkout) => resolvedProjectKey(checkout) ?? [])).size;
  const unsettled =
    workspaces.some((workspace) => workspace.needs_attention) ||
    partitionUnlinkedWorkspaces(unlinkedWorkspaces).needsLinking.length > 0;
  // A missing checkout adds the remark but doesn't change the tone: with 2 of 3 present and
  // nothing unsettled it stays "ok".
  const attention = unsettled || active.length < checkouts.length ? ' · Some items need attention' : '';
  return {
    text: `${formatCount(folders, 'local folder')} across ${formatCount(projects, 'linked project')}${attention}`,
    tone: active.length > 0 && !unsettled ? ('ok' as const) : ('warn' as const),
  };
}
