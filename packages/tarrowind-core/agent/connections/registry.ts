/** The connections that this device keeps, and what the account's list at the service may change about them. */

import { EndpointKind, type ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { isFilled } from '@tarrowind/shared/json.ts';
import { isPrivateNetworkHost } from '@tarrowind/shared/network/private-host.ts';
import { z } from 'zod';
import { type EndpointApproval, endpointFingerprint, requireEndpointApproval } from './approval.ts';
import { normalizeEndpointUrl } from './destination.ts';
import { checkEndpointAuth, MAX_ENDPOINT_MODELS, MAX_MODEL_ID_LENGTH } from './endpoint.ts';

export const MAX_ENDPOINTS = 100;

export interface EndpointEntry {
  endpoint: ModelEndpoint;
  approval?: EndpointApproval;
}

/** An endpoint as the service keeps it. */
export interface EndpointDefinition {
  id: string;
  name: string;
  base_url: string;
  protocol: ModelEndpoint['protocol'];
  server_kind: ModelEndpoint['kind'];
  auth_mode: ModelEndpoint['auth'];
  model_ids: string[];
  enabled: boolean;
}

/** Address and mode are judged by their own rules, and only when the definition is enabled. */
const Listed = z.looseObject({
  id: z.string().regex(/^[0-9a-f-]{36}$/i),
  name: z.string().max(100).refine(isFilled),
  protocol: WireProtocol,
  model_ids: z.array(z.string().min(1).max(MAX_MODEL_ID_LENGTH)).max(MAX_ENDPOINT_MODELS),
  enabled: z.boolean(),
});

const ServerList = z
  .array(z.object({ definition: Listed }))
  .max(MAX_ENDPOINTS)
  .refine((items) => new Set(items.map(({ definition }) => definition.id)).size === items.length);

/** The service can name a destination, but never approve one. Fails as a whole or not at all. */
export function mergeEndpointRegistry(
  accountId: string,
  localEntries: readonly EndpointEntry[],
  serverEndpoints: unknown,
): EndpointEntry[] {
  const listed = ServerList.safeParse(serverEndpoints);
  if (!listed.success) throw new Error('Endpoint registry is invalid');
  const entries = new Map(localEntries.map((entry) => [entry.endpoint.id, entry]));
  for (const { definition } of listed.data) {
    if (!definition.enabled) {
      entries.delete(definition.id);
      continue;
    }
    const endpoint = endpointOf(definition);
    entries.set(endpoint.id, stillApproved(accountId, endpoint, entries.get(endpoint.id)) ?? { endpoint });
  }
  if (entries.size > MAX_ENDPOINTS) throw new Error('Endpoint registry is full');
  return [...entries.values()];
}

export function endpointDefinition({
  id,
  name,
  baseUrl,
  protocol,
  kind,
  auth,
  models,
}: ModelEndpoint): EndpointDefinition {
  return {
    id,
    name,
    base_url: baseUrl,
    protocol,
    server_kind: kind,
    auth_mode: auth,
    model_ids: models.slice(0, MAX_ENDPOINT_MODELS).map((model) => model.id),
    enabled: true,
  };
}

function endpointOf(definition: z.output<typeof Listed>): ModelEndpoint {
  const { id, name, protocol } = definition;
  const address = typeof definition.base_url === 'string' ? definition.base_url : '';
  const privateNetwork = isPrivateNetworkHost(URL.parse(address)?.hostname ?? '');
  const auth = definition.auth_mode ?? 'bearer';
  checkEndpointAuth(protocol, auth);
  return {
    id,
    name,
    baseUrl: normalizeEndpointUrl(address, privateNetwork),
    protocol,
    kind: EndpointKind.options.find((kind) => kind === definition.server_kind) ?? 'openai-compatible',
    auth,
    privateNetwork,
    localInference: false,
    models: definition.model_ids.map((model) => ({ id: model, tools: 'unknown', contextWindow: null })),
  };
}

/** The listed endpoint with the local flags and approval, when it is the very destination that was approved here. */
function stillApproved(accountId: string, listed: ModelEndpoint, local?: EndpointEntry): EndpointEntry | undefined {
  if (!local?.approval) return undefined;
  const { privateNetwork, localInference } = local.endpoint;
  const endpoint = { ...listed, privateNetwork, localInference };
  try {
    requireEndpointApproval(accountId, endpoint, local.approval);
    const isSame = endpointFingerprint(endpoint) === endpointFingerprint(local.endpoint);
    return isSame ? { endpoint, approval: local.approval } : undefined;
  } catch {
    return undefined;
  }
}
