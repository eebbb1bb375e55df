import type { Engine } from '@tarrowind/core/control-room/engine.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';

/** Why this folder does not count as the project linked in setup, or undefined when it does. */
export async function linkedFolderProblem({ projects }: Engine, root: unknown): Promise<Sentence | undefined> {
  const workspace = (await projects.listWorkspaces()).find((row) => row.root === root);
  // A conflict does not count against it: the person has just chosen this project, and Projects tells of the other.
  if (!workspace?.explicitly_bound || !workspace.project_id) return setupFailures.noFolder;
  const { project } = await projects.findLinkTarget(workspace.root, workspace.account_id, workspace.project_id);
  return project ? undefined : setupFailures.projectGone;
}
