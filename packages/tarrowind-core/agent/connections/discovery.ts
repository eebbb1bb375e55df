/*
 * Asks the usual local addresses, all at the same time, whether a model server answers, and
 * returns an endpoint with its listed models for each healthy one. Each call makes new random ids,
 * so the same server has another id when it is found again.
 */
import { randomUUID } from 'node:crypto';
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { localModelBases } from '@tarrowind/shared/build-settings.ts';
import type { ModelFetch } from '../providers/contract.ts';
import { checkEndpointHealth } from './health.ts';

const USUAL_SERVERS = [
  { name: 'Ollama on this device', baseUrl: localModelBases.ollama, kind: 'ollama' },
  { name: 'LM Studio on this device', baseUrl: localModelBases.lmstudio, kind: 'lmstudio' },
  { name: 'Local model server', baseUrl: localModelBases.other, kind: 'openai-compatible' },
] as const;

/** The usual model servers that answer on this computer. Whether one is approved, or local inference, the user says. */
export async function discoverLocalModelServers(fetch?: ModelFetch): Promise<ModelEndpoint[]> {
  const checks = USUAL_SERVERS.map(async (server): Promise<ModelEndpoint[]> => {
    const endpoint: ModelEndpoint = {
      id: randomUUID(),
      ...server,
      protocol: 'openai-chat',
      auth: 'none',
      privateNetwork: true,
      localInference: false,
      models: [],
    };
    // A server that does not answer comes back as unhealthy and does not throw, so it cannot make
    // `Promise.all` lose the others.
    const { healthy, models } = await checkEndpointHealth(endpoint, undefined, { fetch });
    return healthy ? [{ ...endpoint, models }] : [];
  });
  return (await Promise.all(checks)).flat();
}
