/** Model connections, their keys and the models saved on them. The service checks what is passed on unread. */

import { plainText } from '@tarrowind/shared/agent/fields.ts';
import type {
  EndpointHealth,
  ListedEndpoint,
  ModelEndpoint,
  ModelPreference,
  ProviderKeyStatus,
} from '@tarrowind/shared/agent/views/models.ts';
import { closed, passing } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { normalizeEndpointUrl } from '../../../connections/destination.ts';
import { checked, Folder } from './checks.ts';
import { filterCreditEndpoints, withCreditConsent } from './credit.ts';
import type { AgentChannelHooks } from './hooks.ts';

// Both are closed, so that neither an intent nor a key can come from the page.
const ApproveRequest = closed({
  cwd: Folder,
  // The name stands in the dialog, where a line break would let it pose as the dialog's own words.
  endpoint: passing({
    name: plainText(100),
    baseUrl: z.string(),
    privateNetwork: z.boolean(),
    localInference: z.boolean().exactOptional(),
  }),
});
const KeyRequest = closed({ cwd: Folder, endpointId: z.string() });
const PreferenceRequest = passing({ cwd: Folder });

export function modelChannels(hooks: AgentChannelHooks) {
  const call = <Answer>(key: string, request: unknown) => hooks.call(key, request) as Promise<Answer>;
  const endpointsOf =
    <Endpoint extends ModelEndpoint>(key: string) =>
    async (request: unknown) =>
      filterCreditEndpoints<Endpoint>(await call(key, request));
  return {
    endpoints: endpointsOf<ListedEndpoint>('agent.endpoints'),
    sync: endpointsOf<ListedEndpoint>('agent.endpoints.sync'),
    discover: endpointsOf<ModelEndpoint>('agent.endpoints.discover'),
    publish: (request: unknown) => call<{ synced: true }>('agent.endpoint.publish', request),
    probe: (request: unknown) => call<EndpointHealth>('agent.endpoint.probe', request),
    async approve(request: unknown) {
      const { cwd, endpoint: asked } = checked(ApproveRequest, request);
      // The user is shown the address to which the key would really go.
      const endpoint = { ...asked, baseUrl: normalizeEndpointUrl(asked.baseUrl, asked.privateNetwork) };
      const localIntentId = await hooks.captureIntent(cwd);
      if (!(await hooks.approve(endpoint))) return { approved: false };
      return call<{ approved: boolean }>('agent.endpoint.approve', { cwd, endpoint, localIntentId });
    },
    keyStatus: (request: unknown) => call<ProviderKeyStatus>('agent.key.status', request),
    async setupKey(request: unknown) {
      const { cwd, endpointId } = checked(KeyRequest, request);
      const localIntentId = await hooks.captureIntent(cwd);
      return call<ProviderKeyStatus>('agent.key.set', { cwd, endpointId, localIntentId, key: await hooks.promptKey() });
    },
    preferences: (request: unknown) => call<{ preferences: ModelPreference[] }>('agent.preferences.get', request),
    savePreference: async (request: unknown) =>
      withCreditConsent(hooks, checked(PreferenceRequest, request).cwd, () =>
        call<{ saved: true }>('agent.preferences.set', request),
      ),
  };
}
