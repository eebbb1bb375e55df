/*
 * With every directory entry made to claim that it is a link, the tree must still tell files,
 * folders and true links apart by asking the file system.
 */
import { Dirent, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderWith } from '../testing/scan-files.ts';
import { FolderTree } from './folder-tree.ts';

test('files and folders that Windows lists as links, since OneDrive keeps them, are what they are', () => {
  const root = folderWith({ 'package.json': '{}', 'src/page.ts': '' });
  symlinkSync('src', join(root, 'linked'));
  // The spies must be in place before the tree is made, since its constructor lists the root at
  // once.
  for (const kind of ['isFile', 'isDirectory', 'isSymbolicLink'] as const) {
    vi.spyOn(Dirent.prototype, kind).mockReturnValue(kind === 'isSymbolicLink');
  }
  expect(Object.fromEntries(new FolderTree(root).entries(''))).toEqual({
    'package.json': 'file',
    src: 'folder',
    linked: 'linked folder',
  });
});
