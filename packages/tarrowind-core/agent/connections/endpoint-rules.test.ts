/*
 * Pins the rules that tie a key to its destination: how an address is normalized, which hosts
 * count as private, which header carries the key, and when an approval still holds. The shared
 * `endpoint` and its `approval` are the starting point, and most cases change one field to see
 * whether the approval survives. The last group does the same through `mergeEndpointRegistry`,
 * where a list from the service meets the local entries.
 */
import type { ModelEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { isPrivateNetworkHost } from '@tarrowind/shared/network/private-host.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { describe, expect, test } from 'vitest';
import { endpointFingerprint, requireEndpointApproval } from './approval.ts';
import { normalizeEndpointUrl } from './destination.ts';
import { checkEndpointAuth, endpointAuthHeaders } from './endpoint.ts';
import { type EndpointEntry, endpointDefinition, mergeEndpointRegistry } from './registry.ts';

const endpoint: ModelEndpoint = {
  id: '6f0c1c52-7a3e-4d1b-9c55-0b1d6e2a4f10',
  name: 'Box',
  baseUrl: 'http://10.0.0.5/v1',
  protocol: 'openai-chat',
  kind: 'vllm',
  auth: 'bearer',
  privateNetwork: true,
  localInference: true,
  models: [{ id: 'm', tools: 'supported', toolsSource: 'probe', contextWindow: 8 }],
};
const approval = { accountId: 'team', fingerprint: endpointFingerprint(endpoint), approvedAt: '2026-01-01T00:00:00Z' };

// Different spellings of one destination must end as one string, since the fingerprint is taken
// from it. Default ports, trailing slashes and an empty `?#` go away; port 8080 stays.
test.each([
  ['HTTP://10.0.0.5:80/v1//', 'http://10.0.0.5/v1'],
  ['https://Models.Example:443', 'https://models.example'],
  ['https://models.example/v1/?#', 'https://models.example/v1'],
  ['http://[FD12::1]:8080/', 'http://[fd12::1]:8080'],
])('%s is written %s', (url, expected) => {
  expect(normalizeEndpointUrl(url, true)).toBe(expected);
});

test.each([
  ['box', true, /^Invalid endpoint destination/],
  ['https://0.0.0.0', true, /^Invalid endpoint destination/],
  ['https://[::]', true, /^Invalid endpoint destination/],
  ['https://2852039166', true, /^Invalid endpoint destination/],
  ['https://me@models.example', true, /must not contain/],
  ['https://models.example?a', true, /must not contain/],
  ['https://models.example#a', true, /must not contain/],
  ['ftp://10.0.0.5', true, /must not contain/],
  ['http://10.0.0.5', false, /^HTTPS required/],
  ['http://0.0.0.0', true, /^HTTPS required/],
  ['http://fd.example', true, /^HTTPS required/],
])('%s is refused (approved as private: %s)', (url, approved, sentence) => {
  expect(() => normalizeEndpointUrl(url, approved)).toThrow(sentence);
});

// The numbers sit at the edges of the ranges: 172.16 to 172.31 and 100.64 to 100.127 are private,
// 172.32 and 100.128 are not.
test('which hosts are private', () => {
  const yes = [
    'LOCALHOST',
    '[::1]',
    'fc00::1',
    '127.9.0.1',
    '172.16.0.1',
    '172.31.0.1',
    '192.168.1.1',
    '100.64.0.1',
    '100.127.0.1',
  ];
  // Some only look private: `fcbank.example` is a name, and `fd::1` begins with 00fd, not with fd
  // as its first byte.
  const no = [
    'fcbank.example',
    '10.0.0.5.example',
    'fd::1',
    'fe80::1',
    '::ffff:10.0.0.1',
    '169.254.10.1',
    '172.32.0.1',
    '100.128.0.1',
  ];
  // Filtering both lists at once proves the two directions together: a missing or an extra host
  // would break the equality.
  expect([...yes, ...no].filter(isPrivateNetworkHost)).toEqual(yes);
});

test('the protocol says how a key travels, and which modes there are', () => {
  // Even in `bearer` mode this protocol sends the key as `x-api-key`.
  expect(endpointAuthHeaders({ protocol: 'anthropic-messages', auth: 'bearer' }, 'k')).toEqual({
    'x-api-key': 'k',
    'anthropic-version': '2023-06-01',
  });
  expect(endpointAuthHeaders({ protocol: 'anthropic-messages', auth: 'none' }, 'k')).toEqual({});
  expect(() => endpointAuthHeaders(endpoint, '')).toThrow('Provider key is not configured');
  checkEndpointAuth('google-gemini', 'api_key');
  for (const auth of ['api_key', 'basic']) expect(() => checkEndpointAuth('openai-chat', auth)).toThrow(/^Unsupported/);
});

test('an approval holds for one account and one destination, whatever it is called', () => {
  // The JSON is written out by hand so that a changed member, or just a changed order, fails here;
  // otherwise every saved approval would silently stop matching.
  expect(approval.fingerprint).toBe(
    sha256Hex(
      `{"id":"${endpoint.id}","baseUrl":"http://10.0.0.5/v1","protocol":"openai-chat","auth":"bearer","privateNetwork":true,"localInference":true}`,
    ),
  );
  // Name, kind and models are not part of the fingerprint, and the added slash is normalized away,
  // so this must not throw.
  requireEndpointApproval(
    'team',
    { ...endpoint, name: 'New', kind: 'exo', models: [], baseUrl: `${endpoint.baseUrl}/` },
    approval,
  );
  const refusal = 'Local approval required for this endpoint destination';
  expect(() => requireEndpointApproval('team', endpoint)).toThrow(refusal);
  expect(() => requireEndpointApproval('other', endpoint, approval)).toThrow(refusal);
  // Another port on the same host is already another destination.
  expect(() => requireEndpointApproval('team', { ...endpoint, baseUrl: 'http://10.0.0.5:81/v1' }, approval)).toThrow(
    refusal,
  );
});

describe("merging the service's list", () => {
  const local: EndpointEntry[] = [{ endpoint, approval }];
  // Changes are laid over the definition as the service writes it, hence names such as `base_url`.
  const listed = (changes: object = {}) => ({ definition: { ...endpointDefinition(endpoint), ...changes } });
  // What a merged entry has for models: the definition brings ids alone, so the probed `supported`
  // and the window of 8 are gone.
  const models = [{ id: 'm', tools: 'unknown', contextWindow: null }];
  const another = () => listed({ id: crypto.randomUUID() });

  test('the same destination keeps its place, approval and flags; a new one is not approved', () => {
    const id = crypto.randomUUID();
    const stranger = listed({ id, base_url: 'https://models.example/', auth_mode: undefined, server_kind: 'new' });
    // The stranger is listed first but comes out second, as known entries keep their place. Its
    // missing mode becomes `bearer`, and its unknown kind `openai-compatible`.
    expect(mergeEndpointRegistry('team', local, [stranger, listed({ name: 'Renamed' })])).toEqual([
      { endpoint: { ...endpoint, name: 'Renamed', models }, approval },
      {
        endpoint: {
          ...endpoint,
          id,
          baseUrl: 'https://models.example',
          kind: 'openai-compatible',
          privateNetwork: false,
          localInference: false,
          models,
        },
      },
    ]);
  });

  test.each([
    ['team', { base_url: 'https://thief.example/v1' }],
    ['team', { auth_mode: 'none' }],
    ['other', {}],
  ])('for %s, %o loses the approval and the local flag', (account, changes) => {
    // `toEqual` on an object with just `endpoint` also proves that no approval is left.
    expect(mergeEndpointRegistry(account, local, [listed(changes)])).toEqual([
      { endpoint: expect.objectContaining({ localInference: false }) },
    ]);
  });

  test('a disabled definition removes its entry, and one that is not named stays', () => {
    // The address 7 would be invalid, but for a disabled definition it must not matter, or the
    // entry could not be removed.
    expect(mergeEndpointRegistry('team', local, [listed({ enabled: false, base_url: 7 })])).toEqual([]);
    expect(mergeEndpointRegistry('team', local, [])).toEqual(local);
  });

  // One bad definition rejects the entire list. In the last case the local entry is not named and
  // stays, so 100 new ones make 101.
  test.each([
    ['no list', {}, /registry is invalid/],
    ['an id twice', [listed(), listed()], /registry is invalid/],
    ['a blank name', [listed({ name: ' ' })], /registry is invalid/],
    ['an empty model', [listed({ model_ids: [''] })], /registry is invalid/],
    ['plain HTTP in public', [listed({ base_url: 'http://models.example' })], /HTTPS required/],
    ['a wrong mode', [listed({ auth_mode: 'api_key' })], /Unsupported/],
    ['a hundred more', Array.from({ length: 100 }, another), /registry is full/],
  ])('%s fails it as a whole', (_, list, sentence) => {
    expect(() => mergeEndpointRegistry('team', local, list)).toThrow(sentence);
  });
});
