/** Whether a destination can be reached with this key, and which models it lists. */

import type { EndpointHealth, EndpointModel, ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { serviceFetch } from '@tarrowind/shared/network/service-fetch.ts';
import type { ModelFetch, ModelResponse } from '../providers/contract.ts';
import { protocols } from '../providers/protocols/all-protocols.ts';
import { objectsOf, textOf } from '../providers/protocols/reading.ts';
import { discard } from '../providers/server-sent-events.ts';
import type { WireObject } from '../providers/stream-accumulator.ts';
import { normalizeEndpointUrl } from './destination.ts';
import { checkEndpointAuth, endpointAuthHeaders, MAX_ENDPOINT_MODELS, MAX_MODEL_ID_LENGTH } from './endpoint.ts';
import { contextLengthValue, readJsonBounded } from './server-answers.ts';

export interface HealthOptions {
  fetch?: ModelFetch | undefined;
  /** Models that the caller has a use for: of a list too long to keep, these stay first. */
  wanted?: readonly string[] | undefined;
}

const TIMEOUT_MS = 10_000;
const MODEL_ID = /^[A-Za-z0-9][A-Za-z0-9._:/@+-]*$/;
/** llama.cpp and MLX name a model by its file, whose path may hold anything. */
const MODEL_FILE = /^(?:[/~.]|[A-Za-z]:\\)\P{Cc}*$/u;

/** Every problem with the server is in the answer. It fails only for an endpoint or a key that is itself not acceptable. */
export async function checkEndpointHealth(
  endpoint: ModelEndpoint,
  key?: string,
  { fetch = serviceFetch, wanted = [] }: HealthOptions = {},
): Promise<EndpointHealth> {
  checkEndpointAuth(endpoint.protocol, endpoint.auth);
  const base = normalizeEndpointUrl(endpoint.baseUrl, endpoint.privateNetwork);
  const headers = endpointAuthHeaders(endpoint, key);
  const checkedAt = new Date().toISOString();
  const url = `${base}/${protocols[endpoint.protocol].modelList}`;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const response = await fetch(url, { headers, redirect: 'error', signal }).catch(() => undefined);
  if (!response) return { healthy: false, models: [], checkedAt, failure: 'unreachable' };

  const { status } = response;
  if (!response.ok) {
    const failure = (await refusesKey(response)) ? 'unauthorized' : 'http_error';
    return { healthy: false, models: [], checkedAt, failure, status };
  }
  const body = await readJsonBounded(response);
  if (typeof body !== 'object' || body === null) {
    return { healthy: false, models: [], checkedAt, failure: 'invalid_response', status };
  }
  return { healthy: true, models: worthKeeping(listedModels(fieldsOf(body)), wanted), checkedAt, status };
}

async function refusesKey(response: ModelResponse): Promise<boolean> {
  if (response.status !== 400) {
    discard(response.body);
    return response.status === 401 || response.status === 403;
  }
  // Gemini's way to say it.
  const { error } = fieldsOf(await readJsonBounded(response));
  return objectsOf(fieldsOf(error).details).some(({ reason }) => reason === 'API_KEY_INVALID');
}

interface Listed {
  model: EndpointModel;
  /** In milliseconds; 0 where the list has no dates. */
  created: number;
}

function listedModels({ data, models }: WireObject): Listed[] {
  const elements = Array.isArray(data) ? objectsOf(data) : objectsOf(models).map((one) => ({ ...one, id: one.name }));
  return elements.flatMap((element: WireObject) => {
    const listedId = textOf(element.id);
    const id = listedId.replace(/^models\//, '');
    const isName = MODEL_ID.test(listedId) || MODEL_FILE.test(listedId);
    if (!id || listedId.length > MAX_MODEL_ID_LENGTH || !isName) return [];
    const contextWindow =
      contextLengthValue(element.max_input_tokens) ??
      contextLengthValue(element.inputTokenLimit) ??
      contextLengthValue(element.context_length);
    const model: EndpointModel = { id, tools: 'unknown', contextWindow };
    if (contextWindow) model.contextWindowSource = 'maximum';
    const created =
      typeof element.created === 'number' ? element.created * 1000 : Date.parse(textOf(element.created_at));
    return { model, created: created || 0 };
  });
}

/** The wanted ones, then the newest, which OpenAI lists last. They keep the list's order. */
function worthKeeping(listed: Listed[], wanted: readonly string[]): EndpointModel[] {
  const wantedIds = new Set(wanted);
  const rank = ({ model }: Listed) => Number(wantedIds.has(model.id));
  const kept = new Set(
    listed.toSorted((a, b) => rank(b) - rank(a) || b.created - a.created).slice(0, MAX_ENDPOINT_MODELS),
  );
  return listed.filter((one) => kept.has(one)).map(({ model }) => model);
}
