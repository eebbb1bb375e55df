/** A stage runs on a model only if what its step binds is exactly what the user approved. */

import type { ListedEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { effortAllowedForProtocol } from '@tarrowind/shared/agent/views/models.ts';
import type { EndpointModelRoute, ProviderModelRoute } from '@tarrowind/shared/contracts/workflows/steps/bindings.ts';
import type { WorkflowStep } from '@tarrowind/shared/contracts/workflows/steps/steps.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import type { NativeRunRequest } from '../../agent/service/run/run.ts';
import { unavailable } from '../refusals.ts';
import type { ApprovedRoute, RoleApproval } from '../role-approval.ts';

type Binding = ProviderModelRoute | EndpointModelRoute;

/** Research and the service's own ways of delivering a result are never done by a local agent. */
export function isPlainExternalStep(step: WorkflowStep): boolean {
  // A truthy value in just one of these five fields is enough to exclude the step, whatever its
  // kind. An absent, null or false field counts as not set.
  const { web_research_binding, research_collection, result_document, result_email, result_feed } = step;
  return (
    step.execution === 'external' &&
    ![web_research_binding, research_collection, result_document, result_email, result_feed].some(Boolean)
  );
}

/**
 * Compared both ways: an approval with memory writes needs an agent saved as 'read-write', and one
 * without them needs an agent saved otherwise. With no agent at all, only an approval without
 * memory writes passes. A CLI agent is looked at before a model agent.
 */
export function writesMemoryAsItsAgent(approval: RoleApproval): boolean {
  return approval.allowMemoryWrites === ((approval.cliAgent ?? approval.modelAgent)?.memoryMode === 'read-write');
}

/** The step's model and then its fallbacks, each with the step's output limit and the smallest known context window. */
export function stepModelRoutes(
  approval: RoleApproval,
  step: WorkflowStep,
  endpoints: readonly ListedEndpoint[],
): NativeRunRequest['models'] {
  const { model_binding: binding } = step;
  // Split so that the check below can insist on exactly one approved route: an empty list leaves
  // `route` undefined, and a second route lands in `otherRoutes`. Both are refused.
  const [route, ...otherRoutes] = approval.routes;
  const saved = approval.modelAgent?.defaultModel;
  unavailable.need(
    binding && !step.cli_binding && ['task', 'handoff', 'condition'].includes(step.kind) && isPlainExternalStep(step),
  );
  unavailable.need(route && otherRoutes.length === 0 && !approval.cliAgent && writesMemoryAsItsAgent(approval));
  // The agent's default must still name the approved endpoint and model, so a role whose agent has
  // another default is refused.
  unavailable.need(saved?.endpointId === route.endpointId && saved.model === route.model.model);

  const endpoint = endpoints.find(({ id }) => id === route.endpointId);
  // Local inference is asked for only when the approval is `localOnly`; otherwise a remote
  // endpoint passes too.
  unavailable.need(
    endpoint?.approved &&
      endpoint.protocol === route.model.protocol &&
      (endpoint.localInference || !approval.localOnly),
  );
  const contextWindow = contextWindowOf(route, endpoint);
  // Each fallback must match the same single route as the step's own model, so the entries can
  // differ only in their output limit. One that does not match refuses the whole step instead of
  // being skipped.
  return [binding, ...(binding.fallbacks ?? [])].map((bound) => {
    unavailable.need(
      bound.funding === 'personal' && bound.execution_target?.node_id === approval.nodeId && isRouteOf(bound, route),
    );
    return {
      endpointId: endpoint.id,
      model: { ...route.model, endpointId: endpoint.id, maxOutputTokens: bound.max_output_tokens, contextWindow },
    };
  });
}

/**
 * The approved output limit is a ceiling: with 8000 approved, a binding of 4000 matches and one of
 * 9000 does not.
 */
function isRouteOf(binding: Binding, { endpointId, model, catalogModelId }: ApprovedRoute): boolean {
  if (
    model.model !== binding.provider_model_id ||
    model.maxOutputTokens < binding.max_output_tokens ||
    !effortAllowedForProtocol(model)
  )
    return false;
  // This branch never compares efforts, so a route that has one cannot match here.
  if (binding.provider !== 'endpoint') {
    const isOfCatalogue = model.provider === binding.provider && catalogModelId === binding.catalog_model_id;
    return (
      isOfCatalogue &&
      modelProtocols[model.protocol].provider === binding.provider &&
      model.reasoningEffort === undefined
    );
  }
  const { endpoint_id, local_model_id = model.model } = binding.execution_target;
  return (
    endpoint_id === endpointId &&
    local_model_id === model.model &&
    model.protocol === binding.protocol &&
    model.reasoningEffort === binding.reasoning_effort
  );
}

/** Refuses a model that the endpoint no longer lists, or that cannot call tools. */
function contextWindowOf({ model, capabilities }: ApprovedRoute, endpoint: ListedEndpoint): number {
  const listed = endpoint.models.find(({ id }) => id === model.model);
  // Where the route has its own `capabilities`, they decide tool support in place of the listing,
  // but a listing of 'unsupported' refuses the model regardless.
  unavailable.need(listed && listed.tools !== 'unsupported' && (capabilities ?? listed).tools === 'supported');
  const known = listed.contextWindow ?? capabilities?.contextWindow;
  unavailable.need(known);
  // An unknown window falls back to `known` and so cannot lower the result. Listed 200,000, model
  // 128,000 and capabilities 150,000 give 128,000.
  return Math.min(known, model.contextWindow ?? known, capabilities?.contextWindow ?? known);
}
