/** The checks on a folder that the user chose, made before anything is written. */
import type { WorkspaceTopology } from '@tarrowind/shared/app-records/workspaces.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { isAbsolutePath } from '@tarrowind/shared/files/paths.ts';
import { refuseUnbindable } from '@tarrowind/shared/workspace/binding.ts';
import { realFolder } from '@tarrowind/shared/workspace/chosen-folder.ts';
import { workspaceTopologyOf } from '../../../context/workspaces/topology.ts';

/** The real path of a folder. A missing one fails with the file system's error. */
export async function resolveWorkspaceDirectory(path: string, gone = projectFailures.folderGone): Promise<string> {
  if (!isAbsolutePath(path)) throw new Failure(UNEXPLAINED, 'Workspace root must be an absolute directory path.');
  return realFolder(path, { gone });
}

/** The folder that a link binds: for a worktree its owner, whose binding all the worktrees inherit. It can be bound. */
export async function resolveLinkRoot(path: string): Promise<string> {
  const folder = await resolveWorkspaceDirectory(path);
  const { is_git_worktree, owner_root } = await verifiedTopology(folder, 'link');
  const root = is_git_worktree ? await resolveWorkspaceDirectory(owner_root) : folder;
  await refuseUnbindable(root);
  return root;
}

/** Refuses a folder of which nobody can say what other checkouts its binding reaches. */
export async function verifiedTopology(folder: string, action: 'link' | 'unlink'): Promise<WorkspaceTopology> {
  const found = await workspaceTopologyOf({ root: folder, project_id: null });
  if (found.git_topology !== 'unknown') return found;
  throw new Failure(
    projectFailures.gitUnreadable,
    `Cannot safely ${action} ${folder}: its Git metadata is unreadable or malformed. Repair the .git metadata and try again.`,
  );
}
