/*
 * Tests what an inspection of Cursor reports for many states of the home folder, and that looking
 * changes nothing. Small recipes write plugins, imports and legacy items into a home, and the
 * tables combine them with the expected findings. The first test covers intact states, the second
 * damaged files, which must also block plans, and the third a Cursor that is gone but has left
 * things behind.
 */
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  CURSOR_PATHS,
  smallCursorPlugin,
  writeInstalledCursorPlugin,
  writeLegacyCursor,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, test } from 'vitest';
import { failureResult } from '../../runtime/command-runner.ts';
import { inspect, testManager } from '../../testing/test-manager.ts';
import { quickCursor } from './testing/quick-cursor.ts';

type Recipe = (home: string) => void;

const ours: Recipe = (home) => writeInstalledCursorPlugin(home);
/**
 * A copy from a marketplace cache, with a lower version than ours, so that a row with both shows
 * whose version is reported.
 */
const theirs: Recipe = (home) => writeFiles(`${home}/.cursor/plugins/cache/shop/vextal/1`, smallCursorPlugin('0.5.0'));
const registered: Recipe = (home) => writeRetiredImport(home);
/**
 * The import's files are in the cache but nothing registers them. With our plugin beside it this
 * is mere residue, while a registered import counts as an ownership conflict.
 */
const cached: Recipe = (home) => writeRetiredImport(home, { registered: false });
const active: Recipe = (home) => writeRetiredImport(home, { active: true });
const IMPORT = 'Retired Cursor plugin import';

// biome-ignore format: a table
test.each<[string, Recipe[], boolean, string | null, string | null, string[], string | undefined]>([
  ['nothing', [], false, null, null, [], undefined],
  ['our plugin', [ours], true, '0.9.0', null, [], undefined],
  ['the extension', [writeLegacyCursor], true, '1.4.0', null, ['LegacyVsixMigrationAvailable'], 'Cursor reports the exact legacy'],
  ["the marketplace's copy", [theirs], true, '0.5.0', 'Legacy Cursor copy', ['CacheResiduePending'], 'Cursor plugin files do not prove'],
  ['both copies', [ours, theirs], true, '0.9.0', 'Legacy Cursor copy + Tarrowind local', ['OwnershipConflict', 'CacheResiduePending'], 'Cursor has competing'],
  ['a registered import', [registered], true, null, IMPORT, ['CacheResiduePending'], 'Cursor has a retired imported'],
  ['ours and a registered import', [ours, registered], true, '0.9.0', IMPORT, ['OwnershipConflict', 'CacheResiduePending'], 'Cursor has competing'],
  ['an import and the extension', [registered, writeLegacyCursor], true, '1.4.0', IMPORT, ['CacheResiduePending'], 'Cursor has a retired imported'],
  ['ours and a cached import', [ours, cached], true, '0.9.0', IMPORT, ['CacheResiduePending'], 'Cursor cache residue'],
  ['an active import', [active], true, null, IMPORT, ['DuplicateRecoveryAvailable', 'BackendImportActive'], 'A standard Vextal update'],
  ['ours and an active import', [ours, active], true, '0.9.0', null, ['BackendImportActive', 'BackendOverlayStale'], 'Cursor refreshed its own copy'],
])('with %s', async (_, recipes, vextalInstalled, vextalVersion, marketplaceSource, flags, warning) => {
  const cursor = quickCursor();
  // Recipes are applied from left to right onto one home, which is how a row combines several
  // states.
  for (const write of recipes) write(cursor.home);
  const before = cursor.picture();
  const found = await cursor.inspect();
  // Two values follow from the others: `vextalEnabled` is null where something is installed and
  // false where nothing is, and a marketplace counts as configured exactly when a source is named.
  expect(found).toMatchObject({
    detected: true,
    vextalInstalled,
    vextalVersion,
    vextalEnabled: vextalInstalled ? null : false,
    marketplaceConfigured: marketplaceSource !== null,
    marketplaceSource,
  });
  // Compares the complete list of keys in their order, so a flag too many fails as well as one
  // missing. 'OwnershipConflict' in the table stands for the key `cursorOwnershipConflict`.
  expect(Object.keys(found).filter((key) => key.startsWith('cursor'))).toEqual(flags.map((flag) => `cursor${flag}`));
  // The table holds only the beginning of each warning. Where it holds undefined, the slice keeps
  // the whole text, so the row passes only if there is no warning at all.
  expect(found.inspectionWarning?.slice(0, warning?.length)).toBe(warning);
  expect(found.inspectionError).toBeUndefined();
  expect(cursor.picture()).toEqual(before);
});

// Each row gives the damaged file, what may still be said about an installed plugin, and the
// error. Null means that the damage leaves the question open. Only the broken extension list still
// lets our plugin be reported as installed.
test.each([
  ['.cursor/vextal-tarrowind-backups/.cursor-tarrowind-transaction.json', null, /^Interrupted Cursor migration needs/],
  ['.cursor/vextal-tarrowind-backups/.cursor-tarrowind-uninstall.json', null, /^Interrupted Cursor migration needs/],
  ['.cursor/plugins/local/.vextal.tarrowind-swap.json', null, /^Native Cursor plugin inventory is unsafe/],
  [`${CURSOR_PATHS.plugin}/package.json`, null, /^Native Cursor plugin inventory is unsafe/],
  ['.cursor/plugins/cache/shop/vextal/.DS_Store', null, /marketplace revision is unsafe/],
  [`${CURSOR_PATHS.cachedImport}/notes.md`, null, /marketplace ownership is incomplete or unrecognized/],
  [`${CURSOR_PATHS.registeredImport}/notes.md`, null, /registration ownership is incomplete or unrecognized/],
  ['.cursor/extensions/extensions.json', true, /^Legacy Cursor extension inventory is unsafe/],
])('a damaged %s is told, blocks every plan and is left as it is', async (path, vextalInstalled, error) => {
  const cursor = quickCursor();
  // Our intact plugin is written first, so the damaged file is the one thing wrong with the home.
  // For the plugin's own package.json it replaces the good file.
  ours(cursor.home);
  writeFiles(cursor.home, { [path]: '{"half":' });
  const before = cursor.picture();
  const found = await cursor.inspect();
  expect(found).toMatchObject({ detected: true, vextalInstalled, inspectionError: expect.stringMatching(error) });
  // A journal is named itself; of anything else, at least its folder.
  const damaged = join(cursor.home, path);
  // The paths begin with `.cursor` and no slash, so '/.' matches only a dot name further down. The
  // swap journal must be named exactly, whereas for `.cursor/extensions/extensions.json` the
  // folder `.cursor/extensions` will do too.
  expect(path.includes('/.') ? [damaged] : [damaged, dirname(damaged)]).toContain(found.attentionPath);
  // Planning must answer with a blocked plan and not throw, for an update as well as for a
  // removal.
  for (const action of ['update', 'uninstall'] as const) expect((await cursor.plan(action)).status).toBe('blocked');
  // Taken after the plans too, so neither the inspection nor the planning may repair or delete the
  // damaged file.
  expect(cursor.picture()).toEqual(before);
});

// The third column is what can be said without Cursor: false if nothing is left, true if something
// is, and null if a file cannot be parsed and so proves neither.
test.each<[string, Recipe, boolean | null, string]>([
  ['nothing', () => {}, false, 'no known Vextal integration state remains'],
  ['our plugin', ours, true, 'Restore Cursor and refresh'],
  ['an import', cached, true, 'Restore Cursor and refresh'],
  ['legacy wiring', (home) => writeLegacyCursor(home, { registered: false }), true, 'Restore Cursor and refresh'],
  [
    'a file that cannot be read',
    (home) => writeFiles(home, { '.cursor/mcp.json': '{ "vextal' }),
    null,
    'could not safely prove',
  ],
])('where Cursor is gone and has left %s', async (_, write, vextalInstalled, text) => {
  // The manager below is given a runner but no home, so the leftovers are written to the folder
  // that `homedir()` names.
  write(homedir());
  // Every command fails with ENOENT, as when the executable does not exist, so only the files can
  // tell what remains.
  const manager = testManager({ runner: async () => failureResult('', 'ENOENT') });
  const inspectionError = expect.stringContaining(text);
  expect(await inspect(manager, 'cursor')).toMatchObject({ detected: false, vextalInstalled, inspectionError });
  // Holds for each row, the empty home included: leftovers neither allow an install nor change the
  // reason for refusing it.
  expect((await manager.prepareInstallPlan('cursor')).blockedReason).toMatch(/^Cursor has not been detected/);
});
