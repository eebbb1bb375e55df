/*
 * Runs the Cursor planners against a temporary arrangement of plugin folders, and checks refusals,
 * named paths, ready steps and what happens when things change between preview and apply. Recipes
 * write one kind of starting state each and are combined in order, so a later one can damage what
 * an earlier one wrote. Tests then ask for a plan or carry it out through the same helper.
 * Comparing pictures of the home before and after shows that a refusal leaves the files alone.
 */
import { cpSync, existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  CURSOR_PATHS,
  setBackendOwner,
  smallCursorPlugin,
  writeInstalledCursorPlugin,
  writeLegacyCursor,
  writeRetiredImport,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { expect, test } from 'vitest';
import { cursorInstalledTreeFingerprint } from '../../../auto-update/installed-cursor-tree.ts';
import { overlayablePlugin, quickCursor } from '../testing/quick-cursor.ts';

type Recipe = (home: string) => void;

/**
 * The release offered by default is 1.0.0, so 0.9.0 stands for outdated, 1.1.0 for newer than the
 * catalog and latest for a version that cannot be compared.
 */
const ours = (version: string) => (home: string) =>
  writeInstalledCursorPlugin(home, { files: smallCursorPlugin(version) });
/**
 * Lies in Cursor's own plugin cache, outside the folder we manage, and so counts as evidence of
 * another owner.
 */
const theirs: Recipe = (home) => writeFiles(`${home}/.cursor/plugins/cache/shop/vextal/1`, smallCursorPlugin('0.5.0'));
/**
 * Replaces just package.json. Over ours('1.0.0') it leaves a plugin whose files disagree about
 * their version, so it must come after that recipe.
 */
const olderPackage: Recipe = (home) =>
  writeFiles(join(home, CURSOR_PATHS.plugin), { 'package.json': smallCursorPlugin('0.9.0')['package.json']! });
const damaged: Recipe = (home) => rmSync(join(home, CURSOR_PATHS.plugin, 'package.json'));
/**
 * The two import recipes differ in whether Cursor confirms the import. Only the active one can
 * lead an update to the overlay planner.
 */
const inactive: Recipe = (home) => writeRetiredImport(home);
const active: Recipe = (home) => writeRetiredImport(home, { active: true });

// Each row gives the action, the recipes and a part of the expected reason. Pairs of rows show the
// routing: an update of 1.1.0 is refused as a downgrade both with and without an active import, by
// two different planners.
test.each<[IntegrationAction, Recipe[], string]>([
  ['install', [ours('0.9.0')], 'Install will not replace an existing owner'],
  ['install', [theirs], 'Cursor has existing Vextal ownership evidence'],
  ['install', [active], 'Cursor has a retired imported Vextal registration'],
  [
    'install',
    [(home) => writeFiles(home, { '.cursor/mcp.json': '{ "vextal' })],
    'could not safely prepare the Cursor migration',
  ],
  ['update', [], 'will not turn an update into an install'],
  ['update', [ours('0.9.0'), theirs], 'Cursor reports competing Vextal ownership evidence'],
  ['update', [ours('0.9.0'), inactive], 'Cursor has a retired imported Vextal registration'],
  ['update', [ours('latest')], 'has no safe semantic version'],
  ['update', [ours('1.1.0')], 'Update refused to downgrade it'],
  ['update', [ours('1.1.0'), active], 'Update refused to downgrade it'],
  ['update', [writeLegacyCursor, active], 'Uninstall that extension in Cursor'],
  ['update', [ours('1.0.0'), olderPackage, active], 'inconsistent native Cursor version metadata'],
  ['update', [active], 'The signed Cursor artifact is missing handoff components'],
  ['repair', [writeLegacyCursor], 'Repair is available only for an existing'],
  ['repair', [ours('0.9.0')], 'Use Update rather than Repair'],
  ['repair', [ours('1.1.0')], 'Repair refused to downgrade it'],
  ['uninstall', [], 'No Tarrowind-managed native Cursor plugin is installed'],
  ['uninstall', [theirs], "Cursor's marketplace or import system may own Vextal"],
  ['uninstall', [ours('1.0.0'), writeLegacyCursor], 'exact legacy VSIX vextal.vextal-cursor@1.4.0'],
  ['uninstall', [ours('1.0.0'), inactive], 'Cursor ownership is unresolved'],
  ['uninstall', [ours('1.0.0'), theirs, active], 'Cursor ownership is unresolved'],
  ['uninstall', [ours('latest')], 'not an exact Tarrowind-owned plugin with a safe version'],
  ['uninstall', [ours('1.0.0'), olderPackage], 'not an exact Tarrowind-owned plugin with a safe version'],
  ['uninstall', [ours('0.9.0'), active], 'does not exactly match the signed catalog artifact'],
])('refuses to %s (%#)', async (action, recipes, reason) => {
  const cursor = quickCursor();
  for (const write of recipes) write(cursor.home);
  // Taken after the recipes, so the comparison at the end covers only what planning itself did.
  const before = cursor.picture();
  const blockedReason = expect.stringContaining(reason);
  expect(await cursor.plan(action)).toMatchObject({ status: 'blocked', steps: [], blockedReason });
  expect(cursor.picture()).toEqual(before);
});

// The first two paths are looked up by prepareCursorPlan for another copy. The plugin without a
// usable version is different: there the refusal itself carries the path.
test.each<[string, IntegrationAction, Recipe[], string]>([
  ["a copy of Cursor's own", 'install', [theirs], '.cursor/plugins/cache/shop/vextal/1'],
  ['what is left of an import', 'install', [inactive], CURSOR_PATHS.cachedImport],
  ['a damaged plugin', 'uninstall', [ours('1.0.0'), damaged], CURSOR_PATHS.plugin],
  ['a plugin of no version', 'update', [ours('latest')], CURSOR_PATHS.plugin],
])('names %s that is in the way of an %s', async (_, action, recipes, path) => {
  const cursor = quickCursor();
  for (const write of recipes) write(cursor.home);
  expect((await cursor.plan(action)).attentionPath).toBe(join(cursor.home, path));
});

test("an outdated plugin beside Cursor's own import has to be updated before it can go", async () => {
  const cursor = quickCursor(overlayablePlugin('1.0.0'));
  writeInstalledCursorPlugin(cursor.home, { files: overlayablePlugin('0.9.0') });
  active(cursor.home);
  // Removal needs files that match the signed release, which 0.9.0 does not. The update in between
  // brings them to 1.0.0, and the same uninstall then goes through.
  expect((await cursor.plan('uninstall')).sentence).toBe('Update Vextal in Cursor first, then remove it.');
  expect((await cursor.carryOut('update')).error).toBeUndefined();
  expect((await cursor.carryOut('uninstall')).error).toBeUndefined();
});

test('an update of the same version is needless only while every file is the published one', async () => {
  const cursor = quickCursor();
  // Planned before anything is installed, to have the published fingerprint for comparison with
  // the tree that the install really writes.
  const { verifiedTargetTreeFingerprint } = await cursor.plan('install');
  expect((await cursor.carryOut('install')).error).toBeUndefined();
  expect(await cursorInstalledTreeFingerprint()).toBe(verifiedTargetTreeFingerprint);
  const installed = cursor.picture();
  const current = { status: 'blocked', installedArtifactMatchesTarget: true, verifiedTargetTreeFingerprint };
  expect(await cursor.plan('update')).toMatchObject(current);

  // One edited file at an unchanged version has to make an update ready again, and either action
  // must restore the exact picture of a fresh install.
  for (const action of ['update', 'repair'] as const) {
    writeFiles(join(cursor.home, CURSOR_PATHS.plugin), { 'dist/mcp-server.js': 'edited' });
    expect(await cursor.plan('update')).toMatchObject({ status: 'ready', installedArtifactMatchesTarget: false });
    expect((await cursor.carryOut(action)).error).toBeUndefined();
    expect(cursor.picture()).toEqual(installed);
  }
  // The plugin is intact again, but wiring of the extension is left behind. Those remaining legacy
  // steps alone keep a previewed update from being needless.
  writeLegacyCursor(cursor.home, { registered: false });
  expect((await cursor.plan('update')).status).toBe('ready');
});

test('the extension is migrated only by a plan that somebody previews, after all that can be undone', async () => {
  const cursor = quickCursor();
  writeLegacyCursor(cursor.home);
  // The order matters: the new plugin is in place before the old wiring goes, and Cursor is told
  // to uninstall the extension only after the steps that can be rolled back.
  expect((await cursor.plan('update')).steps.map(({ args }) => args[0])).toEqual([
    'install-verified-plugin',
    'backup-and-remove-owned-cursor-legacy',
    'migrate-native-cli-launcher',
    '--uninstall-extension',
    'quarantine-owned-cursor-extensions',
  ]);
  // The same state that gives a ready plan to a user is refused to maintenance, because the
  // extension is still registered.
  expect((await cursor.manager.prepareMaintenanceUpdatePlan('cursor')).blockedReason).toMatch(/^Periodic maintenance/);
});

test('an automatic update leaves legacy wiring to the user, also where the extension is no longer registered', async () => {
  const cursor = quickCursor();
  const unattended = () => cursor.manager.prepareMaintenanceUpdatePlan('cursor');
  // Unregistered, the extension escapes the first maintenance refusal. Only the later check of the
  // captured wiring can stop the plan, and that is the one tested here.
  writeLegacyCursor(cursor.home, { registered: false });
  ours('0.9.0')(cursor.home);
  expect((await cursor.plan('update')).status).toBe('ready');
  expect((await unattended()).blockedReason).toBe('Review the legacy integration migration in Tarrowind first.');
  // With the plugin at 1.0.0 and intact, maintenance reports it as current instead of asking for a
  // review again, although the wiring is still there.
  writeFiles(join(cursor.home, CURSOR_PATHS.plugin), smallCursorPlugin('1.0.0'));
  expect(await unattended()).toMatchObject({ status: 'blocked', installedArtifactMatchesTarget: true });
});

test('a plan that runs Cursor is void once Cursor is no longer the program that was previewed', async () => {
  const cursor = quickCursor();
  writeLegacyCursor(cursor.home);
  const plan = await cursor.plan('update');
  // The steps of the plan stay the same; only the program that would run them differs. The
  // registered extension is what makes this plan depend on it.
  await cursor.manager.setExecutableOverride('cursor', join(cursor.home, 'elsewhere'));
  await expect(cursor.manager.applyPlan(plan)).rejects.toThrow('no longer matches the native command allowlist');
  // The rejection must come before the first step, so not even the plugin folder may exist.
  expect(existsSync(join(cursor.home, CURSOR_PATHS.plugin))).toBe(false);
});

/**
 * Puts an identical copy in place of the plugin folder. Contents and version stay equal, so a
 * guard that compared only those would miss the exchange.
 */
const swapForCopy: Recipe = (home) => {
  const plugin = join(home, CURSOR_PATHS.plugin);
  renameSync(plugin, join(home, 'moved'));
  cpSync(join(home, 'moved'), plugin, { recursive: true });
};
/**
 * A lone brace is incomplete JSON, as a journal cut off while being written might be.
 */
const damageJournal: Recipe = (home) =>
  writeFiles(home, { '.cursor/vextal-tarrowind-backups/.cursor-tarrowind-transaction.json': '{' });

// The flag adds an active import, which sends an update through the overlay planner; without it
// the release planner is tested. Hence the same swapped folder is refused with two different
// messages.
test.each<[IntegrationAction, boolean, Recipe, string]>([
  ['update', false, theirs, 'refused to create a duplicate local plugin'],
  ['update', false, swapForCopy, 'plugin changed after preview'],
  ['update', true, swapForCopy, 'changed while Tarrowind prepared the Cursor update'],
  ['update', true, (home) => setBackendOwner(home, false), 'Cursor no longer confirms'],
  ['uninstall', false, theirs, 'ownership evidence appeared after the uninstall preview'],
  ['uninstall', false, writeLegacyCursor, 'appeared after the uninstall preview'],
  ['uninstall', false, damageJournal, 'Cursor transaction journal is invalid'],
  ['uninstall', true, (home) => setBackendOwner(home, false), 'left both owners untouched'],
])('what changes after the preview stops an %s (%#)', async (action, hasImport, change, reason) => {
  const cursor = quickCursor(overlayablePlugin('1.0.0'));
  // An update needs something older to replace, while an uninstall is only offered for files equal
  // to the release.
  writeInstalledCursorPlugin(cursor.home, { files: overlayablePlugin(action === 'update' ? '0.9.0' : '1.0.0') });
  if (hasImport) active(cursor.home);
  const plan = await cursor.plan(action);
  change(cursor.home);
  // Taken after the change, so that the change itself is not mistaken for an effect of applying
  // the plan.
  const before = cursor.picture();
  // A stopped plan may resolve with an error or reject. Both become text here, and a plan that
  // succeeds gives undefined, which fails the next check.
  const failure = await cursor.manager.applyPlan(plan).then(({ error }) => error, String);
  expect(failure).toContain(reason);
  expect(cursor.picture()).toEqual(before);
});
