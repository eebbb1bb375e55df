import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { isKeyOf } from '@tarrowind/shared/json.ts';

/** What stands for each coding agent where it has no room for its name. */
export const HOSTS: Readonly<Record<IntegrationHostId, { initials: string; colour: string }>> = {
  'claude-code': { initials: 'CL', colour: '#D97757' },
  codex: { initials: 'CX', colour: '#19C39A' },
  cursor: { initials: 'CU', colour: '#D6D2E4' },
  antigravity: { initials: 'AG', colour: '#5B9BFF' },
};

export function hostDisplayName(hostId: unknown): string {
  return isKeyOf(codingAgentNames, hostId) ? codingAgentNames[hostId] : 'the agent';
}
