/** Recipes for what Cursor, and our plugin of today and of earlier days, leave in a home folder. They add up. */
import { chmodSync, mkdirSync, readdirSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runtimeCliLauncherScript } from '@tarrowind/core/integrations/launcher/launcher-scripts.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { AgentHome } from '../agent-home.ts';
import { CursorExtensions } from '../plugins/cursor-extensions.ts';
import { type Files, json, lines, placeFiles } from './place-files.ts';

const REVISION = '3f9a1c7d2e405b2d8e4f6a717d3e9b142a6f4c85';

const SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Library/Application Support',
  win32: 'AppData/Roaming',
};

/** Below the home. */
export const CURSOR_PATHS = {
  plugin: '.cursor/plugins/local/vextal',
  launcher: '.local/bin/vextal',
  extension: '.cursor/extensions/vextal.vextal-cursor-1.4.0',
  cachedImport: `.cursor/plugins/cache/vextal-ai/vextal/${REVISION}`,
  registeredImport: `.cursor/plugins/marketplaces/${buildSettings.pluginCodeHost}/vextal-ai/vextal-claude-plugin/${REVISION}/vextal`,
  database: `${SETTINGS[process.platform] ?? '.config'}/Cursor/User/globalStorage/state.vscdb`,
};

/** What the user has put beside the legacy entries, and what must come through a migration. */
export const OWN_CURSOR_HOOK = { command: './hooks/format.sh', timeout: 30 };
export const OWN_CURSOR_SERVER = { command: 'npx', args: ['-y', 'orders-database'], env: { READ_ONLY: '1' } };

const LEGACY_HOOKS = [
  ['sessionStart', 'session-start.js', 10],
  ['beforeSubmitPrompt', 'before-submit-prompt.js', 10],
  ['preToolUse', 'pre-tool-use.js', 5],
  ['afterFileEdit', 'after-file-edit.js', 10],
  ['stop', 'stop.js', 15],
] as const;

/** Cursor as it is after its first start. */
export function writeCleanCursor(home: string): void {
  placeFiles(home, { '.cursor/extensions/extensions.json': '[]' });
  mkdirSync(join(home, '.local', 'bin'), { recursive: true });
  changeCursorState(home, {});
}

/** Sets rows of Cursor's global state, which is made if there is none. */
export function changeCursorState(home: string, rows: Record<string, string | Uint8Array>): void {
  const path = join(home, CURSOR_PATHS.database);
  mkdirSync(dirname(path), { recursive: true });
  using database = new (process.getBuiltinModule('node:sqlite').DatabaseSync)(path);
  database.exec('PRAGMA synchronous = OFF');
  database.exec('CREATE TABLE IF NOT EXISTS ItemTable (key TEXT UNIQUE ON CONFLICT REPLACE, value BLOB)');
  for (const row of Object.entries(rows)) database.prepare('INSERT INTO ItemTable VALUES (?, ?)').run(...row);
}

/** The least that the app takes for its plugin: four files, for tests whose cost grows with each. */
export function smallCursorPlugin(version: string): Record<string, string> {
  return {
    '.cursor-plugin/plugin.json': json({ name: 'vextal', version }),
    'package.json': json({ name: '@vextal/cursor-plugin-bundle', version, type: 'module', private: true }),
    'dist/cli/main.js': lines(`console.log('vextal ${version}');`),
    'dist/mcp-server.js': lines(`// The server of ${version}.`),
  };
}

/** The plugin where the app puts it, and the app's own `vextal` command unless `launcher` is false. */
export function writeInstalledCursorPlugin(
  home: string,
  { files = smallCursorPlugin('0.9.0'), launcher = true }: { files?: Files; launcher?: boolean } = {},
): void {
  const folder = join(home, CURSOR_PATHS.plugin);
  placeFiles(folder, files);
  chmodSync(folder, 0o700);
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    chmodSync(join(entry.parentPath, entry.name), entry.isDirectory() ? 0o700 : 0o600);
  }
  if (launcher) placeLauncher(home, runtimeCliLauncherScript('cursor'));
}

/**
 * All that the legacy extension set up, among the user's own hooks, servers and rules. With `registered` false Cursor
 * no longer has the extension, and with it went the rule and the command that only its copies prove to be ours.
 */
export function writeLegacyCursor(home: string, { registered = true } = {}): void {
  const plugin = join(home, CURSOR_PATHS.extension, 'cursor-plugin');
  const hooks = LEGACY_HOOKS.map(([event, script, timeout]) => [
    event,
    [
      { command: `node "${join(plugin, 'dist', 'hooks', script)}"`, timeout },
      ...(event === 'afterFileEdit' ? [OWN_CURSOR_HOOK] : []),
    ],
  ]);
  const vextal = { command: 'node', args: [join(plugin, 'dist', 'mcp-server.js')], env: { VEXTAL_HOST: 'cursor' } };
  placeFiles(join(home, '.cursor'), {
    'hooks.json': json({ version: 1, hooks: Object.fromEntries(hooks) }),
    'mcp.json': json({ mcpServers: { orders: OWN_CURSOR_SERVER, vextal, docs: { url: 'https://docs.example/mcp' } } }),
    'rules/house-style.mdc': lines('Write short sentences.'),
  });
  placeLauncher(home, lines('#!/bin/sh', `exec node "${join(plugin, 'dist', 'cli', 'main.js')}" "$@"`));
  if (!registered) return;
  const copied = {
    'rules/vextal.mdc': lines('---', 'alwaysApply: true', '---', 'Ask Vextal before you begin.'),
    'commands/vextal-status.md': lines('Say whether Vextal answers.'),
  };
  new CursorExtensions(new AgentHome(join(realpathSync(home), '.cursor'))).install('vextal.vextal-cursor', '1.4.0');
  placeFiles(plugin, copied);
  placeFiles(join(home, '.cursor'), copied);
}

/** The plugin for Claude Code as Cursor imported it: in its cache and, unless `registered` is false, its marketplace. */
export function writeRetiredImport(home: string, { active = false, registered = true } = {}): void {
  for (const path of [CURSOR_PATHS.cachedImport, ...(registered ? [CURSOR_PATHS.registeredImport] : [])]) {
    placeFiles(join(home, path), retiredImportFiles(join(home, path)));
  }
  if (active) setBackendOwner(home, true);
}

/** Whether Cursor's own marketplace has the plugin installed for the user. */
export function setBackendOwner(home: string, active: boolean): void {
  const installed = active ? [{ id: buildSettings.cursorMarketplacePluginId, sources: ['user'] }] : [];
  changeCursorState(home, { 'cursor.plugins.installedIds.x': JSON.stringify(installed) });
}

export function retiredImportFiles(folder: string): Record<string, string> {
  const author = { name: 'Vextal', email: buildSettings.supportAddress };
  const vextal = { command: 'node', args: [join(folder, 'dist', 'mcp-server.js')], env: { VEXTAL_HOST: 'cursor' } };
  const command = `node "\${CLAUDE_PLUGIN_ROOT}/dist/hooks/session-start.js"`;
  return {
    '.claude-plugin/plugin.json': json({ name: 'vextal', version: '0.4.0', homepage: buildSettings.siteUrl, author }),
    'package.json': json({ name: 'vextal', private: true, type: 'module' }),
    '.mcp.json': json({ mcpServers: { vextal } }),
    'hooks/hooks.json': json({ hooks: { SessionStart: [{ hooks: [{ type: 'command', command }] }] } }),
    'dist/mcp-server.js': lines('// The server of the import.'),
    'commands/vextal-status.md': lines('The status, as it was asked for in Claude Code.'),
    'commands/vextal-doctor.md': lines('The doctor, as it was called in Claude Code.'),
  };
}

function placeLauncher(home: string, text: string): void {
  placeFiles(home, { [CURSOR_PATHS.launcher]: text });
  chmodSync(join(home, CURSOR_PATHS.launcher), 0o755);
}
