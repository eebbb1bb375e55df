/** A model connection, and how it proves itself to its destination. */

import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { EndpointAuth, ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import type { WireProtocol } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { protocols } from '../providers/protocols/all-protocols.ts';
import { isProviderKey } from '../providers/provider-key.ts';

export const MAX_ENDPOINT_MODELS = 100;
/**
 * A longer id is left out of a server's list, not cut: 240 characters pass, 241 do not.
 */
export const MAX_MODEL_ID_LENGTH = 240;

export function checkEndpointAuth(protocol: WireProtocol, auth: unknown): asserts auth is EndpointAuth {
  // Two modes fit every protocol; the third is the protocol's own. So `api_key` passes for
  // `google-gemini` and fails for `openai-chat`.
  if (auth !== 'none' && auth !== 'bearer' && auth !== modelProtocols[protocol].auth) {
    throw new Error('Unsupported endpoint authentication for this API format');
  }
}

/** The header depends on the protocol alone, not on the mode. */
export function endpointAuthHeaders(
  { protocol, auth }: Pick<ModelEndpoint, 'protocol' | 'auth'>,
  key?: string,
): Record<string, string> {
  // Comes before the key is looked at, so a key handed in for an endpoint without authentication
  // is not sent.
  if (auth === 'none') return {};
  if (!key) throw new Error('Provider key is not configured');
  // A missing or empty key has already failed above with a plain error; this code is for one that
  // is present but malformed.
  if (!isProviderKey(key)) throw new AgentRefusal('NATIVE_KEY_INVALID');
  return protocols[protocol].headers(key);
}
