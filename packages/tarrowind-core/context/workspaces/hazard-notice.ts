import { basename } from 'node:path';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import type { Notice } from '@tarrowind/shared/logging/notifier.ts';
import type { WorkspaceLookup } from './lookup.ts';

/** The notice that a lookup calls for, if any. Its signature is the same as long as the finding is. */
export function hazardNotice(lookup: WorkspaceLookup): Notice | undefined {
  const { hazard, reason, account_id } = lookup.resolution;
  if (hazard === 'none') return undefined;
  return {
    kind: 'wrong_account',
    signature: `${hazard}:${reason}:${account_id ?? '?'}`,
    title: 'Workspace linked to the wrong account?',
    body: `"${basename(lookup.root)}"${findingOf(lookup)}`,
  };
}

function findingOf({ outcome, binding, resolution }: WorkspaceLookup): string {
  if (outcome === 'refused') return `: ${agentCodeMessages.NATIVE_ACCOUNT_MISMATCH}`;
  const { reason, account_id, project_id } = resolution;
  if (account_id && binding?.project_id === project_id && binding?.account_id !== account_id) {
    return ' is linked to a project that has moved to another of your accounts. Open Projects in Tarrowind and link the folder to it there.';
  }
  return ` resolved via ${reason}, but that project's account does not own its git remote. Open Projects in Tarrowind and review the project linked to this folder.`;
}
