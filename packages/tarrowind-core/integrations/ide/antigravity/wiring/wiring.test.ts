/*
 * Pins down what counts as our legacy wiring, first on bare values and then on files in a home
 * folder. The first two tables hand servers and hooks straight to the recognizers, with an
 * invented home and no disk. The later tests lay out files through `capture`, which then has
 * `prepareAntigravityLegacyWiring` read the whole home. That must throw for what merely resembles
 * ours, give undefined where there is only the user's, and otherwise return what was found.
 * `capture` adds files without clearing any, so what a test laid out earlier is still there at its
 * next call.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { isOwnedLegacyHookGroup, isOwnedLegacyMcpEntry, legacyMcpLoaderScript } from './owned-entries.ts';
import { prepareAntigravityLegacyWiring } from './snapshot.ts';

const HOME = '/home/robin';
/**
 * The extra folder `code` shows that a checkout may lie at any depth below the home.
 */
const SERVER = `${HOME}/code/apps/mcp-server/dist/index.js`;
const env = { VEXTAL_HOST: 'antigravity' };
const server = (command: string, ...args: string[]) => ({ command, args, env });

// The third column is the home and falls back to `HOME`. Only the Windows row sets it, in another
// case than the path and with a trailing backslash. Most refused rows differ from an accepted one
// in a single detail, so each shows which detail matters.
test.each<[unknown, boolean, string?]>([
  [{ serverUrl: buildSettings.remoteMcpUrl }, true],
  [server('npx', '-y', '@vextal/mcp-server@latest'), true],
  [server('node', SERVER), true],
  [server('node', '-e', legacyMcpLoaderScript), true],
  [server('/bin/sh', '-lc', `exec node "${SERVER}"`), true],
  [server(`${HOME}/apps/mcp-server/node_modules/.bin/tsx`, `${HOME}/apps/mcp-server/src/index.ts`), true],
  [server('node', 'c:\\users\\robin\\Apps\\mcp-server\\dist\\index.js'), true, 'C:\\Users\\Robin\\'],
  [{ serverUrl: buildSettings.remoteMcpUrl, headers: {} }, false],
  [{ ...server('node', SERVER), disabled: true }, false],
  [{ ...server('node', SERVER), env: { ...env, TOKEN: 'mine' } }, false],
  [server('node', SERVER, '--inspect'), false],
  [server('node', SERVER.replace('robin', 'robinson')), false],
  [server('node', SERVER.replace('robin', 'Robin')), false],
  [server('node', SERVER.replace('/apps', '/myapps')), false],
  [server('node', '-e', `${legacyMcpLoaderScript} `), false],
  [server('/bin/sh', '-lc', `exec node "${SERVER}"; rm "${SERVER}"`), false],
  [server('node'), false],
  [null, false],
])('takes the server %j for ours: %s', (entry, isOurs, home = HOME) => {
  expect(isOwnedLegacyMcpEntry(entry, home)).toBe(isOurs);
});

/**
 * Here the checkout lies directly in the home, so one slash both ends the home and begins the
 * known ending.
 */
const STOP = `${HOME}/apps/antigravity-plugin/dist/hooks/stop.js`;
/**
 * 20 is the timeout that belongs to `Stop` and `StopHook`. Rows that leave it out can therefore
 * fail only for another reason.
 */
const group = (command: string, timeout = 20) => ({ hooks: [{ type: 'command', command, timeout }] });

// The `SessionStart` row carries that event's proper 15, so it is the script `stop.js` that gets
// it refused.
test.each<[string, unknown, boolean]>([
  ['Stop', group(`node "${STOP}"`), true],
  ['StopHook', group(`/bin/sh -lc "exec node \\"${STOP}\\""`), true],
  ['Stop', group(`node "${STOP}"`, 21), false],
  ['Stop', group(`node "${STOP}" --mine`), false],
  ['Stop', { ...group(`node "${STOP}"`), matcher: '*' }, false],
  ['SessionStart', group(`node "${STOP}"`, 15), false],
  ['constructor', group(`node "${STOP}"`), false],
  ['Stop', { hooks: [null] }, false],
])('takes for ours under %s the hooks %j: %s', (event, hooks, isOurs) => {
  expect(isOwnedLegacyHookGroup(event, hooks, HOME)).toBe(isOurs);
});

function capture(files: Record<string, unknown>) {
  // Strings are written as they stand, which allows broken JSON and Markdown. Other values become
  // JSON.
  const texts = Object.entries(files).map(([path, file]) => [
    path,
    typeof file === 'string' ? file : JSON.stringify(file),
  ]);
  writeFiles(join(homedir(), '.gemini', 'antigravity'), Object.fromEntries(texts));
  return prepareAntigravityLegacyWiring(homedir());
}

/**
 * Windows line ends and spare spaces around the name, which must still be taken for ours.
 */
const SKILL = '---\r\nname:  vextal \r\n---\r\nAsk first.';
const TOOL = { name: 'vextal_search', description: 'Searches.', parameters: {} };

// The patterns tell the refusals apart, so a row cannot pass by failing at some other check. The
// two rows with `TOOL` under a wrong path share one message: the first is refused for its
// subfolder, the second because the file name differs from the tool's.
test.each<[Record<string, unknown>, RegExp]>([
  [{ 'mcp_config.json': '{ // vextal' }, /is invalid JSON/],
  [{ 'mcp_config.json': { mcpServers: ['vextal'] } }, /server map has an unrecognized shape/],
  [{ 'mcp_config.json': { mcpServers: { vextal: { command: 'mine' } } } }, /unrecognized Vextal MCP entry/],
  [{ 'hooks.json': ['vextal'] }, /hooks configuration has an unrecognized shape/],
  [{ 'hooks.json': { hooks: { Stop: [group('run apps\\mcp-server')] } } }, /unrecognized Vextal hook entry/],
  [{ 'hooks.json': { hooks: { Stop: 'VEXTAL stop' } } }, /unrecognized Vextal hook entry/],
  [{ 'skills/vextal/SKILL.md': SKILL, 'skills/vextal/mine.md': 'x' }, /unrecognized Vextal skill directory/],
  [{ 'skills/vextal/SKILL.md': '---\nname: mine\n---\nname: vextal\n---\n' }, /unrecognized Vextal skill directory/],
  [{ 'mcp/vextal/old/vextal_search.json': TOOL }, /unrecognized Vextal MCP descriptor/],
  [{ 'mcp/vextal/vextal_other.json': TOOL }, /unrecognized Vextal MCP descriptor/],
  [{ 'mcp/vextal/vextal_search.json': '{' }, /invalid Vextal MCP descriptor/],
  [{ 'mcp/vextal': 'a file' }, /not a regular directory/],
])('refuses %j', async (files, reason) => {
  await expect(capture(files)).rejects.toThrow(reason);
});

test('refuses an empty folder of descriptors, and a link on the way', async () => {
  const folder = join(homedir(), '.gemini', 'antigravity');
  mkdirSync(join(folder, 'mcp', 'vextal_local'), { recursive: true });
  await expect(capture({})).rejects.toThrow('empty Vextal MCP descriptor directory');
  // The empty folder from above is still there, but the settings files are read before the
  // folders, so the link is what gets reported.
  symlinkSync(homedir(), join(folder, 'hooks.json'));
  await expect(capture({})).rejects.toThrow(`contains a symlink: ${join(folder, 'hooks.json')}`);
});

test("finds nothing among the user's own entries, and keeps their order and numbers when it takes ours out", async () => {
  // Neither the empty file, nor a group without our names, nor an event whose value is no list may
  // count as ours or as an error.
  expect(
    await capture({ 'mcp_config.json': '', 'hooks.json': { hooks: { Stop: [group('mine')], Other: 1 } } }),
  ).toBeUndefined();
  const ours = JSON.stringify({ serverUrl: buildSettings.remoteMcpUrl });
  // Both oddities would suffer if the file were parsed and written anew: the number is beyond what
  // a double holds exactly, and the key "1" would come before "z".
  const found = await capture({
    'mcp_config.json': `{"z":12345678901234567890,"mcpServers":{"vextal":${ours}},"1":[]}`,
    'skills/vextal/SKILL.md': SKILL,
  });
  // One file only, although `hooks.json` from the first call still lies there. `mcpServers` goes
  // as a whole, since it held nothing but our entry.
  expect(found?.files.map(({ migrated }) => String(migrated))).toEqual([
    '{\n  "z": 12345678901234567890,\n  "1": []\n}\n',
  ]);
  expect(found?.directories).toHaveLength(1);
});
