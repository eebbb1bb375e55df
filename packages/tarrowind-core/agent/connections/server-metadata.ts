/** What LM Studio and Ollama tell about their models besides the list. A server that tells nothing is no failure. */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { ServiceRequest } from '@tarrowind/shared/network/service-fetch.ts';
import type { ModelFetch } from '../providers/contract.ts';
import { objectsOf, textOf } from '../providers/protocols/reading.ts';
import { discard } from '../providers/server-sent-events.ts';
import type { WireObject } from '../providers/stream-accumulator.ts';
import { contextLengthValue, readJsonBounded } from './server-answers.ts';

/** Each member only when the server said so. */
export interface ServerModelInfo {
  /**
   * Window and source come as a pair from windowOf: "active" is the size in use or configured,
   * "maximum" what the model could take.
   */
  contextWindow?: number;
  contextWindowSource?: 'maximum' | 'active';
  tools?: 'supported' | 'unsupported';
  loaded?: boolean;
  notChat?: boolean;
}

/**
 * Keyed by the id under which a model can be called, so that probeEndpoint can match it with the
 * list.
 */
export type ServerMetadata = Map<string, ServerModelInfo>;
type Headers = Record<string, string>;

/**
 * This holds for one request. LM Studio may get two in turn, and so take up to twice as long.
 */
const TIMEOUT_MS = 5000;
const MAX_LM_STUDIO_MODELS = 500;
/**
 * Each model costs a request of its own and they run at the same time, so this also limits how
 * many are open at once.
 */
const MAX_OLLAMA_MODELS = 20;
/** A description holds the model's whole licence and the shape of every tensor. */
const MAX_OLLAMA_BYTES = 32_000_000;

export async function readLmStudioMetadata(
  origin: string,
  headers: Headers,
  fetch: ModelFetch,
): Promise<ServerMetadata> {
  // The newer list is tried first. Any array under "models" settles it, even an empty one; a
  // failed or different answer leads to the older path.
  const { models } = fieldsOf(await ask(fetch, `${origin}/api/v1/models`, { headers }));
  // The limit counts models, not map entries: one with two loaded instances can add three.
  if (Array.isArray(models)) return new Map(objectsOf(models.slice(0, MAX_LM_STUDIO_MODELS)).flatMap(lmStudioEntries));
  const { data } = fieldsOf(await ask(fetch, `${origin}/api/v0/models`, { headers }));
  return new Map(objectsOf(data).slice(0, MAX_LM_STUDIO_MODELS).flatMap(olderLmStudioEntries));
}

export async function readOllamaMetadata(
  origin: string,
  headers: Headers,
  modelIds: readonly string[],
  fetch: ModelFetch,
): Promise<ServerMetadata> {
  const metadata: ServerMetadata = new Map();
  const describe = async (model: string) => {
    const body = JSON.stringify({ model });
    // The content type is spread last, so it wins over an equally named header of the connection.
    const request = { method: 'POST', headers: { ...headers, 'content-type': 'application/json' }, body };
    const description = await ask(fetch, `${origin}/api/show`, request, MAX_OLLAMA_BYTES);
    // A model whose description fails just has no entry, and the others are kept. Entries are set
    // by name, so the order in which answers arrive does not matter.
    if (isRecord(description)) metadata.set(model, ollamaInfo(description));
  };
  await Promise.all(modelIds.slice(0, MAX_OLLAMA_MODELS).map(describe));
  return metadata;
}

async function ask(fetch: ModelFetch, url: string, request: ServiceRequest, maxBytes?: number): Promise<unknown> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  // A redirect counts as a failure, so the headers, which may carry a key, are not sent on to
  // another address. Network errors and the timeout end as undefined too.
  const response = await fetch(url, { ...request, redirect: 'error', signal }).catch(() => undefined);
  // Without maxBytes, the default of readJsonBounded applies, which is 1,000,000 bytes.
  if (response?.ok) return readJsonBounded(response, maxBytes);
  discard(response?.body ?? null);
  return undefined;
}

/**
 * Undefined for an unsound length, so that callers can fall back with ?? or spread it without
 * adding members.
 */
function windowOf(length: unknown, contextWindowSource: 'maximum' | 'active'): ServerModelInfo | undefined {
  const contextWindow = contextLengthValue(length);
  return contextWindow ? { contextWindow, contextWindowSource } : undefined;
}

/** The model, and each loaded instance of it under its own name. */
function lmStudioEntries(model: WireObject): [string, ServerModelInfo][] {
  const { key, type, max_context_length, capabilities, loaded_instances } = model;
  if (typeof key !== 'string') return [];
  const instances = Array.isArray(loaded_instances) ? loaded_instances.filter(isRecord) : [];
  // The loaded size beats the possible one: an instance with 8192 of a model with 32768 gives 8192
  // as "active". Tool support is set only when the server affirms it; anything else leaves it open
  // for a test call.
  const infoOf = (instance?: WireObject): ServerModelInfo => ({
    ...(windowOf(fieldsOf(instance?.config).context_length, 'active') ?? windowOf(max_context_length, 'maximum')),
    ...(fieldsOf(capabilities).trained_for_tool_use === true && { tools: 'supported' }),
    loaded: instances.length > 0,
    notChat: typeof type === 'string' && type !== 'llm',
  });
  // The model's own name takes the window of its first instance. An instance of the same name
  // comes later, and so replaces it in the map.
  const entries: [string, ServerModelInfo][] = [[key, infoOf(instances[0])]];
  for (const instance of instances) if (typeof instance.id === 'string') entries.push([instance.id, infoOf(instance)]);
  return entries;
}

function olderLmStudioEntries({ id, type, state, max_context_length }: WireObject): [string, ServerModelInfo][] {
  if (typeof id !== 'string') return [];
  // A missing type does not rule a model out. Here "vlm" counts as chat beside "llm".
  const notChat = typeof type === 'string' && type !== 'llm' && type !== 'vlm';
  return [[id, { ...windowOf(max_context_length, 'maximum'), loaded: state === 'loaded', notChat }]];
}

function ollamaInfo({ parameters, model_info, capabilities }: WireObject): ServerModelInfo {
  // The parameters are text with one setting on a line, hence the m flag: a line "num_ctx 4096"
  // gives 4096.
  const configured = /^num_ctx[ \t]+(\d{1,10})[ \t]*$/m.exec(textOf(parameters))?.[1];
  // Takes the first sound length whose name has a single part before ".context_length", so deeper
  // names do not count.
  const largest = Object.entries(fieldsOf(model_info)).find(
    ([name, length]) => /^[\w-]+\.context_length$/i.test(name) && contextLengthValue(length),
  );
  // Without a configured size, Number(undefined) is NaN, which windowOf turns down, and the
  // model's maximum is used.
  const info = { ...(windowOf(Number(configured), 'active') ?? windowOf(largest?.[1], 'maximum')) };
  // A missing or malformed list of capabilities is no statement, so tools stay open instead of
  // becoming "unsupported".
  if (!Array.isArray(capabilities) || !capabilities.every((one) => typeof one === 'string')) return info;
  const tools = capabilities.includes('tools') ? 'supported' : 'unsupported';
  return { ...info, tools, notChat: !capabilities.includes('completion') };
}
