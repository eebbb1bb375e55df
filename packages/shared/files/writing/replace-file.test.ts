/*
 * Checks the replacement from three sides: the files and modes it leaves, the order of its effects
 * on the disk, and what survives when it is cut off at any of them. The effect watcher serves both
 * to record steps and to make a chosen one fail.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { crashAtEveryEffect } from '../../testing/crash-harness.ts';
import { readFiles, writeFiles } from '../../testing/folder-contents.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { watchEffects } from '../disk.ts';
import { userConfigPath } from '../user-config.ts';
import { replaceFile } from './replace-file.ts';

test('makes the file and its missing folders for their owner only', async () => {
  const path = userConfigPath('state.json');
  await replaceFile(path, 'new');
  expect(path.startsWith(homedir())).toBe(true);
  expect(await readFile(path, 'utf8')).toBe('new');
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect((await stat(dirname(path))).mode & 0o777).toBe(0o700);
});

test.each(['write', 'flush', 'rename'])('a failed %s leaves the old contents and nothing else', async (failing) => {
  const path = userConfigPath('state.json');
  await replaceFile(path, 'old');
  watchEffects(({ kind }) => {
    if (kind === failing) throw new Error('disk full');
  });
  // Flushing is on unless declined, so each of the three kinds does occur and can fail without an
  // option.
  await expect(replaceFile(path, 'new')).rejects.toThrow('disk full');
  expect(await readFile(path, 'utf8')).toBe('old');
  expect(await readdir(dirname(path))).toEqual(['state.json']);
});

// The first flush puts the contents on disk before the rename makes them visible; the last is the
// folder's, which makes the rename itself durable. `false` drops both.
test.each([
  [undefined, ['create', 'write', 'write', 'flush', 'rename', 'flush']],
  [false, ['create', 'write', 'write', 'rename']],
] as const)('with flush %s its effects are %j', async (flush, expected) => {
  const effects: string[] = [];
  const folder = temporaryFolder();
  watchEffects(({ kind }) => void effects.push(kind));
  await replaceFile(join(folder, 'state'), 'new', flush === undefined ? {} : { flush });
  expect(effects).toEqual(expected);
});

test('wherever it is killed, the file is the old or the new, and can be replaced again', async () => {
  const outcomes = await crashAtEveryEffect({
    prepare: (folder) => writeFiles(folder, { state: 'old' }),
    work: (folder) => replaceFile(join(folder, 'state'), 'new'),
    recover: async (folder) => replaceFile(join(folder, 'state'), await readFile(join(folder, 'state'))),
    // A killed process never reaches the `unlink` that tidies up, so a `.tmp` sibling may remain,
    // though the allowed outcomes name `state` alone.
    outcome: (folder) => readFiles(folder, /\.tmp$/),
    allowed: [{ state: 'old' }, { state: 'new' }],
  });
  // Both outcomes have to occur, which shows that the kills fell before the rename as well as
  // after it.
  expect(outcomes).toHaveLength(2);
});
