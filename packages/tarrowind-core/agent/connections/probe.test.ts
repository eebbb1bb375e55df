import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import type { Play } from '@tarrowind/stand-ins/models/reply.ts';
import { leadToModels, PROTOCOLS, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { describe, expect, test } from 'vitest';
import { createProviderAdapter } from '../providers/adapter.ts';
import type { ModelFetch } from '../providers/contract.ts';
import { responseOf } from '../providers/testing/calls.ts';
import { discoverLocalModelServers } from './discovery.ts';
import { checkEndpointHealth } from './health.ts';
import { probeEndpoint } from './probe.ts';
import { readLmStudioMetadata, readOllamaMetadata } from './server-metadata.ts';
import { probeToolCalls } from './tool-probe.ts';

/**
 * Handing over a factory is what switches test calls on; without one, probeEndpoint stops after
 * the metadata.
 */
const withTestCalls = { providerFactory: createProviderAdapter };
const says: Play = () => ({ text: 'ok' });
/**
 * The value is a parameter because the probe accepts "ok" and nothing else, so a near miss such as
 * "OK" can be played too.
 */
const calls =
  (value: string): Play =>
  () => ({ calls: [{ name: 'vextal_probe', input: { value } }] });

/** Answers each path with its JSON, and any other with 404. */
const serving =
  (bodies: Record<string, unknown>): ModelFetch =>
  async (url) => {
    // The lookup goes by path alone, so a query string on the request makes no difference.
    const { pathname } = new URL(url);
    return pathname in bodies ? responseOf([JSON.stringify(bodies[pathname])]) : responseOf([], 404);
  };

describe('health', () => {
  test.each(PROTOCOLS)('%s: tells a wrong key, and keeps the wanted models of a long list', async (protocol) => {
    // 149 retired models besides the newest are more than the 100 that a health check returns, so
    // the list has to be cut.
    const models = await startModels({ key: 'right', retiredModels: 149, plays: { newest: says } });
    const endpoint = models.endpoint(protocol);
    expect(await checkEndpointHealth(endpoint, 'wrong')).toMatchObject({
      healthy: false,
      failure: 'unauthorized',
      models: [],
    });
    // A masked key rejects the promise, while a wrong one gives an unhealthy result.
    await expect(checkEndpointHealth(endpoint, 'r•••t')).rejects.toThrow(agentCodeMessages.NATIVE_KEY_INVALID);

    // Both wanted ids must survive the cut, wherever they stand in the list.
    const health = await checkEndpointHealth(endpoint, 'right', { wanted: ['retired-0', 'retired-140'] });
    const ids = health.models.map(({ id }) => id);
    // For Gemini, retired-98 is the edge: retired-0 to retired-98 are 99 ids, and retired-140
    // fills the hundredth place.
    expect(ids).toHaveLength(100);
    // Gemini's list has no dates.
    expect(ids).toEqual(
      expect.arrayContaining(['retired-0', 'retired-140', protocol === 'google-gemini' ? 'retired-98' : 'newest']),
    );
  });

  // The started server only lends a valid endpoint here; the given fetch answers in its place.
  const healthOf = async (fetch: ModelFetch) =>
    checkEndpointHealth((await startModels()).endpoint(), undefined, { fetch });

  // The padded body is valid JSON of 1,000,001 bytes, one more than readJsonBounded takes by
  // default. An empty list with status 200 is still healthy: it has no models, but nothing failed.
  test.each([
    [403, '', 'unauthorized'],
    [400, '{"error":{}}', 'http_error'],
    [404, '', 'http_error'],
    [200, 'null', 'invalid_response'],
    [200, '<html>', 'invalid_response'],
    [200, `${' '.repeat(999_999)}{}`, 'invalid_response'],
    [200, '[]', undefined],
  ])('case %#: status %i', async (status, body, failure) => {
    const health = await healthOf(async () => responseOf([body], status));
    // toEqual ignores undefined members, so the healthy row passes whether failure is absent or
    // undefined.
    expect(health).toEqual({ healthy: !failure, failure, status, models: [], checkedAt: expect.any(String) });
  });

  test('keeps sound ids only, with the first sound window', async () => {
    // Names of model files may hold spaces, brackets and umlauts, although the plain id "a b"
    // below is dropped for its space.
    const files = ['/home/robin/My models/heron (1).gguf', '~/otter', './tern-4b', 'C:\\models\\größer.gguf'];
    // Dropped are the entry that is no object, a leading dash, a plain id with a space, 241
    // characters and a path with a line break. "models/b" is kept, but comes out as "b".
    const data = [
      null,
      { id: '-rf' },
      { id: 'a b' },
      { id: 'a'.repeat(241) },
      { id: 'org/a:1', max_input_tokens: 0, context_length: 8 },
      { id: 'models/b' },
      ...files.map((id) => ({ id })),
      { id: '/a\nb' },
    ];
    // A max_input_tokens of 0 is no sound window, so the 8 from context_length is taken.
    expect((await healthOf(serving({ '/v1/models': { data } }))).models).toEqual([
      { id: 'org/a:1', tools: 'unknown', contextWindow: 8, contextWindowSource: 'maximum' },
      ...['b', ...files].map((id) => ({ id, tools: 'unknown', contextWindow: null })),
    ]);
  });

  test('a server that is gone is unreachable; an endpoint that is not acceptable is never asked', async () => {
    const models = await startModels({ key: 'k' });
    // A missing key and plain HTTP reject before a request goes out, which the empty request list
    // below confirms.
    await expect(checkEndpointHealth(models.endpoint())).rejects.toThrow('Provider key is not configured');
    await expect(checkEndpointHealth(models.endpoint('openai-chat', { privateNetwork: false }), 'k')).rejects.toThrow(
      'HTTPS required',
    );
    expect(models.requests).toEqual([]);
    // Once the server is closed, the same endpoint gives a result instead of an exception, and one
    // without a status, since nobody answered.
    await models.close();
    expect(await checkEndpointHealth(models.endpoint(), 'k')).toEqual({
      healthy: false,
      failure: 'unreachable',
      models: [],
      checkedAt: expect.any(String),
    });
  });
});

test('Ollama and LM Studio are found, and tell the windows that they have loaded', async () => {
  const [ollama, lmstudio] = [await startModels({ kind: 'ollama' }), await startModels({ kind: 'lmstudio' })];
  await leadToModels({ ollama, lmstudio });
  const found = await discoverLocalModelServers();
  expect(found).toMatchObject([
    { name: 'Ollama on this device', baseUrl: 'http://127.0.0.1:11434/v1', localInference: false },
    { name: 'LM Studio on this device', baseUrl: 'http://127.0.0.1:1234/v1', localInference: false },
  ]);
  const [first, second] = await Promise.all(found.map((endpoint) => probeEndpoint(endpoint, undefined, withTestCalls)));
  const told = { tools: 'supported', toolsSource: 'server' };
  expect(first!.models[0]).toMatchObject({ ...told, contextWindow: 16_384, contextWindowSource: 'active' });
  // Twenty is MAX_OLLAMA_MODELS: models beyond it are listed, but not described, and so have no
  // window.
  expect(first!.models.filter(({ contextWindow }) => contextWindow)).toHaveLength(20);
  expect(second!.models.slice(0, 2)).toMatchObject([
    { ...told, contextWindow: 8192, contextWindowSource: 'active' },
    { ...told, contextWindow: 32_768, contextWindowSource: 'maximum' },
  ]);
  // No test call was made: isFreeToTest rules out Ollama, and modelsToTest passes over LM Studio
  // models that are not loaded or whose tool support the server told.
  expect([...ollama.asked, ...lmstudio.asked]).toEqual([]);
});

test('what an older LM Studio and a plain Ollama model tell', async () => {
  // The path /api/v1/models is left out and so answers 404, which sends the LM Studio reader to
  // the older list. In the Ollama description, "a.b.context_length" has a dot too many and is
  // passed over, so 512 is taken rather than 1.
  const fetch = serving({
    '/api/v0/models': {
      data: [{ id: 'a', type: 'vlm', state: 'loaded', max_context_length: 9 }, { id: 'b', type: 'embeddings' }, {}],
    },
    '/api/show': { model_info: { 'a.b.context_length': 1, 'bert.context_length': 512 }, capabilities: ['embedding'] },
  });
  // The entry without an id is gone, and a loaded model still has a "maximum" window because the
  // older list is read for nothing else.
  expect(Object.fromEntries(await readLmStudioMetadata('http://localhost', {}, fetch))).toEqual({
    a: { contextWindow: 9, contextWindowSource: 'maximum', loaded: true, notChat: false },
    b: { loaded: false, notChat: true },
  });
  expect((await readOllamaMetadata('http://localhost', {}, ['c'], fetch)).get('c')).toEqual({
    contextWindow: 512,
    contextWindowSource: 'maximum',
    tools: 'unsupported',
    notChat: true,
  });
});

describe('test calls', () => {
  // Fails with 422 as long as the request carries tools, so the plain second request gets its
  // answer.
  const refusesTools: Play = ({ asked }) => (asked.tools.length > 0 ? { fault: { status: 422 } } : { text: 'ok' });

  // The number is how many requests the model gets. A 400 or 422 leads to a second one without
  // tools, while a 500 ends the probe at once.
  test.each<[string, Play, string, number]>([
    ['the right call', calls('ok'), 'supported', 1],
    ['a wrong call', calls('OK'), 'unknown', 1],
    ['plain text', says, 'unknown', 1],
    ['a refusal of tools only', refusesTools, 'unsupported', 2],
    ['a refusal of everything', () => ({ fault: { status: 400 } }), 'unknown', 2],
    ['a failure', () => ({ fault: { status: 500 } }), 'unknown', 1],
  ])('%s', async (_, only, tools, requests) => {
    const models = await startModels({ plays: { only } });
    const health = await probeEndpoint(models.endpoint(), undefined, withTestCalls);
    expect(health.models).toEqual([
      { id: 'only', tools, contextWindow: null, toolsSource: tools === 'unknown' ? undefined : 'probe' },
    ]);
    expect(models.asked).toHaveLength(requests);
  });

  // The first four rows each break one condition of isFreeToTest. The last keeps them all but adds
  // a second model, and a server that is not LM Studio is tested only when it lists a single one.
  test.each<[Partial<ModelEndpoint>, number]>([
    [{ auth: 'bearer' }, 0],
    [{ kind: 'ollama' }, 0],
    [{ protocol: 'openai-responses' }, 0],
    [{ baseUrl: 'https://api.x.ai/v1' }, 0],
    [{}, 1],
  ])('none is made for %o with %i more models, and an earlier verdict stays', async (changes, retiredModels) => {
    const models = await startModels({ plays: { only: calls('ok') }, retiredModels });
    await leadToModels({ providers: models });
    // The play would earn "supported", so an "unsupported" at the end shows that the earlier
    // verdict was kept and not tested anew.
    const earlier = { id: 'only', tools: 'unsupported', toolsSource: 'probe', contextWindow: null } as const;
    const health = await probeEndpoint(
      models.endpoint('openai-chat', { ...changes, models: [earlier] }),
      'k',
      withTestCalls,
    );
    expect(health.models.at(-1)).toEqual(earlier);
    expect(models.asked).toEqual([]);
  });

  test('of LM Studio, two loaded chat models are tried', async () => {
    const names = ['idle', 'embedder', 'a', 'b', 'c'];
    const server = await startModels({
      kind: 'lmstudio',
      plays: Object.fromEntries(names.map((name) => [name, calls('ok')])),
    });
    // An idle model has no loaded instance and the embedder is no chat model, which leaves a, b
    // and c. MAX_TESTED_MODELS then cuts c.
    const models = names.map((key) => ({
      key,
      type: key === 'embedder' ? 'embedding' : 'llm',
      loaded_instances: key === 'idle' ? [] : [{}],
    }));
    const fetch = serving({ '/v1/models': { data: names.map((id) => ({ id })) }, '/api/v1/models': { models } });
    await probeEndpoint(server.endpoint(), undefined, {
      fetch,
      // The canned fetch knows two paths and would answer a chat request with 404, so the adapter
      // is made without it and the calls reach the started server, which records them.
      providerFactory: (options) => createProviderAdapter({ ...options, fetch: undefined }),
    });
    expect(server.asked.map(({ model }) => model)).toEqual(['a', 'b']);
  });

  test('a paid one needs its reservation, and is never followed by a second', async () => {
    const models = await startModels({ plays: { paid: refusesTools } });
    const adapter = createProviderAdapter({ protocol: 'openai-chat', endpoint: models.endpoint().baseUrl, apiKey: '' });
    // 2112 is PROBE_TOKENS, 2048 in and 64 out. Their price at this model's rates lies above 0.002
    // and not above 0.003 dollars, so the two caps fall on either side of it.
    const probe = (maxCostUsd: number) =>
      probeToolCalls(adapter, models.model('paid'), { maxTokens: 2112, maxCostUsd }, new AbortController().signal);
    await expect(probe(0.002)).rejects.toThrow('Tool probe requires a finite capacity reservation');
    await expect(probe(0.003)).rejects.toMatchObject({ status: 422 });
    // The first attempt failed before sending, and the second rethrew its 422 because a cap above
    // zero forbids the plain follow-up.
    expect(models.asked).toHaveLength(1);
  });
});
