/** Recipes for what Antigravity, and our plugin of today and of earlier days, leave in a home folder. They add up. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { AgentHome } from '../agent-home.ts';
import type { AgySettings } from '../plugins/agy-plugins.ts';
import { type Files, json, lines, placeFiles, skillFile } from './place-files.ts';

/** Below the home. */
export const ANTIGRAVITY_PATHS = {
  'managed-ide': '.gemini/config/plugins/vextal',
  agy: '.gemini/antigravity-cli/plugins/vextal',
  /** Counts as the application where it is the saved location, or among the application's candidates. */
  application: 'Applications/Antigravity',
};

/** What the user has put beside the legacy entries, and what must come through a migration. */
export const OWN_ANTIGRAVITY_SERVER = { command: 'npx', args: ['-y', 'orders-database'] };
export const OWN_ANTIGRAVITY_HOOK = { matcher: '*', hooks: [{ type: 'command', command: './format.sh' }] };

/** Antigravity as it is after its first start. */
export function writeCleanAntigravity(home: string): void {
  for (const folder of ['.gemini', ANTIGRAVITY_PATHS.application]) mkdirSync(join(home, folder), { recursive: true });
}

/** The least that the app takes for its plugin: four files, for tests whose cost grows with each. */
export function smallAntigravityPlugin(version: string): Record<string, string> {
  return {
    'plugin.json': json({ name: 'vextal' }),
    'package.json': json({ name: '@vextal/antigravity-plugin-bundle', version, type: 'module', private: true }),
    'dist/hooks/stop.js': lines(`// A hook of ${version}.`),
    'dist/mcp-server.js': lines(`// The server of ${version}.`),
  };
}

/** The plugin where the app and `agy` put it, or where an `agy` from before 1.0.2 did. */
export function writeInstalledAntigravityPlugin(
  home: string,
  root: 'managed-ide' | 'agy',
  files: Files = smallAntigravityPlugin('0.9.0'),
): void {
  placeFiles(join(home, ANTIGRAVITY_PATHS[root]), files);
  if (root === 'agy') new AgentHome(join(home, '.gemini/antigravity-cli')).change<AgySettings>({ plugins: ['vextal'] });
}

/** All that was once wired by hand, among the user's own hooks and servers. */
export function writeLegacyAntigravity(home: string): void {
  const built = join(home, 'vextal', 'antigravity-plugin-out', 'dist');
  const vextal = { command: 'node', args: [join(built, 'mcp-server.js')], env: { VEXTAL_HOST: 'antigravity' } };
  const hook = (script: string, timeout: number) => ({
    hooks: [{ type: 'command', command: `node "${join(built, 'hooks', script)}"`, timeout }],
  });
  const descriptor = json({ name: 'vextal_search', description: 'Searches the memory.', parameters: {} });
  placeFiles(join(home, '.gemini'), {
    'config/mcp_config.json': json({ theme: 'dark', mcpServers: { vextal, orders: OWN_ANTIGRAVITY_SERVER } }),
    'antigravity/mcp_config.json': json({ mcpServers: { vextal } }),
    'antigravity/hooks.json': json({
      hooks: {
        SessionStart: [hook('session-start.js', 15)],
        PostToolUse: [hook('post-tool-use.js', 10), OWN_ANTIGRAVITY_HOOK],
      },
    }),
    'antigravity/mcp/vextal/vextal_search.json': descriptor,
    'antigravity/mcp/vextal_local/vextal_search.json': descriptor,
    'antigravity/skills/vextal/SKILL.md': skillFile('vextal', 'Asks Vextal.', 'Ask Vextal before you begin.'),
  });
}
