/** Which roles may receive child tasks, and how a policy names one. */
import type { HandoffPeer } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { sortedKeyDigest } from '../../digests.ts';
import { agentOf, hasCapability, onlyReadsMemory, type RoleApproval } from '../../role-approval.ts';
import { policyChanged, type RecipientPorts, type RoleEntry } from './ports.ts';

const MAX_ROLES = 100;

/** A paired device sees only the roles that its user approved. */
export async function listEligibleRoles(ports: RecipientPorts, sender?: DeviceIdentity): Promise<RoleEntry[]> {
  await ports.current();
  const roles = await ports.roles();
  // Too many roles refuse the whole request; the list is not cut short.
  policyChanged.need(roles.length <= MAX_ROLES);
  return roles.filter(({ approval }) => isEligible(ports, approval, sender));
}

/**
 * Gives undefined both for an unknown role and for one that is not eligible, so the caller cannot
 * tell the two apart. A failure of `ports.role` passes through.
 */
export async function findEligibleRole(
  ports: RecipientPorts,
  approvalId: string,
  sender?: DeviceIdentity,
): Promise<RoleEntry | undefined> {
  await ports.current();
  const role = await ports.role(approvalId);
  return role && isEligible(ports, role.approval, sender) ? role : undefined;
}

/**
 * Joins the identity of this device with the role's agent, approval, executor and persona
 * revision. The same shape serves as the recipient of a policy and, for a role on this device, as
 * a parent.
 */
export function rolePeer({ identity }: RecipientPorts, { approval, executorId }: RoleEntry): HandoffPeer {
  return {
    node_id: identity.deviceId,
    node_epoch: identity.epoch,
    public_key: identity.publicKey,
    agent_id: agentOf(approval).id,
    approval_id: approval.id,
    executor_id: executorId,
    persona_id: approval.persona.id,
    persona_revision: approval.persona.revision,
  };
}

/**
 * A CLI agent is shown by its provider, such as `codex`, and any other role by the model of its
 * first route. With neither, the label is empty.
 */
export function runtimeLabel({ cliAgent, routes }: RoleApproval): string {
  return cliAgent?.execution?.provider ?? routes[0]?.model.model ?? '';
}

/** What the service makes a child's step from. */
export function policyAssignmentBinding(role: RoleEntry, requestId: string): Record<string, unknown> {
  return { request_id: requestId, ...configurationOf(role) };
}

/** Changes with the role's agent, model route, persona revision and executor. */
export function configurationDigest(role: RoleEntry): string {
  // Digests the same object that `policyAssignmentBinding` sends, without the request id. A field
  // added to `configurationOf` thus changes both, and policies approved under the earlier digest
  // no longer match.
  return sortedKeyDigest(configurationOf(role));
}

/**
 * The sender counts only when one is given. The other conditions hold for the local window too:
 * same account, project and device, memory that is only read, and no `vextal_write`.
 */
function isEligible({ identity, projectId }: RecipientPorts, approval: RoleApproval, sender?: DeviceIdentity): boolean {
  return (
    (!sender || sameDeviceIdentity(approval.inputSender, sender)) &&
    approval.accountId === identity.accountId &&
    approval.projectId === projectId &&
    approval.nodeId === identity.deviceId &&
    onlyReadsMemory(approval) &&
    !hasCapability(approval, 'vextal_write')
  );
}

function configurationOf({ approval, executorId }: RoleEntry) {
  return {
    persona_id: approval.persona.id,
    persona_revision: approval.persona.revision,
    executor_binding: { executor_id: executorId, approval_id: approval.id },
    ...runtimeBinding(approval),
  };
}

function runtimeBinding({ cliAgent, routes, nodeId }: RoleApproval) {
  // The CLI agent's execution wins over routes. Model and effort are left out when empty, so their
  // keys appear in the binding and its digest only when chosen.
  if (cliAgent?.execution) {
    const { provider, model, effort } = cliAgent.execution;
    const selection = { provider, ...(model && { model }), ...(effort && { effort }) };
    return { cli_binding: { funding: 'subscription', node_id: nodeId, agent_id: cliAgent.id, ...selection } };
  }
  const [route, ...fallbacks] = routes;
  // Exactly one route is accepted. No route leaves nothing to bind, and with a fallback the child
  // could run on a model that the binding does not name. Both are refused, which also stops a
  // draft, since `configurationDigest` passes through here.
  policyChanged.need(route && fallbacks.length === 0);
  // The model's name goes in twice, as the provider's model and as the local one on the endpoint,
  // and the token limit goes with it. A change of either therefore changes the configuration
  // digest.
  const { protocol, model, maxOutputTokens, reasoningEffort } = route.model;
  return {
    model_binding: {
      provider: 'endpoint',
      protocol,
      provider_model_id: model,
      funding: 'personal',
      max_output_tokens: maxOutputTokens,
      ...(reasoningEffort && { reasoning_effort: reasoningEffort }),
      execution_target: { kind: 'endpoint', endpoint_id: route.endpointId, node_id: nodeId, local_model_id: model },
    },
  };
}
