import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { samePath } from '@tarrowind/shared/files/paths.ts';
import { clearWorkspaceBinding, findWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';

/** Removes the binding that linking the source wrote. One that another link has since replaced is left alone. */
export async function unbindSource({ root, accountId, projectId }: LocalSource): Promise<void> {
  const found = await findWorkspaceBinding(root);
  if (!found || !samePath(found.workspaceRoot, root)) return;
  if (found.binding.account_id === accountId && found.binding.project_id === projectId)
    await clearWorkspaceBinding(root);
}
