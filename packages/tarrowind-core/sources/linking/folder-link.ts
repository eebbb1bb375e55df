/** The link to its project that linking a source wrote into its folder. */
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { samePath } from '@tarrowind/shared/files/paths.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import {
  clearWorkspaceBinding,
  findWorkspaceBinding,
  type WorkspaceBinding,
} from '@tarrowind/shared/workspace/binding.ts';
import { assertCheckoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';

/** One that another link has since replaced is left alone. */
export async function unbindSource({ root, accountId, projectId }: LocalSource): Promise<void> {
  const link = await linkIn(root);
  if (link?.account_id === accountId && link.project_id === projectId) await clearWorkspaceBinding(root);
}

/**
 * Whether the folder has been linked to another project since. Without a link of its own it has not: `git clean` removes
 * that, and one of a folder above was never about this source. Fails where nobody can tell.
 */
export async function isLinkedElsewhere({ root, projectId }: LocalSource): Promise<boolean> {
  const link = await linkIn(root);
  return isUuid(link?.project_id) && link.project_id !== projectId;
}

async function linkIn(root: string): Promise<WorkspaceBinding | undefined> {
  await assertCheckoutAnswers(root);
  const found = await findWorkspaceBinding(root);
  return found && samePath(found.workspaceRoot, root) ? found.binding : undefined;
}
