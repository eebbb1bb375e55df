import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  CURSOR_PATHS,
  setBackendOwner,
  writeInstalledCursorPlugin,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, onTestFinished, test } from 'vitest';
import { AutoUpdateSettings } from '../../../auto-update/settings.ts';
import { updateInstalledHost } from '../../../auto-update/update-attempt.ts';
import { OVERLAY_MARKER } from '../owners/overlay-marker.ts';
import { overlayablePlugin, quickCursor } from '../testing/quick-cursor.ts';

const { plugin, cachedImport, registeredImport, launcher } = CURSOR_PATHS;

function cursorWithImport(installed?: string) {
  const cursor = quickCursor(overlayablePlugin('1.0.0'));
  writeRetiredImport(cursor.home, { active: true });
  if (installed) writeInstalledCursorPlugin(cursor.home, { files: overlayablePlugin(installed) });
  return cursor;
}

/** Somebody else acts, once, just before the first effect that matches. */
function before(effect: RegExp, act: () => void): void {
  onTestFinished(() => watchEffects());
  watchEffects(({ kind, path }) => {
    if (!effect.test(`${kind} ${path}`)) return;
    watchEffects();
    act();
  });
}

test.each([undefined, '0.9.0'])('over the plugin %s, an update makes every copy run the new one', async (installed) => {
  const cursor = cursorWithImport(installed);
  const legacyLauncher = `#!/bin/sh\nexec node "${join(cursor.home, CURSOR_PATHS.extension)}/cursor-plugin/dist/cli/main.js" "$@"\n`;
  writeFiles(cursor.home, { [launcher]: legacyLauncher });
  expect((await cursor.carryOut('update')).error).toBeUndefined();

  expect(readFiles(join(cursor.home, plugin))).toEqual(overlayablePlugin('1.0.0'));
  for (const copy of [cachedImport, registeredImport]) {
    expect(JSON.parse(cursor.read(copy, '.mcp.json')).mcpServers.vextal).toEqual({
      command: 'node',
      args: [join(cursor.home, plugin, 'dist/mcp-server.js')],
      env: { KEPT: 'yes', VEXTAL_HOST: 'cursor', VEXTAL_AGENT_VERSION: '1.0.0' },
    });
    expect(JSON.parse(cursor.read(copy, 'hooks/hooks.json')).hooks).toEqual({});
    expect(cursor.read(copy, 'commands/vextal-doctor.md')).toBe('The doctor in 1.0.0.\n');
  }
  expect(cursor.read(launcher)).toBe(legacyLauncher);
  const found = await cursor.inspect();
  expect(found).toMatchObject({ vextalVersion: '1.0.0', cursorBackendImportActive: true });
  expect([found.cursorBackendOverlayStale, found.inspectionWarning]).toEqual([undefined, undefined]);
  expect(await cursor.plan('update')).toMatchObject({ status: 'blocked', installedArtifactMatchesTarget: true });
});

test('once Cursor has renewed a copy, the automatic update writes the overlay again', async () => {
  const cursor = cursorWithImport();
  await cursor.carryOut('update');
  rmSync(join(cursor.home, cachedImport), { recursive: true });
  writeRetiredImport(cursor.home);
  const agent = await cursor.inspect();
  expect(agent.cursorBackendOverlayStale).toBe(true);
  const settings = new AutoUpdateSettings();
  expect((await updateInstalledHost(cursor.manager, settings, agent)).kind).toBe('succeeded');
  const contentsOf = (copy: string) => readFiles(join(cursor.home, copy))['.mcp.json'];
  expect(contentsOf(cachedImport)).toBe(contentsOf(registeredImport));
  expect((await cursor.inspect()).cursorBackendOverlayStale).toBeUndefined();
});

test("a file that Cursor changes meanwhile stays Cursor's; its copy is put back, and so is the old plugin", async () => {
  const cursor = cursorWithImport('0.9.0');
  const second = join(cursor.home, registeredImport);
  const edit = { 'hooks/hooks.json': `${cursor.read(registeredImport, 'hooks/hooks.json')}\n` };
  const expected = { ...readFiles(second), ...edit };
  before(/marketplaces.*\.mcp\.json/, () => writeFiles(second, edit));
  const { stepResults, error } = await cursor.carryOut('update');
  expect([error, stepResults[0]?.errorCode]).toEqual([
    expect.stringContaining('Cursor backend overlay target changed'),
    'CURSOR_NATIVE_UPDATE_FAILED',
  ]);
  expect(readFiles(second)).toEqual(expected);
  expect(JSON.parse(cursor.read(cachedImport, OVERLAY_MARKER)).targetVersion).toBe('1.0.0');
  expect(await cursor.inspect()).toMatchObject({ vextalVersion: '0.9.0', cursorBackendOverlayStale: true });
  expect((await cursor.carryOut('update')).error).toBeUndefined();
});

test.each([undefined, '0.9.0'])(
  'over the plugin %s, nothing changes if the owner goes meanwhile',
  async (installed) => {
    const cursor = cursorWithImport(installed);
    const files = () => readFiles(join(cursor.home, '.cursor/plugins'));
    const old = files();
    before(/stage-/, () => setBackendOwner(cursor.home, false));
    expect((await cursor.carryOut('update')).error).toContain('Cursor no longer confirms');
    expect(files()).toEqual(old);
  },
);

test('a removal archives the overlaid copies, and then the plugin', async () => {
  const cursor = cursorWithImport();
  await cursor.carryOut('update');
  const had = Object.values(readFiles(join(cursor.home, '.cursor/plugins')));
  const { error, stepResults } = await cursor.carryOut('uninstall');
  expect([error, ...stepResults.map(({ step }) => step.args[0])]).toEqual([
    undefined,
    'quarantine-owned-cursor-extensions',
    'uninstall-owned-native-plugin',
  ]);
  expect(readFiles(join(cursor.home, '.cursor/plugins'))).toEqual({});
  const archived = Object.values(readFiles(join(cursor.home, '.cursor/vextal-tarrowind-backups')));
  expect(archived).toEqual(expect.arrayContaining(had));
  expect(await cursor.inspect()).toMatchObject({ vextalInstalled: false, marketplaceConfigured: false });
});
