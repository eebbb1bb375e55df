/** Cursor in the test's home, and the real manager without downloads or processes. */
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { smallCursorPlugin, writeCleanCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { json } from '@tarrowind/stand-ins/agents/homes/place-files.ts';
import { layOutRelease } from '../../../testing/crash-proof.ts';
import { pictureOfHome } from '../../../testing/home-picture.ts';
import { quickManager } from '../../../testing/quick-manager.ts';
import { inspect, preview } from '../../../testing/test-manager.ts';

/** The fewest files from which an overlay can be made. */
export function overlayablePlugin(version: string): Record<string, string> {
  // Drops the two built scripts and keeps the rest of the small plugin. The names `_` and `__`
  // only take the removed entries out of `metadata`.
  const { 'dist/cli/main.js': _, 'dist/mcp-server.js': __, ...metadata } = smallCursorPlugin(version);
  // The backslash keeps `${CURSOR_PLUGIN_ROOT}` as literal text in the JSON instead of a value
  // filled in here.
  const vextal = { command: 'node', args: [`\${CURSOR_PLUGIN_ROOT}/dist/mcp-server.js`], env: { KEPT: 'yes' } };
  return {
    ...metadata,
    'mcp.json': json({ mcpServers: { vextal } }),
    'commands/vextal-status.md': `The status in ${version}.\n`,
    'commands/vextal-doctor.md': `The doctor in ${version}.\n`,
  };
}

/** 1.0.0 is published. */
export function quickCursor(files = smallCursorPlugin('1.0.0')) {
  // The home is looked up at each call, so a test must have its own home in place before it calls
  // this. The clean Cursor is written there before the manager is made.
  const home = homedir();
  writeCleanCursor(home);
  const release = layOutRelease({ version: '1.0.0', files });
  const manager = quickManager({ hostId: 'cursor', program: 'cursor', release });
  // Inspects everything before each preview, so a plan reflects what the home holds at that
  // moment.
  const plan = async (action: IntegrationAction) => {
    await manager.inspectAll();
    return preview(manager, action, 'cursor');
  };
  return {
    home,
    manager,
    plan,
    inspect: () => inspect(manager, 'cursor'),
    // Makes a fresh plan and applies it at once. A test that wants to change the home between
    // preview and apply calls `plan` and `manager.applyPlan` itself.
    carryOut: async (action: IntegrationAction) => manager.applyPlan(await plan(action)),
    picture: () => pictureOfHome(home),
    read: (...path: string[]) => readFileSync(join(home, ...path), 'utf8'),
  };
}
