/** The folder in which the panels work. */

import { plainText } from '@tarrowind/shared/agent/fields.ts';
import { list, open } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { checked, Folder, FolderRequest, Readiness } from './checks.ts';
import type { AgentChannelHooks } from './hooks.ts';

/**
 * A null defaultAccountId is valid and means that no account is the default, but the member itself
 * must be present.
 */
const Accounts = open({
  defaultAccountId: z.string().nullable(),
  accounts: list(open({ id: plainText(128), name: plainText(200) })),
});

export function folderChannels(hooks: AgentChannelHooks) {
  return {
    // Null passes as the answer when no folder is selected. Any other value must meet the rules of
    // Folder, so an empty or relative path fails.
    selectedWorkspace: async () => ({ root: checked(Folder.nullable(), await hooks.selectedWorkspace()) }),
    async selectWorkspace(request: unknown) {
      // The answer waits for the hook: if that rejects, the caller gets the failure and never
      // saved: true.
      await hooks.selectWorkspace(checked(FolderRequest, request).cwd);
      return { saved: true as const };
    },
    projectCatalog: async () => checked(Accounts, await hooks.projectCatalog()),
    readiness: async (request: unknown) =>
      checked(Readiness, await hooks.readiness(checked(FolderRequest, request).cwd)),
  };
}
