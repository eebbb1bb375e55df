/** All that can be learnt about a connection's models without spending anything. */

import type { EndpointHealth, EndpointModel, ModelEndpoint, ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import { isPrivateNetworkHost } from '@tarrowind/shared/network/private-host.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { ModelFetch, ProviderFactory } from '../providers/contract.ts';
import { normalizeEndpointUrl } from './destination.ts';
import { endpointAuthHeaders } from './endpoint.ts';
import { checkEndpointHealth, type HealthOptions } from './health.ts';
import {
  readLmStudioMetadata,
  readOllamaMetadata,
  type ServerMetadata,
  type ServerModelInfo,
} from './server-metadata.ts';
import { PROBE_OUTPUT_TOKENS, PROBE_TOKENS, probeToolCalls } from './tool-probe.ts';

/**
 * One fetch serves the health check, the metadata and, through the factory, the test calls.
 */
interface ProbeOptions extends HealthOptions {
  /** Without it, no test call is made. */
  providerFactory?: ProviderFactory | undefined;
}

const MAX_TESTED_MODELS = 2;
/**
 * Both limits apply together: if the first test uses its full 15 seconds, the second has 5 left of
 * the 20.
 */
const ONE_TEST_MS = 15_000;
const ALL_TESTS_MS = 20_000;

/**
 * Gathers in order of cost: the list, then the server's metadata, then test calls. An error thrown
 * by the health check passes through, and an empty list returns early, so a failed endpoint gets
 * no further requests.
 */
export async function probeEndpoint(
  endpoint: ModelEndpoint,
  key?: string,
  { fetch = serviceFetch, wanted, providerFactory }: ProbeOptions = {},
): Promise<EndpointHealth> {
  const health = await checkEndpointHealth(endpoint, key, { fetch, wanted });
  if (health.models.length === 0) return health;
  const metadata = await readMetadata(endpoint, key, health.models, fetch);
  const models = health.models.map((model) => withDetails(model, metadata.get(model.id), endpoint));
  if (!providerFactory || !isFreeToTest(endpoint)) return { ...health, models };

  const base = normalizeEndpointUrl(endpoint.baseUrl, endpoint.privateNetwork);
  // The key can be empty because isFreeToTest let through only endpoints with auth "none".
  const adapter = providerFactory({
    protocol: 'openai-chat',
    endpoint: base,
    apiKey: '',
    fetch,
    timeoutMs: ONE_TEST_MS,
  });
  // Made once before the loop, so the models share this time instead of getting it anew.
  const signal = AbortSignal.timeout(ALL_TESTS_MS);
  // A cap of zero matches the zero prices in testModel, and also lets probeToolCalls make its
  // second request.
  const reservation = { maxTokens: PROBE_TOKENS, maxCostUsd: 0 };
  for (const model of modelsToTest(endpoint, models, metadata)) {
    // Tests run one after another, and a failed one counts as "unknown", so it neither fails the
    // probe nor wipes out what withDetails found.
    const tools = await probeToolCalls(adapter, testModel(endpoint, model), reservation, signal).catch(() => 'unknown');
    // The filtered list holds the same objects as models, so the change shows in the result below.
    if (tools !== 'unknown') Object.assign(model, { tools, toolsSource: 'probe' });
  }
  return { ...health, models };
}

async function readMetadata(
  endpoint: ModelEndpoint,
  key: string | undefined,
  models: readonly EndpointModel[],
  fetch: ModelFetch,
): Promise<ServerMetadata> {
  const { origin } = new URL(endpoint.baseUrl);
  const headers = endpointAuthHeaders(endpoint, key);
  const ids = models.map(({ id }) => id);
  if (endpoint.kind === 'lmstudio') return readLmStudioMetadata(origin, headers, fetch);
  return endpoint.kind === 'ollama' ? readOllamaMetadata(origin, headers, ids, fetch) : new Map();
}

/** The server's word comes first, then what an earlier test call showed. */
function withDetails(model: EndpointModel, info: ServerModelInfo | undefined, endpoint: ModelEndpoint): EndpointModel {
  const { contextWindow, contextWindowSource, tools } = info ?? {};
  // A window is taken over only together with its source; otherwise the one from the list stays.
  const sized = contextWindow && contextWindowSource ? { ...model, contextWindow, contextWindowSource } : model;
  if (tools) return { ...sized, tools, toolsSource: 'server' };
  // Only a verdict from a test call is carried over. One that came from the server must be told
  // again to count.
  const earlier = endpoint.models.find(({ id }) => id === model.id);
  const wasTested = earlier?.toolsSource === 'probe' && earlier.tools !== 'unknown';
  return wasTested ? { ...sized, tools: earlier.tools, toolsSource: 'probe' } : sized;
}

/** Nobody bills a call to a private server without a key. Ollama tells by itself, and would load a model to answer. */
function isFreeToTest({ auth, protocol, kind, baseUrl }: ModelEndpoint): boolean {
  const isPrivate = isPrivateNetworkHost(new URL(baseUrl).hostname);
  return auth === 'none' && protocol === 'openai-chat' && kind !== 'ollama' && isPrivate;
}

/** Only models that are in memory already: a test must not make the server load one. */
function modelsToTest({ kind }: ModelEndpoint, models: EndpointModel[], metadata: ServerMetadata): EndpointModel[] {
  // It asks the server's metadata, not the model's own fields, so an earlier probe verdict does
  // not prevent a new test. LM Studio says what is loaded; for other kinds, a lone model is the
  // condition.
  const isOpenQuestion = ({ id }: EndpointModel) => {
    const { tools, notChat, loaded } = metadata.get(id) ?? {};
    return !tools && !notChat && (kind === 'lmstudio' ? loaded : models.length === 1);
  };
  return models.filter(isOpenQuestion).slice(0, MAX_TESTED_MODELS);
}

function testModel(endpoint: ModelEndpoint, { id }: EndpointModel): ModelSpec {
  return {
    provider: 'endpoint',
    protocol: 'openai-chat',
    model: id,
    endpointId: endpoint.id,
    maxOutputTokens: PROBE_OUTPUT_TOKENS,
    inputUsdPerMillion: 0,
    outputUsdPerMillion: 0,
  };
}
