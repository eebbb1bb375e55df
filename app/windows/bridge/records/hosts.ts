import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';

export interface Host {
  name: string;
  initials: string;
  colour: string;
}

/** The coding agents as the user sees them, in the order in which they are always listed. */
export const HOSTS: Readonly<Record<IntegrationHostId, Host>> = {
  'claude-code': { name: 'Claude Code', initials: 'CL', colour: '#D97757' },
  codex: { name: 'Codex', initials: 'CX', colour: '#19C39A' },
  cursor: { name: 'Cursor', initials: 'CU', colour: '#D6D2E4' },
  antigravity: { name: 'Antigravity', initials: 'AG', colour: '#5B9BFF' },
};

export const hostIds = Object.keys(HOSTS) as readonly IntegrationHostId[];

export function isHostId(value: unknown): value is IntegrationHostId {
  return typeof value === 'string' && Object.hasOwn(HOSTS, value);
}

export function hostDisplayName(hostId: unknown): string {
  return isHostId(hostId) ? HOSTS[hostId].name : 'the agent';
}
