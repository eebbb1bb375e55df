/** What the user approved for a role. Its members' order enters the review's hash, so it is built once and then only copied. */

import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelSpec, RunBudget } from '@tarrowind/shared/agent/views/models.ts';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import type { DeviceIdentity } from '../devices/sealed/identity.ts';
import { unavailable } from './refusals.ts';

export const PAIRED_CHILD_POLICY = { version: 1, mode: 'paired_browser_review', maxChildren: 8, maxDepth: 1 } as const;
export const SAME_HOST_CHILD_POLICY = { ...PAIRED_CHILD_POLICY, mode: 'same_host_browser_review' } as const;

export interface SkillSnapshot {
  documentId: string;
  versionId: string;
  revision: number;
  body: string;
}

export interface ApprovedRoute {
  endpointId: string;
  model: ModelSpec;
  /** For a model of a provider's catalogue. */
  catalogModelId?: string;
  capabilities?: { tools: string; contextWindow: number };
}

export interface RoleApproval {
  id: string;
  accountId: string;
  projectId: string;
  /** This device. */
  nodeId: string;
  cwd: string;
  persona: PersonaDefinition;
  skillSnapshots?: SkillSnapshot[];
  /** One of the two. */
  cliAgent?: LocalAgentDefinition;
  modelAgent?: LocalAgentDefinition;
  commandChecks: CheckCommand[];
  reviewedSameHostChildPolicy?: typeof SAME_HOST_CHILD_POLICY;
  routes: ApprovedRoute[];
  budget: RunBudget;
  localOnly: boolean;
  allowMemoryWrites: boolean;
  inputSender: DeviceIdentity;
  resultRecipient: DeviceIdentity;
  reviewedChildPolicy?: typeof PAIRED_CHILD_POLICY;
}

export function agentOf({ cliAgent, modelAgent }: RoleApproval): LocalAgentDefinition {
  const agent = cliAgent ?? modelAgent;
  unavailable.need(agent);
  return agent;
}

/** Only such a role may be a granted or private child, or their parent: nothing of those tasks may reach the team's memory. */
export function onlyReadsMemory(approval: RoleApproval): boolean {
  return !approval.allowMemoryWrites && agentOf(approval).memoryMode !== 'read-write';
}

export function hasCapability({ persona }: Pick<RoleApproval, 'persona'>, name: string): boolean {
  return persona.capabilities.includes(name);
}
