/*
 * Checks how a native release is staged and activated on a real file system. One small artifact
 * for Codex, built in memory, is shared by all the tests, and the folders they make are compared
 * with its texts. The tests follow the order of flush and rename, kill the work at each disk
 * effect, tamper with a staged release, and put a link or altered bytes in the way.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, relative } from 'node:path';
import { type Effect, watchEffects } from '@tarrowind/shared/files/disk.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { activateNativeRelease, stageNativeMarketplace } from './native-marketplace.ts';
import type { PreparedNativeArtifact } from './prepare-artifact.ts';

const ROOT = '.config/vextal/native-marketplaces/codex';
/**
 * The release folder's name is the version, a hyphen and the artifact's digest, so it must agree
 * with `artifact` below.
 */
const NAME = `1.0.0-${'a'.repeat(64)}`;
const TEXTS = { manifest: 'one', 'vextal/main.js': 'two' };
const artifact: PreparedNativeArtifact = {
  host: 'codex',
  version: '1.0.0',
  sha256: 'a'.repeat(64),
  files: Object.entries(TEXTS).map(([relativePath, text]) => ({
    relativePath,
    bytes: Buffer.from(text),
    sha256: sha256Hex(text),
  })),
  cleanup: async () => {},
};

test('a release is flushed whole before it gets its name, and never written twice', async () => {
  const effects: Effect[] = [];
  watchEffects((effect) => void effects.push(effect));
  const release = await stageNativeMarketplace(homedir(), artifact);
  expect([release, readFiles(release), readdirSync(dirname(release))]).toEqual([
    join(homedir(), ROOT, NAME),
    TEXTS,
    [NAME],
  ]);

  // The stage has a random name, so its path is taken from the first effect on it. The flushed
  // paths are then made relative to it, and the empty string in the expected list is the stage
  // folder itself.
  const stage = effects.find(({ path }) => basename(path).startsWith('.stage-'))!.path;
  const beforeRename = effects.slice(
    0,
    effects.findIndex(({ kind }) => kind === 'rename'),
  );
  const flushed = beforeRename.filter(({ kind }) => kind === 'flush').map(({ path }) => relative(stage, path));
  expect(flushed.sort()).toEqual(['', 'manifest', 'vextal', 'vextal/main.js']);

  // Emptied in place, because the watcher goes on pushing to this same array.
  effects.length = 0;
  await stageNativeMarketplace(homedir(), artifact);
  // Folder creation is left out of the comparison; any write, flush or rename would show that the
  // release was laid out a second time.
  expect(effects.filter(({ kind }) => kind !== 'mkdir')).toEqual([]);
});

test('wherever the app is killed, the pointer names a whole release or none', async () => {
  const whole = { [`${NAME}/manifest`]: 'one', [`${NAME}/vextal/main.js`]: 'two' };
  await crashAtEveryEffect({
    work: async (home) => {
      await stageNativeMarketplace(home, artifact);
      await activateNativeRelease(home, artifact);
    },
    // Leftovers of a killed run, named `.stage-` or `.active-`, are passed over, as nothing points
    // to them. What remains must be nothing, the whole release, or the whole release with its
    // pointer.
    outcome: (home) => (existsSync(join(home, ROOT)) ? readFiles(join(home, ROOT), /^\.(stage|active)-/) : {}),
    allowed: [{}, whole, { ...whole, 'active.json': `{"directory":"${NAME}"}` }],
  });
});

// `One` has the length of `one`, so only the digest tells them apart, and `vextal/extra` has the
// bytes of a known file under an unknown path.
test.each<[string, (release: string) => void]>([
  ['contents changed.', (release) => writeFiles(release, { manifest: 'One' })],
  ['contents changed.', (release) => writeFiles(release, { 'vextal/extra': 'two' })],
  ['is incomplete.', (release) => rmSync(join(release, 'manifest'))],
  ['contains a symbolic link.', (release) => symlinkSync('manifest', join(release, 'link'))],
])('a release whose folder was touched is neither mended nor activated: %s', async (refusal, touch) => {
  touch(await stageNativeMarketplace(homedir(), artifact));
  // Taken after the damage, so the last comparison shows that neither refused call repaired or
  // wrote anything.
  const before = readFiles(homedir());
  await expect(stageNativeMarketplace(homedir(), artifact)).rejects.toThrow(`Native marketplace ${refusal}`);
  await expect(activateNativeRelease(homedir(), artifact)).rejects.toThrow(`Native marketplace ${refusal}`);
  expect(readFiles(homedir())).toEqual(before);
});

test('nothing is staged through a link, nor from bytes that changed since they were verified', async () => {
  // Each file now holds `one` but keeps its old digest. `manifest` still matches and is written;
  // `vextal/main.js` fails, so a stage that is already partly filled has to be removed.
  const changed = { ...artifact, files: artifact.files.map((file) => ({ ...file, bytes: Buffer.from('one') })) };
  await expect(stageNativeMarketplace(homedir(), changed)).rejects.toThrow(
    'Prepared plugin changed after verification.',
  );
  expect(readdirSync(join(homedir(), ROOT))).toEqual([]);

  const [home, elsewhere] = [temporaryFolder(), temporaryFolder()];
  mkdirSync(join(home, '.config'));
  // The link replaces a folder in the middle of the path, so whatever was created below it would
  // land in `elsewhere`.
  symlinkSync(elsewhere, join(home, '.config', 'vextal'));
  await expect(stageNativeMarketplace(home, artifact)).rejects.toThrow('Unsafe native marketplace directory.');
  expect(readdirSync(elsewhere)).toEqual([]);
});
