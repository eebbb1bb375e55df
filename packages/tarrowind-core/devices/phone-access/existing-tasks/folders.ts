/** Which allowed folder a conversation works in. Only real paths count, so no link leads in or out. */
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { realFolder } from '../settings.ts';
import type { TaskWorkspace } from './existing-task.ts';

export interface WorkspaceMatch {
  workspace: TaskWorkspace;
  /** The working folder's real path. */
  cwd: string;
}

/** The workspaces that exist, each with its real path as root, the deepest first. */
export async function resolveWorkspaceRoots(workspaces: readonly TaskWorkspace[]): Promise<TaskWorkspace[]> {
  const roots = await Promise.all(workspaces.map(({ root }) => realFolder(root)));
  return workspaces
    .flatMap((workspace, index) => (roots[index] ? { ...workspace, root: roots[index] } : []))
    .sort((a, b) => b.root.length - a.root.length);
}

/** Takes the workspaces as `resolveWorkspaceRoots` gives them. */
export async function matchWorkspace(
  folder: unknown,
  workspaces: readonly TaskWorkspace[],
): Promise<WorkspaceMatch | undefined> {
  const cwd = await realFolder(folder);
  const workspace = cwd && workspaces.find(({ root }) => isSameOrInside(cwd, root));
  return cwd && workspace ? { workspace, cwd } : undefined;
}

/** The real path of a working folder, if that is the root or lies inside it. */
export async function folderInside(cwd: unknown, root: string): Promise<string | undefined> {
  const [inner, outer] = await Promise.all([realFolder(cwd), realFolder(root)]);
  return inner && outer && isSameOrInside(inner, outer) ? inner : undefined;
}
