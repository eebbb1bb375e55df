/*
 * Feeds printed output of agents to the readers of this folder and checks what they make of it.
 * The first group covers finding JSON among other text, on which the later readers build. Then
 * come the loose reading of a plugin's state, which also copes with plain text, the strict reading
 * of one exact record, which throws when in doubt, and the state of the marketplace. Most cases
 * spread a complete sample record and change one field, so that a failure points to that field.
 */
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test, vi } from 'vitest';
import { inventoryText, parseJsonLenient } from './lenient-json.ts';
import { readMarketplaceState } from './marketplace-state.ts';
import { readCodexPluginInventory, readNativePluginInventory } from './plugin-records.ts';
import { parsePluginInventoryRecord } from './plugin-state.ts';

/**
 * Indented on purpose: the value then spans many lines, and no single line holds all of it. Keys
 * set to `undefined` vanish, which is how the cases below leave a field out.
 */
const json = (value: unknown) => JSON.stringify(value, null, 2);

/**
 * The command's argument holds an unmatched bracket between escaped quotes, which must not count
 * as an opening one. The nested empty list prints as an indented line `[]`, valid JSON by itself,
 * so a search that tried indented lines too early would return that instead of the record.
 */
const inClaude = {
  id: 'vextal@vextal-ai',
  version: '1.2.0',
  scope: 'user',
  enabled: true,
  installPath: '/p',
  mcpServers: { vextal: { command: 'sh', args: ['-c', 'run "[x"'], env: {}, more: [[]] } },
};
const inCodex = {
  pluginId: 'vextal@vextal',
  marketplaceName: 'vextal',
  version: '1.2.0',
  installed: true,
  enabled: true,
  source: { source: 'local', path: '/r' },
};

describe('JSON in output', () => {
  // In the third text, `{oops: [}` fails at the brace that does not close the square bracket, and
  // the search goes on to the next object, whose own `}` in a string is skipped. Bare values such
  // as `3` are not taken, since a line must begin with a bracket to be tried.
  test.each([
    ['a banner', 'Update available!\n[{"a":1}]', [{ a: 1 }]],
    ['a warning around indented JSON', `[warn] slow\n${json([inClaude])}\nwarning: 42`, [inClaude]],
    ['words on the same line', 'list ] {oops: [} then {"a":"}"} done', { a: '}' }],
    ['lines that are bare values', 'Plugins\n3\n"vextal"', undefined],
    ['nothing', ' \n', undefined],
  ])('is found despite %s', (_, text, value) => {
    expect(parseJsonLenient(text)).toEqual(value);
  });

  test('standard error is asked only when standard output has none', () => {
    const read = (stdout: string) => parseJsonLenient(inventoryText({ stdout, stderr: '{"level":"warn"}' }));
    expect([read(`Plugins: ${json([1])}`), read('none')]).toEqual([[1], { level: 'warn' }]);
  });

  test('a flood of lines that only look like JSON is not parsed line by line', () => {
    const parse = vi.spyOn(JSON, 'parse');
    // Each of the 20,000 lines would be a failed parse, but the search stops after 1000
    // candidates. The bound of 2000 leaves some room above that.
    expect(parseJsonLenient('[x]\n'.repeat(20_000))).toBeUndefined();
    expect(parse.mock.calls.length).toBeLessThan(2000);
    // The limit must still leave room for real output: the whole text, 201 lines that begin with a
    // bracket and 200 spans `[warn]` fail first, so the list is candidate 403.
    expect(parseJsonLenient(`${'[warn] old\n'.repeat(200)}[\n  1\n]`)).toEqual([1]);
  });

  test('a megabyte of brackets neither hangs nor overflows', () => {
    expect(parsePluginInventoryRecord('['.repeat(1e6)).installed).toBe(false);
    // A million characters of escaped JSON. The backslash after each brace ends that span at once,
    // before a quote could open a string without end.
    expect(parsePluginInventoryRecord('{\\"a'.repeat(25e4)).installed).toBe(false);
    // At 100,000 levels a recursive walk would exhaust the call stack; `searchJson` keeps its own
    // list of waiting values.
    const deep = `${'['.repeat(1e5)}{"name":"vextal"}${']'.repeat(1e5)}`;
    expect(parsePluginInventoryRecord(deep).installed).toBe(true);
  });
});

// Each row gives the output, then the expected `installed`, `version` and `enabled`. A plugin that
// is not installed reports no version even if the output names one. In plain text, a neighbour's
// `disabled` must not rub off on our entry. The last two rows mark how far a status is looked for:
// five lines below the name it still counts, six lines below it does not, and `enabled` is then
// null for unknown.
test.each([
  [json([{ id: 'x@builtin', version: 'unknown' }]), false, null, false],
  [json([{ ...inClaude, scope: 'project', version: '1.0.0' }, inClaude]), true, '1.2.0', true],
  [json([{ ...inClaude, scope: 'project' }]), false, null, false],
  [json({ installed: [inCodex], available: [] }), true, '1.2.0', true],
  [json({ plugins: { 'vextal@vextal': { enabled: false } } }), true, null, false],
  [json([{ name: 'Vextal', installed: 'false', version: '1.0.0' }]), false, null, false],
  [json([{ slug: '@vextal/x', installed: 1, status: 'Inactive', version: 'v2.0.0' }]), true, '2.0.0', false],
  [json([{ name: 'vextal', state: 'not installed' }]), false, null, false],
  [json([{ name: 'vextalish' }]), false, null, false],
  ['other 9.9.9\n  vextal@vextal-ai\n  Version: 1.2.0\n  Status: disabled', true, '1.2.0', false],
  [
    '- zoo (disabled)\n    Source: local\n- vextal (enabled)\n    Source: local\n- yak (disabled, 0.3.1)',
    true,
    null,
    true,
  ],
  ['* vextal (0.3.1)\n  - Source: local\n  - Status: disabled\n* yak (enabled)', true, '0.3.1', false],
  ['vextal\n\n\n\n\nuninstalled', false, null, false],
  ['vextal\n\n\n\n\n\nuninstalled', true, null, null],
])('the state in %j', (output, installed, version, enabled) => {
  expect(parsePluginInventoryRecord(output)).toEqual({ installed, version, enabled });
});

describe('the exact record', () => {
  test("is the user's, beside a project's and one that is not installed", () => {
    // Three records match the id, yet only the user's may remain, or the reading would fail for
    // multiple records.
    const output = json([{ ...inClaude, scope: 'project' }, inClaude, { ...inClaude, installed: false }]);
    expect(readNativePluginInventory('claude-code', output)).toMatchObject({ version: '1.2.0', installPath: '/p' });
  });

  test('has a fingerprint that follows its source but not the order of its keys', () => {
    const of = (source: object) => readCodexPluginInventory(json([{ ...inCodex, source }])).fingerprint;
    expect(of({ a: 1, b: 2 })).toBe(of({ b: 2, a: 1 }));
    expect(of({ a: 1, b: 2 })).not.toBe(of({ a: 1, b: 3 }));
  });

  // Two identical records are refused as well, since they are not merged. The sample from Claude
  // Code is not found for Codex because its id stands under `id` and not `pluginId`.
  test.each([
    ['claude-code', [inClaude, inClaude], 'Multiple installed records'],
    ['claude-code', [{ ...inClaude, scope: 'project' }], 'only the user-scoped'],
    ['claude-code', [{ ...inClaude, installPath: undefined }], 'did not report the installed Vextal plugin path'],
    ['claude-code', [{ ...inClaude, version: '01.2.0' }], 'no safe semantic version'],
    ['codex', [inClaude], 'is not present'],
    ['codex', [{ ...inCodex, marketplaceName: 'vextal-ai' }], 'canonical marketplace name'],
    ['codex', [{ ...inCodex, source: undefined }], 'plugin source'],
  ] as const)('of %s is refused (%#)', (host, list, refusal) => {
    expect(() => readNativePluginInventory(host, json(list))).toThrow(refusal);
  });

  // Silence about either flag is refused, and a status of `disabled` outweighs `enabled: true`.
  test.each([{ enabled: undefined }, { installed: undefined }, { status: 'disabled' }])(
    'with %o is no owner',
    (lack) => {
      expect(() => readCodexPluginInventory(json([{ ...inCodex, ...lack }]))).toThrow('is not installed and enabled');
    },
  );
});

test('the state of the marketplace', async () => {
  const home = temporaryFolder();
  const host = {
    hostId: 'codex',
    marketplaceName: 'vextal',
    canonicalMarketplaceSource: 'ai/new',
    legacyMarketplaceSources: ['ai/old'],
  } as const;
  // No such folder is created: only the name and the parent folder decide. One digit less, or the
  // folder of the other agent, makes it a conflict.
  const release = join(home, '.config/vextal/native-marketplaces/codex', `1.4.2-${'a'.repeat(64)}`);
  const local = (source: string) => ({ root: source, marketplaceSource: { sourceType: 'local', source } });
  // Where several fields name the same repository, the first spelling is returned as it stands,
  // hence `AI/new`. Fields that disagree, or a mere kind such as `github`, give no source and so
  // `unknown`.
  const cases = [
    [{ name: 'other' }, 'missing', null],
    [{ source: 'github', repo: 'AI/new', url: 'git+https://github.com/ai/new.git' }, 'canonical', 'AI/new'],
    [{ source: { url: 'git@github.com:ai/old.git/' } }, 'legacy-known', 'git@github.com:ai/old.git/'],
    [{ repo: 'ai/other', url: 'https://github.com/ai/new' }, 'unknown', null],
    [{ source: 'github' }, 'unknown', null],
    [local(release), 'canonical', release],
    [local(`\\\\?\\${release}`), 'canonical', release],
    [local(release.slice(0, -1)), 'conflict', release.slice(0, -1)],
    [local(release.replace('/codex/', '/claude-code/')), 'conflict', release.replace('/codex/', '/claude-code/')],
  ] as const;
  for (const [entry, state, source] of cases) {
    // The entry is spread last, so the first case can replace the name and be missing.
    const output = json({ marketplaces: [{ name: 'vextal', ...entry }] });
    expect(await readMarketplaceState(host, output, home)).toEqual({ state, source });
  }
  // Unreadable output does not prove that the marketplace is missing.
  expect(await readMarketplaceState(host, 'garbage', home)).toEqual({ state: 'unknown', source: null });
});
