/*
 * Sample folders, endpoints and models for the panel tests, built on one another so that their ids
 * and protocols agree. `localServer` carries `localModel`, `credits` starts as a copy of
 * `provider` and carries `creditOffer`, and `savedOn` derives a saved preference from whichever
 * endpoint it is given. The objects are shared by reference, so a test that changes one in place
 * changes it for whatever else uses it.
 */
import { creditEndpointId } from '@tarrowind/shared/agent/credit-views.ts';
import type { EndpointModel, ListedEndpoint, ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import type { AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';

export const SHOP = '/work/storefront';
export const TIDES = '/work/tides';

/**
 * Only `SHOP` and `TIDES` have both a project id and an existing root, and `TIDES` has no project
 * name.
 */
export const workspaces: AgentWorkspace[] = [
  { root: '/work/unlinked', project_id: '', project_name: null, root_exists: true },
  { root: SHOP, project_id: 'shop', project_name: 'Storefront', root_exists: true },
  { root: '/work/gone', project_id: 'gone', project_name: 'Gone', root_exists: false },
  { root: TIDES, project_id: 'tides', project_name: null, root_exists: true },
];

export const localModel: EndpointModel = {
  id: 'heron-8b',
  tools: 'supported',
  toolsSource: 'probe',
  contextWindow: 16_384,
  contextWindowSource: 'active',
};

export const localServer: ListedEndpoint = {
  id: '11111111-1111-4111-8111-111111111111',
  name: 'Desk server',
  baseUrl: 'http://127.0.0.1:1234/v1',
  protocol: 'openai-chat',
  kind: 'lmstudio',
  auth: 'none',
  privateNetwork: true,
  localInference: true,
  models: [localModel],
  approved: true,
};

export const provider: ListedEndpoint = {
  id: '22222222-2222-4222-8222-222222222222',
  name: 'Team API',
  baseUrl: 'https://models.example.com/v1',
  protocol: 'openai-responses',
  kind: 'provider',
  auth: 'bearer',
  privateNetwork: false,
  localInference: false,
  models: [],
  approved: true,
};

export const creditOffer = {
  id: 'swift-2',
  label: 'Swift 2',
  tools: 'supported',
  contextWindow: 200_000,
  inputUsdPerMillion: 0.075,
  outputUsdPerMillion: 15.5,
} as const;

/**
 * The spread must come first, as the fields after it override it. The base URL, kind and network
 * flags stay those of `provider`.
 */
export const credits: ListedEndpoint = {
  ...provider,
  id: creditEndpointId,
  name: 'Vextal credits',
  protocol: 'anthropic-messages',
  auth: 'none',
  funding: 'credits',
  creditConsent: false,
  approved: false,
  models: [creditOffer],
};

/**
 * The model name is not looked up among the endpoint's models, so a preference can name one that
 * the endpoint does not list. `savedOn(localServer, 'heron-8b')` gets the protocol 'openai-chat'.
 */
export function savedOn({ id: endpointId, protocol }: ListedEndpoint, model: string): ModelPreference {
  return {
    endpointId,
    model: {
      endpointId,
      provider: 'endpoint',
      protocol,
      model,
      maxOutputTokens: 2_048,
      inputUsdPerMillion: 0,
      outputUsdPerMillion: 0,
    },
    budget: { maxTurns: 8, maxTokens: 32_000, maxCostUsd: 1 },
    localOnly: false,
  };
}
