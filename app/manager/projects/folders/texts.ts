/** What a folder's card and its checkouts' rows say, and what they ask before they act. */
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { formatCount } from '../../../windows/copy/format-count.ts';
import type { Question } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import type { Tone } from '../../../windows/look/tone.ts';
import { type Checkout, hasHazard } from '../model/checkout.ts';
import type { LogicalWorkspace } from '../model/logical-workspace.ts';
import { workspaceName } from '../model/names.ts';

/**
 * Labels by binding mode. checkoutState uses them for the badge only when it has found nothing
 * more pressing to say.
 */
const MODE_LABELS = {
  owner: 'Owner pin',
  'worktree-local': 'Worktree-local pin',
  inherited: 'Inherited pin',
  automatic: 'Auto-detected',
  none: 'Unresolved',
};

/**
 * Builds the path shown to the user in the folder's own style. C:\work\app\ loses its last
 * separator and gives C:\work\app\.vextal\config.json; the root / gives /.vextal/config.json.
 */
export function bindingFilePath(folder: string): string {
  // A path that mixes both kinds of slash gets the forward one.
  const separator = folder.includes('\\') && !folder.includes('/') ? '\\' : '/';
  return [folder.replace(/[\\/]$/, ''), '.vextal', 'config.json'].join(separator);
}

export function folderTexts(workspace: LogicalWorkspace, isUnderProject: boolean) {
  // The last part that is not empty, so a trailing slash does no harm. A bare root has no such
  // part and gets the general name.
  const name = workspace.owner_root.split(/[\\/]/).findLast(Boolean) ?? 'Local folder';
  const active = formatCount(workspace.active_checkout_count, 'active checkout');
  // False when nothing is missing, which drops it both from the facts and from the title of the
  // disclosure.
  const missing = workspace.missing_count > 0 && formatCount(workspace.missing_count, 'missing record');
  // False entries are filtered out before joining. An unlinked folder by itself with one checkout
  // and one worktree reads "Not linked to a project · 1 active checkout · 1 worktree".
  const facts = [
    !isUnderProject && projectLabel(workspace),
    active,
    formatCount(workspace.worktree_count, 'worktree'),
    missing,
  ];
  // Decides the button's wording. Only an unlinked folder that needs attention gets the pressing
  // style; a linked one shows its trouble through the badge and banner.
  const isLinked = workspace.consensus_project_id !== null;
  return {
    title: isUnderProject ? 'Local workspace' : name,
    facts: facts.filter(Boolean).join(' · '),
    badge: folderBadge(workspace),
    projectButton: isLinked
      ? { label: 'Change project', name: `Change project for ${name}`, isPressing: false }
      : { label: 'Link to a project', name: `Link ${name} to a project`, isPressing: workspace.needs_attention },
    checkouts: `Show ${active}${missing ? ` and ${missing}` : ''} and their project links`,
  };
}

function projectLabel({
  has_project_conflict,
  consensus_project_name,
  consensus_project_id,
}: LogicalWorkspace): string {
  // Conflict comes first, so a name is not shown as settled while the checkouts disagree.
  if (has_project_conflict) return 'Conflicting project associations';
  if (consensus_project_name) return consensus_project_name;
  // An id without a name is cut to its first eight characters, enough to tell projects apart at a
  // glance.
  return consensus_project_id ? `Project ${consensus_project_id.slice(0, 8)}` : 'Not linked to a project';
}

function folderBadge({ needs_attention, consensus_project_id }: LogicalWorkspace): { label: string; tone: Tone } {
  // Outranks the link, so a folder with a project can still be marked as in trouble.
  if (needs_attention) return { label: 'Needs attention', tone: 'danger' };
  return consensus_project_id ? { label: 'Resolved', tone: 'ok' } : { label: 'Not linked', tone: 'warn' };
}

export function checkoutTitle({ missing, is_worktree, is_owner_entry, canonical_root }: Checkout): string {
  // A worktree is named as such even if it is also the owner entry, and a missing checkout loses
  // both names below.
  const present = is_worktree ? 'Git worktree' : is_owner_entry ? 'Owner workspace' : 'Checkout';
  return `${missing ? 'Missing checkout' : present} · ${workspaceName(canonical_root)}`;
}

/**
 * Goes from the most serious state to the plainest and stops at the first that fits, so a missing
 * folder with a conflict is reported as missing. Reordering the checks would change what the user
 * is told to do.
 */
export function checkoutState(checkout: Checkout): { label: string; tone: Tone; sentence: string } {
  if (checkout.missing) {
    const sentence = 'This folder no longer exists. Forgetting it removes only this Tarrowind record.';
    return { label: 'Missing', tone: 'warn', sentence };
  }
  if (hasHazard(checkout)) {
    // One hazard has its own shared message; the remaining ones are described as conflicting
    // links.
    const sentence =
      checkout.hazard === 'no-access'
        ? agentCodeMessages.NATIVE_ACCOUNT_MISMATCH
        : 'Tarrowind found conflicting project links. Review the project linked to this folder.';
    return { label: 'Project link needs attention', tone: 'danger', sentence };
  }
  if (checkout.topology_unknown) {
    const sentence = 'Tarrowind couldn’t confirm which project this folder belongs to. Review its project link.';
    return { label: 'Folder relationship unclear', tone: 'danger', sentence };
  }
  const label = MODE_LABELS[checkout.effective_binding_mode];
  // The label says how the link was found, the tone whether there is one: an owner pin without a
  // project id still shows as a warning.
  return { label, tone: checkout.project_id ? 'ok' : 'warn', sentence: checkoutProvenance(checkout) };
}

/**
 * Says where the link comes from. The object is built in full at each call and then indexed, so
 * the sentences for the other modes are made too and must cope with a null binding_root.
 */
function checkoutProvenance({ effective_binding_mode, owner_root, binding_root, root }: Checkout): string {
  return {
    owner: `Owner pin at ${bindingFilePath(owner_root)}`,
    'worktree-local': `Worktree-local pin at ${bindingFilePath(binding_root ?? root)}`,
    inherited: `Inherits the owner pin from ${bindingFilePath(binding_root ?? owner_root)}`,
    automatic: 'Resolved automatically from Git repository metadata',
    none: 'No local project pin',
  }[effective_binding_mode];
}

export function ownerPinQuestion({ owner_root, checkouts }: LogicalWorkspace): Question {
  const file = bindingFilePath(owner_root);
  // Counts the checkouts that this pin governs: the owner folder itself whatever its mode, and
  // those that inherit. An owner folder, one inheriting checkout, one with its own pin and one
  // missing make 2.
  const governed = checkouts.filter(
    ({ missing, canonical_root, effective_binding_mode }) =>
      !missing && (canonical_root === owner_root || effective_binding_mode === 'inherited'),
  );
  return {
    title: `Remove the owner project pin at ${file}?`,
    detail: `This owner-scoped pin applies to ${formatCount(governed.length, 'checkout')} under ${owner_root}. This deletes ${file}. If the binding is tracked by Git, the repository working tree may be left modified.`,
    confirmLabel: 'Remove owner pin',
    dangerous: true,
  };
}

/**
 * Names both paths, so the user can see that the owner pin stays when this checkout's own file is
 * deleted.
 */
export function localPinQuestion({ canonical_root, owner_root }: Checkout): Question {
  const file = bindingFilePath(canonical_root);
  return {
    title: `Remove the worktree-local project pin at ${file}?`,
    detail: `This deletes ${file} only for ${canonical_root}; the owner pin at ${owner_root} is unchanged. If the binding is tracked by Git, this checkout's working tree may be left modified.`,
    confirmLabel: 'Remove local pin',
    dangerous: true,
  };
}

/**
 * Not marked dangerous, unlike the two pin questions, because no file is deleted.
 */
export function forgetQuestion({ canonical_root }: Checkout): Question {
  return {
    title: `Forget the missing checkout ${canonical_root}?`,
    detail:
      "This removes only Tarrowind's saved record. It does not delete files, branches, commits, or Vextal Markdown files.",
    confirmLabel: 'Forget',
  };
}
