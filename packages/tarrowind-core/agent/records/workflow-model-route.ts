/** The saved model and the limits with which a local agent serves a workflow role. */

import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type {
  EndpointModel,
  ListedEndpoint,
  ModelEndpoint,
  ModelPreference,
} from '@tarrowind/shared/agent/views/models.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { endpointFingerprint } from '../connections/approval.ts';
import { checkModelSettings } from './model-settings.ts';

/** Stored with a role. Its approval is a hash of all of it, and older versions compare all of it. */
export type WorkflowModelRoute = Awaited<ReturnType<typeof resolveWorkflowModelRoute>>;

/**
 * Just the two reads that a route needs, keyed by request name, so a larger table of handlers fits
 * as it is.
 */
export interface SavedModelRequests {
  'agent.preferences.get'(request: { cwd: string }): Promise<{ preferences: ModelPreference[] }>;
  'agent.endpoints'(request: { cwd: string }): Promise<{ endpoints: ListedEndpoint[] }>;
}

/** Each reason why the agent cannot serve a role has its own code. */
export async function resolveWorkflowModelRoute(
  agent: LocalAgentDefinition,
  cwd: string,
  handlers: SavedModelRequests,
) {
  const wanted = agent.defaultModel;
  // Refused before anything is read: neither saved preferences nor endpoints can help an agent
  // without a default model or one with its own `execution`.
  if (agent.execution || !wanted) throw new AgentRefusal('NATIVE_WORKFLOW_MODEL_REQUIRED');
  // Neither read needs the other's answer. If one rejects, its error reaches the caller unchanged,
  // without a refusal code.
  const [{ preferences }, { endpoints }] = await Promise.all([
    handlers['agent.preferences.get']({ cwd }),
    handlers['agent.endpoints']({ cwd }),
  ]);

  const endpoint = endpoints.find(({ id }) => id === wanted.endpointId);
  // `filter` and not `find`, so that duplicates show: two preferences for the same endpoint and
  // model give a length of 2 and are refused below, because nothing says whose limits and budget
  // count.
  const saved = preferences.filter(
    ({ endpointId, model }) => endpointId === wanted.endpointId && model.model === wanted.model,
  );
  // An unknown endpoint fails here too, since its `approved` reads as undefined. Turning away
  // `credits` is what lets the policy below state `personal` funding as a fact.
  if (!endpoint?.approved || endpoint.funding === 'credits' || saved.length !== 1) {
    throw new AgentRefusal('NATIVE_WORKFLOW_MODEL_CONNECTION_REQUIRED');
  }
  const preference = checkModelSettings(saved[0], endpoint);
  const { model, budget } = preference;
  const { maxOutputTokens, inputUsdPerMillion, outputUsdPerMillion, reasoningEffort } = model;

  const advertised = usableModel(endpoint, model.model);
  // Both ends are allowed: 128 and 8192 pass, 127 and 8193 do not.
  if (maxOutputTokens < 128 || maxOutputTokens > 8192) throw new AgentRefusal('NATIVE_WORKFLOW_MODEL_OUTPUT_LIMIT');
  // The smaller of the two stated windows wins, and a missing one counts as no limit. With 32,000
  // advertised and 16,000 saved the result is 16,000; with neither stated it stays Infinity and is
  // refused.
  const contextWindow = Math.min(advertised.contextWindow ?? Infinity, model.contextWindow ?? Infinity);
  if (contextWindow === Infinity || contextWindow < maxOutputTokens)
    throw new AgentRefusal('NATIVE_WORKFLOW_MODEL_CONTEXT_REQUIRED');

  const capabilities = { tools: 'supported' as const, contextWindow };
  // The exported type is derived from this object, so a field changed here changes the stored
  // record and its hash. An unset reasoning effort leaves no key at all.
  return {
    agent,
    preference,
    route: { endpointId: endpoint.id, model, capabilities },
    policy: {
      kind: endpoint.localInference ? ('local' as const) : ('api' as const),
      endpointId: endpoint.id,
      destination: endpoint.baseUrl,
      funding: 'personal' as const,
      ...capabilities,
      inputUsdPerMillion,
      outputUsdPerMillion,
      maxOutputTokens,
      ...(reasoningEffort && { reasoningEffort }),
      budget,
    },
    destinationFingerprint: endpointFingerprint(endpoint),
    advertisedModelHash: sha256Hex(JSON.stringify(advertised)),
  };
}

/** What its server last told of a model, if a role can work with that. */
export function usableModel({ models }: ModelEndpoint, model: string): EndpointModel {
  const advertised = models.find(({ id }) => id === model);
  if (!advertised) throw new AgentRefusal('NATIVE_WORKFLOW_MODEL_CONNECTION_REQUIRED');
  // Only an explicit `unsupported` is refused; any other value passes.
  if (advertised.tools === 'unsupported') throw new AgentRefusal('NATIVE_WORKFLOW_MODEL_TOOLS_UNSUPPORTED');
  return advertised;
}
