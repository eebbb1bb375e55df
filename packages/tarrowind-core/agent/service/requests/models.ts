/** Model connections, their keys and the models saved on them. */
import { normalizeEndpointUrl } from '../../connections/destination.ts';
import { withCreditConsent } from './credit-consent.ts';
import type { AgentAnswers, AgentChannelHooks } from './hooks.ts';

export function modelAnswers(hooks: AgentChannelHooks) {
  // Taken off its object, so `call` must work without `this`.
  const { call } = hooks;
  return {
    endpoints: (request) => call('agent.endpoints', request),
    sync: (request) => call('agent.endpoints.sync', request),
    discover: (request) => call('agent.endpoints.discover', request),
    publish: (request) => call('agent.endpoint.publish', request),
    probe: (request) => call('agent.endpoint.probe', request),
    async approve({ cwd, endpoint: asked }) {
      // The user is shown the address to which the key would really go.
      const endpoint = { ...asked, baseUrl: normalizeEndpointUrl(asked.baseUrl, asked.privateNetwork) };
      // Captured before the dialog, so that the approval belongs to the user who was shown the
      // question. When they decline, the service is not called.
      const localIntentId = await hooks.captureIntent(cwd);
      if (!(await hooks.approve(endpoint))) return { approved: false };
      return call('agent.endpoint.approve', { cwd, endpoint, localIntentId });
    },
    keyStatus: (request) => call('agent.key.status', request),
    async setupKey({ cwd, endpointId }) {
      const localIntentId = await hooks.captureIntent(cwd);
      // The arguments are evaluated before the call, so a prompt that is cancelled rejects here
      // and the service hears nothing. The key goes into this request and not into the page's.
      return call('agent.key.set', { cwd, endpointId, localIntentId, key: await hooks.promptKey() });
    },
    preferences: (request) => call('agent.preferences.get', request),
    // The step may run twice with the same request: again after the user agreed to credits, if
    // that was what the service refused.
    savePreference: (request) => withCreditConsent(hooks, request.cwd, () => call('agent.preferences.set', request)),
  } satisfies Partial<AgentAnswers>;
}
