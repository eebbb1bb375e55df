/*
 * Runs the removal of a Cursor plugin and its recovery on real files in temporary homes, and
 * breaks into them at chosen disk effects. An effect is picked by a pattern over its text, such as
 * `link` and a path, and there the run is killed, meddled with or given a disk error. Most tests
 * take a picture of the home's files first and compare it with the end state, where the plugin is
 * either wholly archived or wholly back. The first group covers the removal itself, the second the
 * recovery from a journal that an interrupted run left behind.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { CRASH_TEST_TIMEOUT } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import {
  CURSOR_PATHS,
  smallCursorPlugin,
  writeInstalledCursorPlugin,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { describe, expect, test } from 'vitest';
import { pictureOfHome } from '../../../testing/home-picture.ts';
import { killedBefore, meddling, withDiskError } from '../../testing/mishaps.ts';
import { archivePaths, JOURNAL_PATH } from './journal.ts';
import { captureCursorUninstallPreview } from './preview.ts';
import { recoverCursorUninstallTransaction } from './recover.ts';
import { uninstallCursorLocalPlugin } from './remove-plugin.ts';

const FILES = smallCursorPlugin('0.9.0');
const MANIFEST = '.cursor-plugin/plugin.json';
/**
 * The manifest is what makes the plugin live, so this effect marks the moment just before a
 * restored folder is switched on.
 */
const LINKING_MANIFEST = /^link .*plugin\.json$/;
/**
 * By this effect the outcome is settled, and only the journal is left to delete. It occurs both in
 * a removal and in a recovery.
 */
const REMOVING_JOURNAL = /^unlink .*\/\.cursor-tarrowind-uninstall\.json$/;

/**
 * `change` runs before the preview is captured, so what it writes belongs to what the user agreed
 * to. A test that wants a change after the preview writes to the home once this has returned.
 */
async function setUp(change?: (home: string) => void) {
  const home = temporaryFolder();
  const plugin = join(home, CURSOR_PATHS.plugin);
  writeInstalledCursorPlugin(home);
  change?.(home);
  const preview = await captureCursorUninstallPreview(home, plugin, '0.9.0');
  const remove = (assertSoleOwner = async () => {}) => uninstallCursorLocalPlugin(home, preview, assertSoleOwner);
  const recover = () => recoverCursorUninstallTransaction(home);
  // The archive's path follows from the preview's id, so tests know it before anything has been
  // moved.
  return { home, plugin, id: preview.id, archive: join(home, archivePaths(preview.id).root), remove, recover };
}

/** A home in which plugin and launcher are in the archive, and the removal was killed before it was committed. */
async function setUpInterrupted() {
  // `before` is read ahead of the removal, so it shows the home that a recovery has to bring back.
  const scene = await setUp();
  const before = readFiles(scene.home);
  await killedBefore(/^flush .*\.local\/bin$/, scene.remove);
  return { ...scene, before };
}

describe('a removal', () => {
  test('moves plugin and launcher into an archive, and leaves nothing else', async () => {
    const { home, archive, remove } = await setUp();
    const launcher = readFileSync(join(home, CURSOR_PATHS.launcher), 'utf8');
    expect((await remove()).stdout).toBe(
      `Uninstalled Tarrowind-managed Cursor Vextal 0.9.0; reversible archive: ${archive}`,
    );
    expect(readFiles(join(archive, 'plugin'))).toEqual(FILES);
    expect(readFiles(join(archive, 'launcher'))).toEqual({ vextal: launcher });
    // The pattern leaves the archive out of the reading, so a journal or a temporary file left
    // elsewhere would show up here.
    expect(readFiles(home, /cursor-native-uninstall-/)).toEqual({});
  });

  test('keeps every byte in its archive when it is killed once committed', async () => {
    const { home, archive, remove, recover } = await setUp();
    const launcher = readFiles(home)[CURSOR_PATHS.launcher];
    // The journal already says committed at this point, so the recovery must only delete it and
    // may not bring the plugin back.
    await killedBefore(REMOVING_JOURNAL, remove);
    await recover();
    expect(readFiles(join(archive, 'plugin'))).toEqual(FILES);
    expect(readFiles(join(archive, 'launcher'))).toEqual({ vextal: launcher });
    expect(readFiles(home, /cursor-native-uninstall-/)).toEqual({});
  });

  test('leaves its archive to the user as soon as it is committed', async () => {
    const { home, archive, remove, recover } = await setUp();
    await killedBefore(REMOVING_JOURNAL, remove);
    // A recovery that still checked or restored the archive would fail on the missing plugin. Only
    // the archived launcher may be left at the end, and the journal must be gone.
    rmSync(join(archive, 'plugin'), { recursive: true });
    await recover();
    expect(Object.keys(readFiles(home))).toEqual([relative(home, join(archive, 'launcher/vextal'))]);
  });

  test("leaves a launcher that is the user's own", async () => {
    const own = { [CURSOR_PATHS.launcher]: '#!/bin/sh\n' };
    // The foreign script is in place before the preview, which then records no launcher. That is
    // why the removal succeeds and its archive holds `plugin` alone.
    const { home, archive, remove } = await setUp((home) => writeFiles(home, own));
    expect((await remove()).exitCode).toBe(0);
    expect(readdirSync(archive)).toEqual(['plugin']);
    expect(readFiles(home, /cursor-native-uninstall-/)).toEqual(own);
  });

  test.each([
    ['selected for uninstall tree changed', `${CURSOR_PATHS.plugin}/notes`],
    ['launcher changed after preview', CURSOR_PATHS.launcher],
  ])('moves nothing when it finds: %s', async (refusal, path) => {
    const { home, remove } = await setUp();
    // Written after the preview: one row adds a file to the plugin, the other replaces the
    // launcher's text. Both must be noticed before the first move.
    writeFiles(home, { [path]: 'mine' });
    const before = readFiles(home);
    expect(await remove()).toMatchObject({
      stderr: expect.stringContaining(refusal),
      errorCode: 'MANAGED_UNINSTALL_FAILED',
    });
    expect(readFiles(home)).toEqual(before);
  });

  // The removal asks for the sole owner several times as it goes. Each row lets the question pass
  // until the given look and throws there, so a refusal early and late must both end with the same
  // files and no archive.
  test.each([1, 2, 3, 4])('is taken back when another owner shows at look %i, empty folders or not', async (look) => {
    const { home, archive, remove } = await setUp((home) => {
      // An empty folder and a file of zero bytes are easy to lose on the way out and back, so the
      // plugin has one of each.
      mkdirSync(join(home, CURSOR_PATHS.plugin, 'cache'));
      writeFiles(join(home, CURSOR_PATHS.plugin), { 'empty.log': '' });
    });
    const before = readFiles(home);
    let looks = 0;
    const { stderr } = await remove(async () => {
      if (++looks === look) throw new Error('Another owner');
    });
    expect([stderr, readFiles(home), existsSync(archive)]).toEqual(['Another owner', before, false]);
  });

  test('says that Cursor is still at work when it brings the plugin back', async () => {
    const { home, remove } = await setUp();
    // Plays a Cursor that writes the manifest again while the launcher is being moved, when the
    // plugin's folder has already gone to the archive.
    const bringBack = () => writeFiles(home, { [`${CURSOR_PATHS.plugin}/${MANIFEST}`]: '{}' });
    const result = await meddling(/^flush .*\.local\/bin$/, bringBack, remove);
    expect(result).toHaveProperty('sentence', agentFailures.cursor.stillActive);
  });

  test('is whole or taken back wherever the disk fails', { timeout: CRASH_TEST_TIMEOUT }, async () => {
    // Each round starts from a new home and lets the disk fail one effect later: the first, then
    // the second, and so on. The loop ends when the removal finishes without reaching the chosen
    // effect.
    for (let effect = 0; ; effect++) {
      const { home, remove, recover } = await setUp();
      const before = pictureOfHome(home);
      const result = await withDiskError(effect, () => remove());
      // Keeps the test from passing with hardly a failure tried, should the removal end after a
      // few effects.
      if (!result) return expect(effect).toBeGreaterThan(50);
      await recover();
      // Judged after the recovery: if nothing is left outside the archive, the removal held, and
      // then it must not have reported an error. Otherwise it must have reported the disk's
      // failure.
      const isRemoved = Object.keys(readFiles(home, /cursor-native-uninstall-/)).length === 0;
      expect(result.stderr, `effect ${effect}`).toBe(isRemoved ? '' : 'The disk failed.');
      if (!isRemoved) expect(pictureOfHome(home), `effect ${effect}`).toEqual(before);
    }
  });
});

describe('the way back', () => {
  test('needs no right to write to files that never moved', async () => {
    const { home, remove, recover } = await setUp();
    const before = readFiles(home);
    // Stops ahead of the first rename, so plugin and launcher still stand where they were and only
    // the journal has to be settled.
    await killedBefore(/^rename /, remove);
    // Throws on an effect whose path is one of the original files, as a home without write
    // permission would.
    watchEffects(({ path }) => {
      if (relative(home, path) in before) throw new Error(`Read-only: ${path}`);
    });
    // `finally` passes no arguments, so watchEffects is called without a watcher, whether the
    // recovery passed or failed.
    await recover().finally(watchEffects);
    expect(readFiles(home)).toEqual(before);
  });

  test('switches a plugin off that has lost a file, and on again last', async () => {
    const { home, plugin, before, recover } = await setUpInterrupted();
    // The first recovery is stopped as it creates a temporary file. The next one therefore finds a
    // plugin folder that is partly restored, from which a file is then taken.
    await killedBefore(/^create .*tarrowind-restore-/, recover);
    rmSync(join(plugin, 'dist/mcp-server.js'));
    // Stays undefined if the link is not reached, so the `false` expected below also proves that
    // the lost file was linked again.
    let wasLive: unknown;
    await meddling(/^link .*mcp-server\.js$/, () => (wasLive = existsSync(join(plugin, MANIFEST))), recover);
    expect([wasLive, readFiles(home)]).toEqual([false, before]);
  });

  test.each([
    [
      'after a kill',
      (recover: () => Promise<void>, add: () => void) =>
        killedBefore(LINKING_MANIFEST, recover).then(add).then(recover),
    ],
    ['under its hands', (recover: () => Promise<void>, add: () => void) => meddling(LINKING_MANIFEST, add, recover)],
  ])('sets a folder aside that gains a file %s, and begins anew', async (_, interrupt) => {
    // In both rows the added file is there before the manifest is linked: once between two runs,
    // once within a single run. The attempt must fail and announce a retry, and the next one must
    // succeed.
    const { home, plugin, id, before, recover } = await setUpInterrupted();
    await expect(interrupt(recover, () => writeFiles(plugin, { notes: 'mine' }))).rejects.toThrow(
      'will retry from its',
    );
    await recover();
    expect(readFiles(home, /rejected/)).toEqual(before);
    // The folder set aside lies beside the plugin under a name with the removal's id. It keeps the
    // user's file but has no manifest, so it was not live.
    const kept = readFiles(join(dirname(plugin), `.vextal.tarrowind-rejected-uninstall-${id}`));
    expect([kept.notes, kept[MANIFEST]]).toEqual(['mine', undefined]);
  });

  test.each([
    ['plugin appeared during uninstall recovery', `${CURSOR_PATHS.plugin}/notes`, CURSOR_PATHS.plugin],
    ['destination is not Tarrowind-owned', CURSOR_PATHS.launcher, CURSOR_PATHS.launcher],
  ])('keeps the archive and names the path while it finds: %s', async (refusal, file, obstacle) => {
    const { home, archive, before, recover } = await setUpInterrupted();
    writeFiles(home, { [file]: 'mine' });
    // The `$` asks for the obstacle's path at the very end of the message. For a file inside the
    // plugin that is the plugin's folder, not the file.
    await expect(recover()).rejects.toThrow(new RegExp(`${refusal}.*: ${join(home, obstacle)}$`));
    expect([readFiles(home)[file], readFiles(join(archive, 'plugin'))]).toEqual(['mine', FILES]);
    // Once the user has cleared the obstacle, the same journal and archive must still be enough
    // for a full recovery.
    rmSync(join(home, obstacle), { recursive: true });
    await recover();
    expect(readFiles(home)).toEqual(before);
  });

  test('is at its end once the archive is gone, whatever is added to the plugin after that', async () => {
    const { home, plugin, before, recover } = await setUpInterrupted();
    // The recovery deletes the archive before the journal, so this kill leaves a journal without
    // an archive. The next run must not take the added file for a damaged restore.
    await killedBefore(REMOVING_JOURNAL, recover);
    writeFiles(plugin, { notes: 'mine' });
    await recover();
    expect(readFiles(home)).toEqual({ ...before, [`${CURSOR_PATHS.plugin}/notes`]: 'mine' });
  });

  test.each([
    ['neither its plugin nor', 'plugin'],
    ['neither its launcher nor', 'launcher/vextal'],
  ])('names its journal, the only way out, when it has %s an archive', async (refusal, lost) => {
    const { home, archive, recover } = await setUpInterrupted();
    const journal = JSON.parse(readFileSync(join(home, JOURNAL_PATH), 'utf8'));
    // Sets the phase by hand, so that the journal claims both moves were made, and then one of the
    // two copies is deleted. With neither an original nor a copy, the error must lead to the
    // journal itself.
    writeFileSync(join(home, JOURNAL_PATH), JSON.stringify({ ...journal, phase: 'launcher-archived' }));
    rmSync(join(archive, lost), { recursive: true });
    await expect(recover()).rejects.toThrow(new RegExp(`${refusal}.*: ${join(home, JOURNAL_PATH)}$`));
  });

  test('never deletes a file that was put into the archive', async () => {
    const { archive, recover } = await setUpInterrupted();
    writeFiles(archive, { notes: 'mine' });
    // The message comes from the layout check that precedes the deletion, with the archive's path
    // added by the rollback.
    await expect(recover()).rejects.toThrow(`rollback archive contains unexpected data: ${archive}`);
    expect(readFiles(archive).notes).toBe('mine');
  });

  // Each row's fields are laid over a valid journal, so one rule at a time is broken. The first
  // adds a key that the schema does not know, and the fourth gives a file path that climbs out of
  // the plugin with `..`.
  test.each<[string, (journal: { launcher: object }) => object]>([
    ['an invalid schema', () => ({ more: 1 })],
    ['invalid metadata', () => ({ pluginRelativeHome: 'Documents' })],
    ['an unsafe plugin archive', () => ({ pluginArchiveRelativeHome: 'Documents' })],
    ['unsafe uninstall plugin tree', () => ({ pluginFiles: [{ relativePath: '../a', size: 1, sha256: '' }] })],
    [
      'inconsistent restore metadata',
      () => ({ phase: 'committed', pluginRestore: { identity: null, manifestIdentity: null } }),
    ],
    ['an unsafe launcher archive', ({ launcher }) => ({ launcher: { ...launcher, sourceRelativeHome: '.profile' } })],
    [
      'an unrecognized launcher',
      ({ launcher }) => ({ launcher: { ...launcher, descriptor: { size: 1, sha256: 'a'.repeat(64) } } }),
    ],
  ])('touches nothing by a journal that has %s', async (refusal, change) => {
    const { home, recover } = await setUpInterrupted();
    const journal = JSON.parse(readFileSync(join(home, JOURNAL_PATH), 'utf8'));
    writeFileSync(join(home, JOURNAL_PATH), JSON.stringify({ ...journal, ...change(journal) }));
    // Read after the journal was changed, so the refused journal must also stay exactly as it is.
    const before = readFiles(home);
    await expect(recover()).rejects.toThrow(`has ${refusal}`);
    expect(readFiles(home)).toEqual(before);
  });
});
