/*
 * Removes one small tree on a real disk and checks what is left beside it.
 */
import { readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { readFiles, writeFiles } from '../../testing/folder-contents.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { removeTree } from './remove-tree.ts';

test('removes a tree, also twice at once, but nothing that it links to', async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { 'tree/a/b': '', 'tree/c': '', 'kept/file': 'mine' });
  symlinkSync('../kept', join(folder, 'tree/link'));
  // Either call may find an entry already taken by the other; ENOENT is swallowed at each level,
  // so both still resolve.
  await Promise.all([removeTree(join(folder, 'tree')), removeTree(join(folder, 'tree'))]);
  expect(readdirSync(folder)).toEqual(['kept']);
  expect(readFiles(folder)).toEqual({ 'kept/file': 'mine' });
});
