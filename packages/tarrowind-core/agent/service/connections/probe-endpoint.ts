/*
 * Probes a connection between two checks of its approval, then records what came back. The network
 * call runs before `endpoints.change`, not within it, so the connection may change meanwhile. The
 * result therefore counts only if the fingerprint is still the one that was probed.
 */
import type { EndpointHealth } from '@tarrowind/shared/agent/views/models.ts';
import { endpointFingerprint, requireEndpointApproval } from '../../connections/approval.ts';
import { probeEndpoint } from '../../connections/probe.ts';
import { createProviderAdapter } from '../../providers/adapter.ts';
import type { Endpoints } from './endpoints.ts';
import type { ModelPreferences } from './model-preferences.ts';
import type { ProviderKeys } from './provider-keys.ts';

/** Asks a connection for its models and keeps them. A server that is down is an answer, and leaves them as they were. */
export async function probeSavedEndpoint(
  endpoints: Endpoints,
  keys: ProviderKeys,
  preferences: ModelPreferences,
  request: unknown,
): Promise<EndpointHealth> {
  const [folder, { endpointId }] = await endpoints.open(request);
  const { identity, store } = folder;
  const { endpoint } = await endpoints.endpoint(identity, endpointId);
  if (endpoint.funding) throw new Error('Invalid endpoint');
  const key = await keys.read(identity, endpoint);
  const wanted = await preferences.modelsOn(identity, endpoint.id);
  // Reading the key and the models took time, so the approval is checked once more just before the
  // key is sent out.
  await endpoints.recheck(folder, endpoint);
  const health = await probeEndpoint(endpoint, key ?? undefined, { wanted, providerFactory: createProviderAdapter });

  await endpoints.change(folder, 'Endpoint probe identity changed', async (entries) => {
    const now = entries.find((entry) => entry.endpoint.id === endpoint.id);
    if (!now || endpointFingerprint(now.endpoint) !== endpointFingerprint(endpoint)) {
      throw new Error('Endpoint approval changed during probe');
    }
    requireEndpointApproval(identity.accountId, now.endpoint, now.approval);
    // The health is stored whether good or bad. The list of models is replaced only after a
    // healthy answer.
    await store.write(`health:${endpoint.id}`, health);
    if (!health.healthy) return entries;
    // Built from the present entry, not from the endpoint looked up at the start, so that other
    // changes made during the probe survive.
    return entries.with(entries.indexOf(now), { ...now, endpoint: { ...now.endpoint, models: health.models } });
  });
  return health;
}
