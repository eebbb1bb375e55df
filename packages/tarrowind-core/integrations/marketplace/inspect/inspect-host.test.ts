import { renameSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { marketplaceGone } from '@tarrowind/shared/failures/plugins.ts';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { writeLegacyWiring } from '../../codex/testing/codex-files.ts';
import { nativeCliLauncherScript } from '../../launcher/launcher-scripts.ts';
import type { MarketplaceHostId } from '../../releases/release-folders.ts';
import { agentsScene } from '../../testing/agents-scene.ts';
import { inspect, testManager } from '../../testing/test-manager.ts';

const CLAUDE_CACHE = '.claude/plugins/cache/vextal-ai/vextal/1.0.0';
const REMAINS = /but Vextal plugin or hook state remains\. Restore/;
const NOTHING = /was not found; no known Vextal integration state remains$/;

// The third column stands for two fields: false means both not installed and not enabled, while
// true or null leaves `vextalEnabled` at null. A Claude Code cache with just `.orphaned_at` counts
// as gone, yet one with another file counts as present. A plugin entry that is turned off still
// counts as present, and so does a native launcher; for Codex, a leftover cache or hook state
// alone does not.
test.each<[MarketplaceHostId, FolderContents, boolean | null, RegExp]>([
  ['claude-code', {}, false, NOTHING],
  ['claude-code', { [`${CLAUDE_CACHE}/a`]: '' }, true, REMAINS],
  ['claude-code', { [`${CLAUDE_CACHE}/.orphaned_at`]: '' }, false, NOTHING],
  ['claude-code', { '.vextal/claude/marketplace/vextal/a': '' }, true, REMAINS],
  ['claude-code', { '.claude/settings.json': '{"enabledPlugins":{"vextal@vextal-ai":false}}' }, true, REMAINS],
  [
    'claude-code',
    { '.claude/settings.json': '{' },
    null,
    /could not safely prove that its Vextal integration is absent/,
  ],
  ['codex', { '.codex/config.toml': 'model = "x"' }, false, NOTHING],
  ['codex', { '.codex/plugins/cache/vextal/vextal/1.0.0/a': '' }, false, NOTHING],
  ['codex', { '.codex/config.toml': '[plugins."vextal@vextal"]\nenabled = false\n' }, true, REMAINS],
  ['codex', { '.codex/config.toml': '[hooks.state."vextal@vextal:hooks/hooks.json"]\n' }, false, NOTHING],
  ['codex', { '.local/bin/vextal': nativeCliLauncherScript('codex') }, true, REMAINS],
  ['codex', { '.config/vextal/native-cache-backups/active-codex.json': '{}' }, false, /^Vextal update recovery failed/],
])('without its program, %s is judged by its files (%#)', async (hostId, files, vextalInstalled, error) => {
  writeFiles(homedir(), files);
  expect(await inspect(testManager({ env: {} }), hostId)).toMatchObject({
    detected: false,
    vextalInstalled,
    vextalEnabled: vextalInstalled === false ? false : null,
    inspectionError: expect.stringMatching(error),
  });
});

// A relative path and one outside the home: neither lets a missing `.codex` in the home count as
// proof, so the answer is null and not false.
test.each(['codex', '/elsewhere'])('without Codex, nothing is proven of a CODEX_HOME of %s', async (CODEX_HOME) => {
  expect((await inspect(testManager({ env: { CODEX_HOME } }), 'codex')).vextalInstalled).toBeNull();
});

test('reads an installed plugin through a warning, and proves nothing from a list that fails', async () => {
  const { manager, claude, install, activeRelease } = await agentsScene();
  await install('claude-code');
  // The list itself still arrives. The warning has square brackets, as JSON has, so a reader that
  // took the first bracket for the start of the list would go wrong.
  claude.fault('plugin list', { stderr: 'Warning: something [else]' });
  expect(await inspect(manager, 'claude-code')).toEqual({
    hostId: 'claude-code',
    displayName: 'Claude Code',
    executable: 'claude',
    detected: true,
    detectionKind: 'cli',
    cliAvailable: true,
    authentication: 'unknown',
    hostVersion: expect.stringMatching(/^2\./),
    vextalInstalled: true,
    vextalVersion: '1.0.0',
    vextalEnabled: true,
    marketplaceConfigured: true,
    marketplaceSource: activeRelease('claude-code'),
  });

  claude.fault('plugin list', { exitCode: 1, stderr: 'no list' });
  claude.fault('plugin marketplace list', { exitCode: 1, stderr: 'no markets' });
  expect(await inspect(manager, 'claude-code')).toMatchObject({
    detected: true,
    vextalInstalled: null,
    marketplaceConfigured: null,
    inspectionError: 'Marketplace check failed: no markets; Vextal inventory check failed: no list',
  });
  expect((await manager.prepareUpdatePlan('claude-code')).blockedReason).toBe(
    'Recheck this agent before installing Vextal.',
  );
});

test('legacy wiring counts as an installation that only the user may change', async () => {
  const { manager, home } = await agentsScene();
  writeLegacyWiring(home);
  // No native plugin is installed here; the wiring alone makes both fields true.
  expect(await inspect(manager, 'codex')).toMatchObject({
    vextalInstalled: true,
    vextalEnabled: true,
    codexLegacyMigrationAvailable: true,
    codexLegacyInspectionPending: false,
    inspectionWarning: expect.stringMatching(/^Tarrowind found exact legacy no-git/),
  });
  expect((await manager.prepareMaintenanceUpdatePlan('codex')).blockedReason).toMatch(/^Review the legacy integration/);
  expect((await manager.prepareUninstallPlan('codex')).blockedReason).toMatch(
    /^Tarrowind found exact legacy Codex wiring/,
  );

  // With the settings file turned into a link, the wiring can no longer be judged, and the
  // inspection names that file as the cause.
  const config = join(home, '.codex/config.toml');
  renameSync(config, join(home, 'dotfile'));
  symlinkSync('../dotfile', config);
  expect(await inspect(manager, 'codex')).toMatchObject({ codexLegacyInspectionPending: true, attentionPath: config });
});

test('names the marketplace for which Codex lists nothing, and counts our own as gone once that is settled', async () => {
  const { manager, codex, home, install, activeRelease } = await agentsScene();
  await install('codex');
  const other = join(home, 'Helper app');
  writeFiles(other, { '.agents/plugins/marketplace.json': '{"name":"Helper","plugins":[]}' });
  await codex.run(['plugin', 'marketplace', 'add', other]);
  // Both marketplaces lose their folders, but the sentence has to name the foreign one, which an
  // install of our plugin would not mend.
  for (const folder of [other, activeRelease('codex')]) rmSync(folder, { recursive: true });
  const { sentence } = await inspect(manager, 'codex');
  expect(sentence).toBe(marketplaceGone.of({ name: 'Helper' }));
  expect(await manager.prepareInstallPlan('codex')).toMatchObject({ status: 'blocked', sentence });

  // Takes the command out of the sentence's quotation marks and runs it, which proves that the
  // advice shown to the user works. Our own folder is still gone then, and an install is ready
  // nonetheless.
  const command = /“codex (.*)”/.exec(sentence!)![1]!;
  expect(await codex.run(command.split(' '))).toMatchObject({ exitCode: 0 });
  expect((await manager.prepareInstallPlan('codex')).status).toBe('ready');
});
