/*
 * Checks that a prepared plugin passes as it was laid out, and is refused once its description or
 * its files differ. Each test lays out a fresh Antigravity artifact, then alters a copy of the
 * object or the folder on disk. The validators look at the object alone and throw at once, while
 * the tree check and the staging read the disk and reject.
 */
import { readdirSync, renameSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { layOutRelease } from '../testing/crash-proof.ts';
import { laidOutArtifact } from '../testing/quick-manager.ts';
import { assertPreparedAntigravityTree, validateAntigravityArtifact, validateCursorArtifact } from './prepared-tree.ts';
import { stageArtifact } from './stage-copy.ts';

const prepare = () =>
  laidOutArtifact('antigravity', layOutRelease({ version: '1.0.0', files: { 'plugin.json': '{}', 'dist/a.js': 'a' } }));

test('refuses an artifact of another agent, another command, or with a file outside its folder', async () => {
  const artifact = await prepare();
  // The two paths agree, since `../a` from the plugin's folder is `a` in the folder above it. That
  // leaves the check of the relative path to refuse the file.
  const outside = { ...artifact.files[0]!, relativePath: '../a', absolutePath: join(artifact.directory, 'a') };
  await assertPreparedAntigravityTree(artifact);
  expect(() => validateCursorArtifact(artifact)).toThrow('Cursor artifact preparer returned an invalid operation');
  expect(() => validateAntigravityArtifact({ ...artifact, args: ['plugin', 'install', '/'] })).toThrow('operation');
  expect(() => validateAntigravityArtifact({ ...artifact, files: [outside] })).toThrow('an invalid file');
});

// The second case puts one byte in place of another, so names and sizes still match and only the
// hash can tell.
test.each<[string, (root: string) => void]>([
  ['plugin tree changed before install', (root) => writeFiles(root, { 'dist/b.js': 'b' })],
  ['SHA-256 changed before install', (root) => writeFiles(root, { 'dist/a.js': 'b' })],
  [
    'contains a symlink',
    (root) => {
      // The moved folder keeps its bytes and the link keeps the old paths working, so the link
      // itself has to be noticed.
      renameSync(join(root, 'dist'), `${root}-dist`);
      symlinkSync(`${root}-dist`, join(root, 'dist'));
    },
  ],
])('notices a change since the download: %s', async (refusal, change) => {
  const artifact = await prepare();
  change(artifact.pluginDirectory);
  await expect(assertPreparedAntigravityTree(artifact)).rejects.toThrow(refusal);
});

test('leaves no stage of an artifact that has changed', async () => {
  const [artifact, parent] = [await prepare(), temporaryFolder()];
  writeFiles(artifact.pluginDirectory, { 'dist/a.js': 'b' });
  // The copy is verified only after it was written, so the empty parent below shows that the stage
  // was removed again.
  await expect(stageArtifact(artifact, parent)).rejects.toThrow('SHA-256 changed');
  expect(readdirSync(parent)).toEqual([]);
});
