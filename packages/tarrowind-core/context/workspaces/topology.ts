/** Where a folder stands among the checkouts and worktrees of its repository, as the disk says now. */
import { dirname } from 'node:path';
import type {
  BindingMode,
  WorkspaceRecord,
  WorkspaceRow,
  WorkspaceTopology,
} from '@tarrowind/shared/app-records/workspaces.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import { isSameOrInside, samePath } from '@tarrowind/shared/files/paths.ts';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';
import { findWorkspaceBinding, type WorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { bareCloneOf, checkoutAnswers, resolveGitWorkspaceIdentity } from '@tarrowind/shared/workspace/git-identity.ts';
import { readAccountConfig } from '../../engine/account/account-config.ts';
import { enrolledProject, knownEdition } from '../../engine/api/known-editions.ts';
import { readOriginRemote } from './git-origin.ts';

type Folder = Pick<WorkspaceRecord, 'root' | 'project_id'>;

/** A binding with the canonical folder that holds it. */
export interface LocalBinding extends WorkspaceBinding {
  root: string;
}

export async function findLocalBinding(folder: string): Promise<LocalBinding | undefined> {
  const found = await findWorkspaceBinding(folder);
  return found && { ...found.binding, root: await realpathOrResolved(found.workspaceRoot) };
}

export async function workspaceTopologyOf(folder: Folder): Promise<WorkspaceTopology> {
  return (await readWorkspaceTopology(folder)).topology;
}

/** A record with its topology, and with what the binding files say now in place of what was recorded. */
export async function workspaceRowOf(record: WorkspaceRecord): Promise<WorkspaceRow> {
  // A link in doubt lacks its account only while the service refuses that to the user.
  const isRefused = record.explicitly_bound && record.hazard !== 'none' && !record.account_id;
  const hazard = isRefused ? 'no-access' : record.hazard;
  if (!(await checkoutAnswers(record.root))) {
    return { ...record, hazard, matched_by_clones: false, ...lastSeenTopology(record) };
  }
  const { topology, localBinding } = await readWorkspaceTopology(record);
  const { account_id, project_id } = localBinding ?? record;
  const binding_root = localBinding?.root ?? null;
  return {
    ...record,
    hazard,
    explicitly_bound: localBinding !== undefined,
    binding_root,
    account_id,
    project_id,
    matched_by_clones: (await isMatchedByClonesInside({ ...record, binding_root })) && (await syncsMemory(record)),
    ...topology,
  };
}

/** Their remotes count only where the folder has none of its own. */
export async function isMatchedByClonesInside({ root, binding_root, reason }: WorkspaceRecord): Promise<boolean> {
  return !binding_root && reason === 'git-remote' && !(await readOriginRemote(root));
}

/** Whether memory sync works in a folder's project for whoever is signed in, by the last word on their account. */
async function syncsMemory({ account_id, project_id }: WorkspaceRecord): Promise<boolean> {
  if (!account_id || (await readAccountConfig())?.account_id !== account_id) return false;
  return enrolledProject(await knownEdition(account_id)) === project_id;
}

async function readWorkspaceTopology(
  folder: Folder,
): Promise<{ topology: WorkspaceTopology; localBinding: LocalBinding | undefined }> {
  const root = await realpathOrResolved(folder.root);
  const [missing, git, localBinding] = await Promise.all([
    isMissing(root).catch(() => false),
    resolveGitWorkspaceIdentity(root),
    findLocalBinding(root),
  ]);
  const repository = await realpathOrResolved(git.repository_root);
  // A worktree stays with its main checkout. Any other folder that was linked by itself is its own owner, also one in it.
  const isLinkedInside = localBinding && isSameOrInside(dirname(localBinding.root), git.checkout_root);
  const governing = git.state === 'worktree' && !isLinkedInside ? await findLocalBinding(repository) : localBinding;
  const owner = governing?.root ?? repository;
  const place = {
    canonical_root: root,
    root_exists: !missing,
    repository_root: repository,
    owner_root: owner,
    is_owner: samePath(root, owner),
    is_git_worktree: git.state === 'worktree',
    // Without a main checkout to share its link with, a bare clone's worktree stands by itself.
    git_topology: (await bareCloneOf(git)) ? 'main' : git.state,
  };
  return { topology: { ...place, binding_mode: bindingMode(place, localBinding, folder.project_id) }, localBinding };
}

/** As far as the record tells. A worktree without a link then stands by itself, as only the disk knows its main checkout. */
function lastSeenTopology({ root, binding_root, project_id, seen_as_worktree }: WorkspaceRecord): WorkspaceTopology {
  const owner = binding_root ?? root;
  const place = {
    canonical_root: root,
    root_exists: true,
    repository_root: seen_as_worktree ? owner : root,
    owner_root: owner,
    is_owner: samePath(root, owner),
    is_git_worktree: seen_as_worktree === true,
    git_topology: seen_as_worktree ? 'worktree' : 'main',
  } as const;
  return { ...place, binding_mode: bindingMode(place, binding_root ? { root: binding_root } : undefined, project_id) };
}

function bindingMode(
  place: Omit<WorkspaceTopology, 'binding_mode'>,
  binding: Pick<LocalBinding, 'root'> | undefined,
  projectId: string | null,
): BindingMode {
  if (!binding) return projectId ? 'automatic' : 'none';
  if (!samePath(binding.root, place.canonical_root)) return 'inherited';
  return place.is_owner ? 'owner' : 'worktree-local';
}
