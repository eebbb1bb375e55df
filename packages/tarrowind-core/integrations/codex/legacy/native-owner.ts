/*
 * Checks that the native plugin can take over before the legacy wiring is given up, going from
 * what Codex reports to what lies on disk. The marketplace comes first, then the reported version,
 * which leads to the cache folder whose manifest and files are examined. The first condition that
 * is not met throws, and returning means that all were met.
 */
import { join } from 'node:path';
import { commandFailureText, failureOf } from '../../failures.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { codexCacheSegments } from '../../inventory/codex-home.ts';
import { inventoryText } from '../../inventory/lenient-json.ts';
import { readMarketplaceState } from '../../inventory/marketplace-state.ts';
import { readCodexPluginInventory } from '../../inventory/plugin-records.ts';
import { assertConfinedFile, readNativePluginManifest, resolveHostCachePath } from '../../inventory/plugin-tree.ts';
import { succeeded } from '../../runtime/command-runner.ts';
import { compareVersions } from '../../versions.ts';
import type { CodexLegacyCapture } from './capture.ts';

/** What the plugin needs in order to do all that the legacy wiring did. */
export const OWNER_FILES = [
  '.codex-plugin/plugin.json',
  '.mcp.json',
  'config.toml',
  'hooks/hooks.json',
  'skills/vextal/SKILL.md',
  'dist/mcp-server.js',
  'dist/cli/main.js',
  'dist/hooks/session-start.js',
  'dist/hooks/user-prompt-submit.js',
  'dist/hooks/pre-tool-use.js',
  'dist/hooks/post-tool-use.js',
  'dist/hooks/stop.js',
];

/** Passes only if Codex has our plugin, from our marketplace, enabled, whole and no older than the wiring. */
export async function assertCodexNativeMigrationOwner(
  session: IntegrationSession,
  capture: CodexLegacyCapture,
): Promise<void> {
  const host = session.hosts.codex;
  if (!host.marketplaceArgs || !session.programs.has('codex')) {
    throw new Error('Codex must be freshly detected before Tarrowind can prepare this migration');
  }
  // Runs one Codex query. A command that fails becomes an error that says what could not be
  // verified, so its output is never read as an inventory.
  async function ask(args: readonly string[], about: string): Promise<string> {
    const result = await session.runHostExecutable('codex', args);
    if (!succeeded(result)) {
      throw failureOf('codex', result, `Tarrowind could not verify ${about}: ${commandFailureText(result)}`);
    }
    return inventoryText(result);
  }

  const marketplaces = await ask(host.marketplaceArgs, 'the canonical Vextal marketplace');
  const marketplace = await readMarketplaceState(host, marketplaces, session.home);
  // Stored before the check below, so the session knows the state even if this throws.
  session.marketplaceStates.set('codex', marketplace);
  if (marketplace.state !== 'canonical') {
    throw new Error('The native Vextal plugin is not registered through the canonical marketplace');
  }
  const { version } = readCodexPluginInventory(await ask(host.inventoryArgs, 'the installed native Vextal plugin'));
  // An equal version passes: 0.9.0 against 0.9.0 compares as 0, while 0.8.0 against 0.9.0 is
  // negative and refused.
  if (compareVersions(version, capture.version) < 0) {
    throw new Error(`The native Vextal plugin (${version}) is older than the legacy wiring (${capture.version})`);
  }

  const root = codexCacheSegments(capture);
  // Built from the version that Codex reported, so a folder of some other version in the cache
  // cannot stand in for it.
  const expected = join(capture.realHome, ...root, version);
  const folder = await resolveHostCachePath(capture.realHome, root, expected, 'Codex native Vextal plugin cache');
  await readNativePluginManifest('codex', folder, version);
  // An intact manifest does not prove that the rest is there, so the files that replace the old
  // wiring are checked one by one.
  for (const file of OWNER_FILES) {
    await assertConfinedFile(folder, file, `The exact native Codex Vextal plugin ${file}`);
  }
}
