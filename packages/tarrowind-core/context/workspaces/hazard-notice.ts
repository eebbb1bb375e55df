import { basename } from 'node:path';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import type { Notice } from '@tarrowind/shared/logging/notifier.ts';
import type { WorkspaceLookup } from './lookup.ts';

/** The notice that a lookup calls for, if any. Its signature is the same as long as the finding is. */
export function hazardNotice({ root, outcome, resolution }: WorkspaceLookup): Notice | undefined {
  const { hazard, reason, account_id } = resolution;
  if (hazard === 'none') return undefined;
  const name = `"${basename(root)}"`;
  return {
    kind: 'wrong_account',
    signature: `${hazard}:${reason}:${account_id ?? '?'}`,
    title: 'Workspace linked to the wrong account?',
    body:
      outcome === 'refused'
        ? `${name}: ${agentCodeMessages.NATIVE_ACCOUNT_MISMATCH}`
        : `${name} resolved via ${reason}, but that project's account does not own its git remote. Open Projects in Tarrowind and review the project linked to this folder.`,
  };
}
