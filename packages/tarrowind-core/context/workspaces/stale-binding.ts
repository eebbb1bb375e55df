/*
 * Decides whether a folder's binding may be pointed at another project, and rewrites it if so. The
 * suspect goes through reasonToLeave first, and the write happens just when that returns
 * undefined. Callers tell the outcomes apart by `repaired`, then by `reason`.
 */
import type { ProjectResolution } from '@tarrowind/shared/app-records/workspaces.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { type WorkspaceBinding, writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';

type ReasonToLeave =
  'low-confidence-match' | 'incomplete-match' | 'account-mismatch' | 'binding-current' | 'project-still-exists';

export type BindingRepair =
  | { repaired: true; bindingPath: string }
  | { repaired: false; reason: ReasonToLeave }
  | { repaired: false; reason: 'write-failed'; error: string };

export interface SuspectBinding {
  bindingRoot: string;
  binding: WorkspaceBinding;
  resolved: ProjectResolution;
  /** The projects that the account has now. */
  knownProjectIds: ReadonlySet<string>;
}

/** Moves a binding from a project that is gone to the one of the same account that has its remote now. Never fails. */
export async function repairStaleBinding(suspect: SuspectBinding): Promise<BindingRepair> {
  const reason = reasonToLeave(suspect);
  if (reason) return { repaired: false, reason };
  const { bindingRoot, binding, resolved } = suspect;
  try {
    // The spread keeps the binding's other fields. Its account is already known to equal the
    // match's.
    const bindingPath = await writeWorkspaceBinding(bindingRoot, { ...binding, project_id: resolved.project_id });
    return { repaired: true, bindingPath };
  } catch (error) {
    return { repaired: false, reason: 'write-failed', error: errorMessage(error) };
  }
}

function reasonToLeave({ binding, resolved, knownProjectIds }: SuspectBinding): ReasonToLeave | undefined {
  if (resolved.reason !== 'git-remote') return 'low-confidence-match';
  // Must come before the account check, or two missing accounts would pass as equal.
  if (!resolved.project_id || !resolved.account_id || !binding.project_id) return 'incomplete-match';
  if (binding.account_id !== resolved.account_id) return 'account-mismatch';
  if (binding.project_id === resolved.project_id) return 'binding-current';
  if (knownProjectIds.has(binding.project_id)) return 'project-still-exists';
  // The new project must be known too: with an empty set the old id looks gone, but so does the
  // new one, and the binding stays.
  return knownProjectIds.has(resolved.project_id) ? undefined : 'incomplete-match';
}
