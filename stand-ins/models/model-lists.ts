/** The list of models in each provider's form, and what LM Studio and Ollama tell besides. */
import { isRecord } from '@tarrowind/shared/json.ts';
import type { Call } from '../service/http/route.ts';

export type ServerKind = 'provider' | 'lmstudio' | 'ollama';

const FIRST_CREATED = 1_700_000_000;

/** Undefined for a path that this kind of server does not have. `names` are from the oldest to the newest. */
export function describeModels(kind: ServerKind, names: string[], call: Call): unknown {
  const asked = `${call.method} ${call.path}`;
  if (/^GET \/v1(beta)?\/models$/.test(asked) && isForGemini(call)) return geminiPage(names, call);
  if (asked === 'GET /v1/models')
    return call.headers['anthropic-version'] ? anthropicPage(names, call) : openaiList(names);
  if (asked === 'GET /api/v1/models' && kind === 'lmstudio') return { models: names.map(lmStudioModel) };
  if (asked === 'POST /api/show' && kind === 'ollama' && isRecord(call.body) && names.includes(`${call.body.model}`)) {
    return {
      parameters: 'num_ctx                        16384\nstop                           "<|end|>"',
      model_info: { 'general.architecture': 'llama', 'llama.context_length': 131_072 },
      capabilities: ['completion', 'tools'],
    };
  }
  return undefined;
}

/** Gemini has a "/v1" too; there its key's header tells it from the others. */
export function isForGemini({ path, headers }: Call): boolean {
  return path.startsWith('/v1beta/') || /:\w+Content$/.test(path) || 'x-goog-api-key' in headers;
}

/** All at once, the newest last. */
function openaiList(names: string[]): object {
  const data = names.map((id, index) => ({
    id,
    object: 'model',
    created: FIRST_CREATED + index,
    owned_by: 'stand-in',
  }));
  return { object: 'list', data };
}

/** The newest first, twenty unless more are asked for. */
function anthropicPage(names: string[], { query }: Call): object {
  const all = names
    .map((id, index) => ({
      type: 'model',
      id,
      display_name: id,
      created_at: new Date((FIRST_CREATED + index) * 1000).toISOString(),
      max_input_tokens: 200_000,
    }))
    .reverse();
  const rest = all.slice(all.findIndex(({ id }) => id === query.after_id) + 1);
  const data = rest.slice(0, Number(query.limit ?? 20));
  return { data, has_more: data.length < rest.length, first_id: data[0]?.id ?? null, last_id: data.at(-1)?.id ?? null };
}

/** Without dates, fifty unless more are asked for. */
function geminiPage(names: string[], { query }: Call): object {
  const start = Number(query.pageToken ?? 0);
  const end = start + Number(query.pageSize ?? 50);
  const models = names.slice(start, end).map((name) => ({ name: `models/${name}`, inputTokenLimit: 1_048_576 }));
  return { models, ...(end < names.length && { nextPageToken: `${end}` }) };
}

/** The first one is loaded. */
function lmStudioModel(key: string, index: number): object {
  return {
    key,
    type: 'llm',
    max_context_length: 32_768,
    capabilities: { trained_for_tool_use: true },
    loaded_instances: index === 0 ? [{ id: key, config: { context_length: 8192 } }] : [],
  };
}
