/*
 * Turns a grant into the configuration that a workflow reads, with the execution taken from the
 * granted model route or, without one, from the approved CLI agent.
 */
import type { WorkflowRoleConfiguration } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf, hasCapability, onlyReadsMemory } from '../../role-approval.ts';
import type { RoleGrant } from '../grants/grant.ts';

/** What a workflow must know of a role to hand it a stage. */
export function configurationOf(grant: RoleGrant, executorId: string | undefined): WorkflowRoleConfiguration {
  const { approval } = grant;
  // Automatic handoff setup needs all three: a reviewed child policy, an approval that only reads
  // memory, and no vextal_write capability. The executor id is left out when the caller has none.
  return {
    approvalId: approval.id,
    ...(executorId && { executorId }),
    agentId: agentOf(approval).id,
    nodeId: approval.nodeId,
    personaId: approval.persona.id,
    personaRevision: approval.persona.revision,
    automaticHandoffSetupAvailable:
      approval.reviewedChildPolicy !== undefined &&
      onlyReadsMemory(approval) &&
      !hasCapability(approval, 'vextal_write'),
    execution: executionOf(grant),
  };
}

function executionOf({ approval, model }: RoleGrant): WorkflowRoleConfiguration['execution'] {
  if (!model) {
    // A grant with neither a model nor a CLI execution is refused, so no configuration goes out
    // without a way to run.
    setupRefusal.need(approval.cliAgent?.execution);
    return approval.cliAgent.execution;
  }
  const { protocol, model: name, maxOutputTokens, reasoningEffort } = model.route.model;
  return {
    kind: 'model',
    endpointId: model.route.endpointId,
    protocol,
    model: name,
    maxOutputTokens,
    ...(reasoningEffort && { reasoningEffort }),
    funding: 'personal',
  };
}
