import { basename } from 'node:path';
import type { WorkspaceResolution } from '@tarrowind/shared/app-records/workspaces.ts';
import type { Notice } from '@tarrowind/shared/logging/notifier.ts';

/** The notice that a resolution calls for, if any. Its signature is the same as long as the finding is. */
export function hazardNotice(root: string, { hazard, reason, account_id }: WorkspaceResolution): Notice | undefined {
  if (hazard === 'none') return undefined;
  return {
    kind: 'wrong_account',
    signature: `${hazard}:${reason}:${account_id ?? '?'}`,
    title: 'Workspace linked to the wrong account?',
    body: `"${basename(root)}" resolved via ${reason}, but that project's account does not own its git remote. Open Projects in Tarrowind and review the project linked to this folder.`,
  };
}
