/*
 * Runs the Cursor plugin install and its recovery on temporary homes and breaks in at chosen disk
 * effects. A test may change something just before an effect whose description matches a pattern,
 * kill the install there, or make the disk fail, and then compares what is left on disk with what
 * is expected. The first group looks at what an install returns and leaves behind, the second at
 * recovery after a kill. The last group goes through the effects one after another, with a plugin
 * of two files.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { CRASH_TEST_TIMEOUT, crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { CURSOR_PATHS, smallCursorPlugin } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { describe, expect, test } from 'vitest';
import { layOutRelease } from '../../../testing/crash-proof.ts';
import { pictureOfHome } from '../../../testing/home-picture.ts';
import { laidOutArtifact } from '../../../testing/quick-manager.ts';
import { killedBefore, meddling, withDiskError } from '../../testing/mishaps.ts';
import { type InstallChecks, installCursorLocalPlugin } from './install-plugin.ts';
import { recoverCursorManagedInstall } from './recover-install.ts';

const FILES = smallCursorPlugin('1.0.0');
const MANIFEST = '.cursor-plugin/plugin.json';
const JOURNAL = '.vextal.tarrowind-swap.json';
/**
 * Matches the effect that gives the manifest its name and so makes the plugin live. The payload is
 * in place by then.
 */
const LINKING_MANIFEST = /^link .*plugin\.json$/;
/**
 * Matches the removal of files from the stage, which starts after activation. A kill here leaves a
 * live plugin, its stage and the journal side by side.
 */
const CLEARING_STAGE = /^unlink .*\.vextal\.stage-/;
const pass = async () => {};

/**
 * The returned `id` is that of the outer transaction. It is part of the names given to folders
 * that are set aside, so tests can work out those names in advance.
 */
async function setUp(files = FILES) {
  const artifact = await laidOutArtifact('cursor', layOutRelease({ version: '1.0.0', files }));
  const home = temporaryFolder();
  const plugin = join(home, CURSOR_PATHS.plugin);
  const id = randomUUID();
  // Takes the home as an argument, so that one prepared artifact can be installed into many fresh
  // homes. Checks that a test does not override pass.
  const installIn = (home: string, checks: Partial<InstallChecks> = {}, assertUnchanged = pass) =>
    installCursorLocalPlugin(
      home,
      artifact,
      { id, destination: join(home, CURSOR_PATHS.plugin), assertUnchanged },
      { beforeStart: pass, beforeReserve: pass, beforeActivation: pass, beforeManifest: pass, ...checks },
    );
  const parent = dirname(plugin);
  const recover = () => recoverCursorManagedInstall(home, false);
  return {
    home,
    plugin,
    parent,
    id,
    installIn,
    // Uses the same home on each call, so a second install meets whatever the first one left.
    install: () => installIn(home),
    recover,
    names: () => readdirSync(parent),
  };
}

describe('an install', () => {
  test('shows the manifest only once all else is whole, and leaves a private plugin and nothing beside it', async () => {
    const { home, plugin, install, names } = await setUp();
    // Splits off the manifest; `payload` is what the folder should hold just before activation.
    const { [MANIFEST]: _, ...payload } = FILES;
    let seen: unknown;
    const result = await meddling(LINKING_MANIFEST, () => (seen = readFiles(plugin)), install);
    expect(result).toEqual({ exitCode: 0, stdout: `Installed verified native Cursor plugin at ${plugin}`, stderr: '' });
    expect(seen).toEqual(payload);
    expect(readFiles(plugin)).toEqual(FILES);
    expect(names()).toEqual(['vextal']);
    // Folders must have mode 700 and files 600, so only the owner can read them. The pattern is
    // tied to the start of the entry alone, and what follows the mode is not compared.
    for (const entry of Object.values(pictureOfHome(home))) expect(entry).toMatch(/^(folder 700|file 600)/);
  });

  test.each(['beforeStart', 'beforeReserve', 'beforeActivation', 'beforeManifest'])(
    'is undone when %s fails',
    async (check) => {
      const { home, installIn } = await setUp();
      // The computed key replaces one check, and the other three still pass.
      const result = await installIn(home, { [check]: () => Promise.reject(new Error('Cursor has changed')) });
      expect(result).toMatchObject({ exitCode: 1, stderr: 'Cursor has changed', errorCode: 'MANAGED_INSTALL_FAILED' });
      expect(readFiles(home)).toEqual({});
      // The picture lists folders too, so an empty folder left behind would fail here though the
      // line above passes.
      expect(pictureOfHome(home)).toEqual({});
    },
  );

  test('stops when the journal around it changes', async () => {
    const { home, plugin, installIn, names } = await setUp();
    // Starts to fail once `dist` stands in the plugin folder, which stops the install in the
    // middle of publishing. The undo must still clear everything, hence the empty list of names.
    const { stderr } = await installIn(home, {}, async () => {
      if (existsSync(join(plugin, 'dist'))) throw new Error('The outer journal changed');
    });
    expect([stderr, names()]).toEqual(['The outer journal changed', []]);
  });

  test('leaves a folder that was there, or came just before its own, even an empty one', async () => {
    const { plugin, install, names } = await setUp();
    // The test makes the folder just before the install tries to, so the install's own attempt
    // fails with EEXIST. Nothing was reserved, so the undo removes only the stage and the journal.
    const raced = await meddling(/^mkdir .*local\/vextal$/, () => mkdirSync(plugin), install);
    expect(raced.stderr).toBe(
      'A Cursor Vextal plugin appeared before the verified publish; Tarrowind left it unchanged',
    );
    // This time the folder is already there when staging begins, so the refusal comes earlier and
    // has another text.
    expect((await install()).stderr).toContain('appeared after the verified handoff began');
    expect(names()).toEqual(['vextal']);
  });

  test("never overwrites another's file, and keeps the folder that holds it", async () => {
    const { plugin, parent, id, install, names } = await setUp();
    // The foreign file arrives after the folder was reserved, so the folder is the install's own
    // but holds something it did not write. It is therefore renamed with everything in it, not
    // deleted.
    const { stderr } = await meddling(
      /^link .*package\.json$/,
      () => writeFiles(plugin, { 'package.json': 'mine' }),
      install,
    );
    expect(stderr).toBe('Cursor publish file appeared during exclusive publication: package.json');
    expect(names()).toEqual([`.vextal.tarrowind-rejected-${id}`]);
    expect(readFiles(join(parent, names()[0]!))['package.json']).toBe('mine');
  });

  test('writes nothing through a link on the way to its folder', async () => {
    const { home, install } = await setUp();
    const elsewhere = temporaryFolder();
    // A plugin path through `.cursor` would end up outside the home. The refusal has to come
    // before the first write, which the empty target folder proves.
    symlinkSync(elsewhere, join(home, '.cursor'));
    expect((await install()).stderr).toBe(`Cursor managed plugin ancestor is unsafe: ${join(home, '.cursor')}`);
    expect(readdirSync(elsewhere)).toEqual([]);
  });
});

describe('the recovery after a kill', () => {
  test('switches the plugin off before it deletes any file of it', async () => {
    const { plugin, install, recover, names } = await setUp();
    await killedBefore(CLEARING_STAGE, install);
    let wasLive: unknown;
    // Looks for the manifest when a plugin file is about to be deleted. It must be gone by then,
    // or Cursor could load a plugin with some files already deleted. If no such deletion came,
    // `wasLive` would stay undefined and the test would fail too.
    await meddling(/^unlink .*local\/vextal\//, () => (wasLive = existsSync(join(plugin, MANIFEST))), recover);
    expect([wasLive, names()]).toEqual([false, []]);
  });

  test('sets aside, switched off, a plugin and a stage that have gained a file', async () => {
    const { plugin, parent, id, install, recover, names } = await setUp();
    await killedBefore(CLEARING_STAGE, install);
    const stage = join(parent, names().find((name) => name.includes('stage'))!);
    // Both trees now hold a file that no journal recorded, so neither may be deleted.
    for (const tree of [plugin, stage]) writeFiles(tree, { 'dist/notes.txt': 'mine' });
    await recover();
    expect(names().sort()).toEqual(
      [`.vextal.tarrowind-rejected-${id}`, `.vextal.tarrowind-rejected-stage-${id}`].sort(),
    );
    // The added file survives while the manifest is gone, so the folder was switched off as well
    // as moved.
    const kept = readFiles(join(parent, `.vextal.tarrowind-rejected-${id}`));
    expect([kept['dist/notes.txt'], kept[MANIFEST]]).toEqual(['mine', undefined]);
  });

  // Each row gives words from the refusal, the effect before which the install is killed, and the
  // change made afterwards. In each case recovery must refuse and leave the files as they are.
  test.each<[string, RegExp, (plugin: string, id: string) => void]>([
    ['still has a live activation manifest', CLEARING_STAGE, (plugin) => writeFiles(plugin, { [MANIFEST]: 'edited' })],
    ['contains unjournaled data', /^mkdir .*local\/vextal$/, (plugin) => writeFiles(plugin, { notes: 'mine' })],
    [
      'reservation changed before recovery',
      /^create .*tarrowind-publish-/,
      (plugin, id) => writeFiles(dirname(plugin), { [`.vextal.tarrowind-publish-${id}`]: 'mine' }),
    ],
    [
      'changed while Tarrowind prepared',
      CLEARING_STAGE,
      (plugin) => {
        // The new folder has the same files as the old one but is another directory, so equal
        // contents alone must not satisfy the recovery.
        renameSync(plugin, `${plugin}-moved`);
        writeFiles(plugin, FILES);
      },
    ],
    ['recovery journal is invalid', CLEARING_STAGE, (plugin) => writeFiles(dirname(plugin), { [JOURNAL]: '{"sch' })],
  ])('changes nothing where it finds: %s', async (refusal, death, change) => {
    const { home, plugin, id, install, recover } = await setUp();
    await killedBefore(death, install);
    change(plugin, id);
    const before = readFiles(home);
    // The message must end with a colon and one path beneath the plugin's parent folder, so that
    // it says where to look.
    await expect(recover()).rejects.toThrow(new RegExp(`${refusal}.*: ${dirname(plugin)}/[^ ]+$`));
    expect(readFiles(home)).toEqual(before);
  });

  test('goes on when the disk has another device number since the restart', async () => {
    const { parent, install, recover, names } = await setUp();
    await killedBefore(LINKING_MANIFEST, install);
    const journal = join(parent, JOURNAL);
    // Rewrites each recorded device number and nothing else: `"device":41,` becomes
    // `"device":987654,`. Recovery then has to recognise its folders without relying on that
    // number.
    writeFileSync(journal, readFileSync(journal, 'utf8').replace(/"device":[^,}]+/g, '"device":987654'));
    await recover();
    expect(names()).toEqual([]);
  });
});

describe('wherever it is interrupted', { timeout: CRASH_TEST_TIMEOUT }, () => {
  // Two files keep the number of effects small, while `dist/cli` still covers nested folders.
  const TWO_FILES = { [MANIFEST]: FILES[MANIFEST]!, 'dist/cli/main.js': 'main' };

  test('by a failing disk, an install says so and leaves no plugin', async () => {
    const { installIn } = await setUp(TWO_FILES);
    // Round n fails effect n, each time in a fresh home. The loop ends when an install finishes
    // before its effect is reached and no result comes back; the bound of 100 catches a loop that
    // ends after trying too little.
    for (let effect = 0; ; effect++) {
      const home = temporaryFolder();
      const result = await withDiskError(effect, () => installIn(home));
      if (!result) return expect(effect).toBeGreaterThan(100);
      expect(result.stderr, `effect ${effect}`).toBe('The disk failed.');
      // Asked before the recovery below, so the install's own undo must have removed the plugin.
      // The recovery may still clear other remains.
      expect(existsSync(join(home, CURSOR_PATHS.plugin)), `effect ${effect}`).toBe(false);
      await recoverCursorManagedInstall(home, false);
      expect(pictureOfHome(home), `effect ${effect}`).toEqual({});
    }
  });

  test('by a kill, there is the whole plugin or none', async () => {
    const { installIn } = await setUp(TWO_FILES);
    // Serves as both the first run and the retry, so an install after a recovery must succeed
    // without any error text.
    const work = async (home: string) => expect((await installIn(home)).stderr).toBe('');
    const recover = (home: string) => recoverCursorManagedInstall(home, false);
    const outcomes = await crashAtEveryEffect({
      work,
      recover,
      retry: work,
      outcome: pictureOfHome,
      samplePairs: true,
    });
    // The two outcomes are the whole plugin and nothing. A third would mean that some kill left a
    // state in between.
    expect(outcomes).toHaveLength(2);
  });
});
