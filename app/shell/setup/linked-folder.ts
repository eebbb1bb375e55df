import type { Engine } from '@tarrowind/core/engine/engine.ts';

/** Why this folder does not count as the project linked in setup, as a sentence for the user; undefined when it does. */
export async function linkedFolderProblem({ projects }: Engine, root: unknown): Promise<string | undefined> {
  const workspace = (await projects.listWorkspaces()).find((row) => row.root === root);
  // A hazard does not count against it: a new project never has the checkout's remote, so its folder always has one.
  if (!workspace?.explicitly_bound || !workspace.project_id) {
    return 'Choose and link a folder, or select Set up later.';
  }
  const targets = await projects.listWorkspaceLinkTargets(workspace.root);
  const isOffered = targets.projects.some(
    ({ id, accountId }) => id === workspace.project_id && accountId === workspace.account_id,
  );
  return isOffered ? undefined : 'This project is no longer available to your account. Choose another project.';
}
