/** Makes a published tree last through a power cut, before its last other copy is given up. */

import { dirname, join } from 'node:path';
import { flushFolder } from '@tarrowind/shared/files/disk.ts';
import { syncDirectoryTree, syncFile } from '../../../files/durable-writes.ts';
import { assertDirectoryIdentity } from '../../../files/entry-identity.ts';
import { verifyCursorTree } from '../../prepared-tree.ts';
import type { RecordedTree } from '../../recorded-tree.ts';

const LABEL = 'Cursor publish destination';

export async function syncPublishedDirectories({ root, identity }: RecordedTree): Promise<void> {
  await assertDirectoryIdentity(root, identity, LABEL);
  await syncDirectoryTree(root, 'Cursor publish');
  await flushFolder(dirname(root));
  await assertDirectoryIdentity(root, identity, LABEL);
}

/** Passes only if the tree is whole, and all of it is on the disk. */
export async function sealPublishedTree(tree: RecordedTree): Promise<void> {
  // The folders come first: their walk refuses a link before any file is opened through one.
  await syncPublishedDirectories(tree);
  for (const { relativePath } of tree.files) await syncFile(join(tree.root, relativePath));
  await verifyCursorTree(tree.root, tree.files);
  await assertDirectoryIdentity(tree.root, tree.identity, LABEL);
}
