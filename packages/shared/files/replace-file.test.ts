/*
 * Checks a file replacement by what it leaves on disk: contents, permission bits and the folder's
 * listing.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { watchEffects } from './disk.ts';
import { replaceFile } from './replace-file.ts';
import { userConfigPath } from './user-config.ts';

test('makes the file and its missing folders for their owner only', async () => {
  const path = userConfigPath('state.json');
  await replaceFile(path, 'new');
  expect(path.startsWith(homedir())).toBe(true);
  expect(await readFile(path, 'utf8')).toBe('new');
  // The mask drops the file type, which `stat` reports in the same number.
  expect((await stat(path)).mode & 0o777).toBe(0o600);
  expect((await stat(dirname(path))).mode & 0o777).toBe(0o700);
});

test.each(['write', 'flush', 'rename'])('a failed %s leaves the old contents and nothing else', async (failing) => {
  const path = userConfigPath('state.json');
  await replaceFile(path, 'old');
  // Set only after the first replacement, so that `old` is in place before anything fails.
  watchEffects(({ kind }) => {
    if (kind === failing) throw new Error('disk full');
  });
  await expect(replaceFile(path, 'new', { flush: true })).rejects.toThrow('disk full');
  expect(await readFile(path, 'utf8')).toBe('old');
  // The full listing is compared, so a temporary file left behind under whatever name would show
  // up here.
  expect(await readdir(dirname(path))).toEqual(['state.json']);
});
