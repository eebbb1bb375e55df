import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { RUNTIMES, type Runtime } from '@tarrowind/stand-ins/service/publisher/plugin-commands.ts';
import { pluginFiles } from '@tarrowind/stand-ins/service/publisher/plugin-files.ts';
import { expect, test } from 'vitest';
import { readAntigravityBundle } from './antigravity-bundle.ts';
import { decodeBundleContent } from './bundle-content.ts';
import { readCursorBundle } from './cursor-bundle.ts';
import { readNativeBundle } from './native-bundle.ts';

/** A file's new text, null to take it out, or what to replace in it (its JSON being compact). */
type Changes = Record<string, string | null | [string | RegExp, string]>;

/** Reads the published bundle after the changes, and gives the paths that are kept. */
async function read(host: IntegrationHostId, changes: Changes = {}, runtime: Runtime = 'linux'): Promise<string[]> {
  const texts = await pluginFiles(host, '1.0.0', runtime);
  // A pair is applied to the file's JSON after parsing and writing it again, so a search text such
  // as `"env":{` matches whatever the published whitespace. A plain search text replaces its first
  // match only, which is why `{` adds a key to the outermost object.
  for (const [path, change] of Object.entries(changes)) {
    if (change === null) delete texts[path];
    else if (typeof change === 'string') texts[path] = change;
    else texts[path] = JSON.stringify(JSON.parse(texts[path]!)).replace(...change);
  }
  // The content field is called `content` for Cursor and Antigravity and `contentBase64` for the
  // marketplace agents. Encoding here makes each text canonical base64; an empty text becomes an
  // empty string, which `decodeBundleContent` refuses if it gets that far.
  const entries = (key: string) =>
    Object.entries(texts).map(([path, text]) => ({ path, [key]: Buffer.from(text).toString('base64') }));
  if (host === 'cursor' || host === 'antigravity') {
    const reader = host === 'cursor' ? readCursorBundle : readAntigravityBundle;
    return [...reader({ schemaVersion: 1, files: entries('content') }).files.keys()];
  }
  const bundle = { schemaVersion: 1, host, version: '1.0.0', files: entries('contentBase64') };
  return readNativeBundle(bundle, host, '1.0.0').map(({ relativePath }) => relativePath);
}

test.each(codingAgentIds)('keeps every file published for %s', async (host) => {
  for (const runtime of RUNTIMES) {
    const published = Object.keys(await pluginFiles(host, '1.0.0', runtime));
    // Both sides are sorted because the order is not under test: the Cursor files come back sorted
    // by path, the native ones in the order of the bundle.
    expect((await read(host, {}, runtime)).sort()).toEqual(published.sort());
  }
});

// Four bytes allow ceil(4 / 3) * 4 = 8 characters, so the 12 characters of the second case fail
// before decoding. `QUJDREU=` fits in 8 but gives 5 bytes, and `====` gives none. The last three
// do decode, since Buffer forgives missing padding, line breaks and the URL alphabet, but they
// encode back to `QQ==`, `QUJD` and `/+8=`, which is not what came in.
test.each([
  ['', 'has invalid content'],
  ['QUJDREVGRw==', 'has invalid content'],
  ['====', 'has invalid decoded bytes'],
  ['QUJDREU=', 'has invalid decoded bytes'],
  ['QQ', 'is not canonical base64'],
  ['QU\nJD', 'is not canonical base64'],
  ['_-8=', 'is not canonical base64'],
])('content %j, of at most four bytes, %s', (content, refusal) => {
  expect(() => decodeBundleContent(content, 'a', 4)).toThrow(`bundle file a ${refusal}`);
});

// The empty note shows that the file is skipped before decoding, because empty content would be
// refused. The other reads pass simply by not throwing: without the workspace variable, without
// the `user-prompt-submit` hook, and with the server started through `-e` and an import.
test('a file outside the allow-list is left out unread, and what is optional may be missing', async () => {
  expect(await read('cursor', { 'notes/empty.txt': '' })).not.toContain('notes/empty.txt');
  await read('cursor', { 'mcp.json': [/,"CURSOR_WORKSPACE_ROOT":"[^"]+"/, ''] });
  await read('antigravity', { 'hooks.json': [/,\{[^{]+user-prompt-submit[^}]+\}/, ''] });
  await read('antigravity', { 'mcp_config.json': ['"./dist/mcp-server.js"', '"-e","import(`./mcp-server.js`)"'] });
});

// Messages are compared whole, so each row pins one check. In the `preToolUse` row the pattern has
// a single group, so `$16` means group 1 followed by a 6, and the timeout goes from 5 to 6. The
// `stop` row adds a second entry, which skips the check of the entry's keys and fails the
// comparison of the whole list.
test.each<[Changes, string]>([
  [{ '../notes.txt': 'a' }, 'Cursor bundle contains an unsafe path: ../notes.txt'],
  [{ 'dist\\a.js': 'a' }, 'Cursor bundle contains an unsafe path: dist\\a.js'],
  [{ 'README.md': null }, 'Cursor bundle is missing README.md'],
  [{ 'package.json': '[]' }, 'package.json must contain a JSON object'],
  [{ 'package.json': ['1.0.0', '1.0.1'] }, 'package.json does not contain valid Vextal Cursor release metadata'],
  [{ 'package.json': ['{', '{"scripts":{},'] }, 'package.json contains unsupported or missing fields'],
  [
    { '.cursor-plugin/plugin.json': ['{', '{"x":1,'] },
    '.cursor-plugin/plugin.json is not the native Vextal Cursor manifest',
  ],
  [
    { '.cursor-plugin/plugin.json': ['./rules/', '../'] },
    'Cursor manifest does not expose the required native components',
  ],
  [{ 'mcp.json': ['{"vextal"', '{"x":{},"vextal"'] }, 'mcp.json server map contains unsupported or missing fields'],
  [
    { 'mcp.json': ['"env":{', '"env":{"X":"1",'] },
    'mcp.json Vextal environment contains unsupported or missing fields',
  ],
  [{ 'mcp.json': ['workspaceFolder', 'home'] }, 'mcp.json must resolve the current Cursor workspace'],
  [{ 'mcp.json': ['mcp-server', 'other'] }, 'mcp.json does not use the bundled Vextal stdio server'],
  [
    { 'hooks/hooks.json': ['sessionEnd', 'other'] },
    'hooks/hooks.json event map contains unsupported or missing fields',
  ],
  [{ 'hooks/hooks.json': ['"stop":[', '"stop":[{},'] }, 'hooks/hooks.json is missing stop'],
  [{ 'hooks/hooks.json': [/(pre-tool-use\S+?"timeout":)5/, '$16'] }, 'hooks/hooks.json is missing preToolUse'],
  [{ 'rules/vextal.mdc': '---\nalwaysApply: false\n---\n' }, 'rules/vextal.mdc is not an always-applied Cursor rule'],
])('refuses a Cursor bundle with %j', async (changes, message) => {
  const refusal = { name: 'CursorArtifactPreparationError', code: 'INVALID_CURSOR_BUNDLE', message };
  await expect(read('cursor', changes)).rejects.toMatchObject(refusal);
});

// Both entries are well formed, so only the repetition can be refused. That happens inside the
// loop over the files, before the search for missing required files, which this bundle would fail
// too.
test('refuses a path that a bundle has twice', () => {
  const file = { path: 'mcp.json', content: 'QQ==' };
  expect(() => readCursorBundle({ schemaVersion: 1, files: [file, file] })).toThrow('an unsafe path: mcp.json');
});

// The first row adds 32 files to the published ones to pass the limit on their number. Titles use
// the row's index, as printing such a change would flood them. A `user-prompt-submit` hook may be
// absent, as tested above, but one that runs something else is refused.
test.each<[Changes, string]>([
  [
    Object.fromEntries(Array.from({ length: 32 }, (_, n) => [`${n}`, 'a'])),
    'Antigravity bundle has an invalid file count',
  ],
  [{ 'plugin.json': '{"name":"other"}' }, 'plugin.json is not the Vextal Antigravity manifest'],
  [{ 'mcp_config.json': ['antigravity', 'cursor'] }, 'mcp_config.json does not use the bundled Vextal server'],
  [{ 'hooks.json': ['user-prompt-submit', 'stop'] }, 'hooks.json is missing the exact PreInvocation hook'],
  [{ 'hooks.json': ['],"PreToolUse"', ',{}],"PreToolUse"'] }, 'hooks.json is missing the exact PreInvocation hook'],
  [{ 'hooks.json': [/"Stop":\[.*\]/, '"Stop":[]'] }, 'hooks.json is missing the exact Stop hook'],
  [
    { 'hooks.json': ['"timeout":5', '"timeout":5,"x":1'] },
    'hooks.json PreToolUse hook contains unsupported or missing fields',
  ],
])('refuses an Antigravity bundle (%#)', async (changes, message) => {
  const refusal = { name: 'AntigravityArtifactPreparationError', code: 'INVALID_ANTIGRAVITY_BUNDLE', message };
  await expect(read('antigravity', changes)).rejects.toMatchObject(refusal);
});

// The rows cover a way up, an empty name, a dot, a folder outside the plugin, two Windows device
// names (with an extension, and in capitals) and a space. `vextal/Package.json` is a fine path by
// itself; it is refused because it comes after the published `vextal/package.json` and differs
// from it in case alone.
test.each([
  'vextal/../a',
  'vextal//a',
  'vextal/.',
  'other/a',
  'vextal/aux.js',
  'vextal/COM1',
  'vextal/a b',
  'vextal/Package.json',
])('refuses a native bundle with the path %s', async (path) => {
  await expect(read('codex', { [path]: 'a' })).rejects.toThrow('Unsafe native plugin bundle path.');
});

// These texts are only parts of the messages, as `toThrow` looks for a substring. Listing a second
// plugin fails as a wrong identity, because the reader takes an entry only from a list of exactly
// one.
test.each<[IntegrationHostId, Changes, string]>([
  ['codex', { 'vextal/.codex-plugin/plugin.json': ['1.0.0', '1.0.1'] }, 'identity does not match its release.'],
  [
    'codex',
    { '.agents/plugins/marketplace.json': ['[', '[{"name":"vextal"},'] },
    'identity does not match its release.',
  ],
  ['codex', { '.agents/plugins/marketplace.json': ['local', 'git'] }, 'must use a Git-free local source.'],
  ['claude-code', { '.claude-plugin/marketplace.json': ['./vextal', '../x'] }, 'must use a Git-free local source.'],
  ['claude-code', { '.claude-plugin/marketplace.json': null }, 'bundle is missing .claude-plugin/marketplace.json.'],
  ['claude-code', { 'vextal/dist/cli/mcp-proxy.js': null }, 'Native plugin is missing vextal/dist/cli/mcp-proxy.js.'],
  ['claude-code', { 'vextal/.mcp.json': ['/bin/sh', 'node'] }, 'Managed plugin cannot require system Node'],
])('refuses a bundle for %s with %j', async (host, changes, message) => {
  await expect(read(host, changes)).rejects.toThrow(message);
});
