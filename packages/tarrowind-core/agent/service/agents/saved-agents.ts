/** A folder's saved agents, and the user's consent that binds a CLI agent to the signed-in profile. */

import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { parseLocalAgentDefinition } from '../../records/local-agent.ts';
import type { Folder } from '../access/folders.ts';

export const MAX_AGENTS = 32;
const MEMORY_TOOLS_VERSION = 1;

/** Where a folder's agents lie; a run of one of them can say so too. */
type Place = Pick<Folder, 'store' | 'scope'>;

interface CliConsent {
  provider: CodingCliId;
  loginAccountId: string;
  memoryToolsVersion: number;
}

/** In the order in which they were last saved. */
export async function localDefinitions({ store, scope }: Place): Promise<LocalAgentDefinition[]> {
  const stored = (await store.read(scope)) ?? [];
  const agents = Array.isArray(stored) && stored.length <= MAX_AGENTS && stored.map(parseLocalAgentDefinition);
  if (!agents || !areDistinct(agents.map(({ id }) => id))) throw new Error('Local agents unavailable');
  return agents;
}

export async function savedAgent(place: Place, agentId: string): Promise<LocalAgentDefinition | undefined> {
  return (await localDefinitions(place)).find(({ id }) => id === agentId);
}

/** A sign-in to another account, or a change of the agent's CLI, makes a consent stale. */
export async function hasCliConsent(
  place: Place,
  agent: LocalAgentDefinition,
  loginAccountId: string,
): Promise<boolean> {
  const consent = await place.store.read<CliConsent>(consentKey(place, agent.id));
  const isCurrent = consent?.memoryToolsVersion === MEMORY_TOOLS_VERSION && consent.loginAccountId === loginAccountId;
  return isCurrent && consent.provider === agent.execution?.provider;
}

export function writeCliConsent(
  place: Place,
  agentId: string,
  provider: CodingCliId,
  loginAccountId: string,
): Promise<void> {
  const consent: CliConsent = { provider, loginAccountId, memoryToolsVersion: MEMORY_TOOLS_VERSION };
  return place.store.write(consentKey(place, agentId), consent);
}

function consentKey({ scope }: Place, agentId: string): string {
  return `cli-consent:${scope}:${agentId}`;
}
