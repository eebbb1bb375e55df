/** A plugin's folder as it was at the preview, and the private copy of it that makes a change reversible. */
import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { syncDirectoryTree } from './durable-writes.ts';
import { assertDirectoryIdentity, assertPathAbsent, type FileIdentity } from './entry-identity.ts';
import { assertTreeMatches, type TreeSnapshotEntry } from './file-trees.ts';
import { isSafeRelativePath, resolveHomeDirectory } from './home-paths.ts';

export interface PluginTreeSnapshot {
  id: string;
  realHome: string;
  pluginPath: string;
  pluginIdentity: FileIdentity;
  files: TreeSnapshotEntry[];
}

/** Passes only if the very same folder still holds exactly the same files. */
export async function assertPinnedPluginTree(tree: PluginTreeSnapshot, label: string): Promise<void> {
  if ((await realpath(tree.realHome)) !== tree.realHome || !isSameOrInside(tree.pluginPath, tree.realHome)) {
    throw new Error(`${label} escaped the user home`);
  }
  await assertDirectoryIdentity(tree.pluginPath, tree.pluginIdentity, label);
  await assertTreeMatches(tree.pluginPath, tree.files, label);
  await assertDirectoryIdentity(tree.pluginPath, tree.pluginIdentity, label);
}

/** `archiveFiles` for a pinned tree, which must still be as it was. */
export async function archiveNativePlugin(
  tree: PluginTreeSnapshot,
  parentSegments: readonly string[],
  name: string,
  label: string,
): Promise<string> {
  await assertPinnedPluginTree(tree, label);
  return archiveFiles(tree, parentSegments, name, label);
}

/**
 * Copies files to `plugin` in a new folder below the home, and gives that folder. When this returns, the copy is
 * verified and flushed, so the originals may go; when it fails, nothing of the copy is left.
 */
export async function archiveFiles(
  { realHome, files }: Pick<PluginTreeSnapshot, 'realHome' | 'files'>,
  parentSegments: readonly string[],
  name: string,
  label: string,
): Promise<string> {
  const parent = await resolveHomeDirectory(realHome, parentSegments, true, label);
  const archive = join(parent, name);
  await assertPathAbsent(archive, label);
  await makeFolder(archive);
  try {
    await writeCopy(join(archive, 'plugin'), files, label);
    await syncDirectoryTree(archive, label);
    await flushFolder(parent);
    return archive;
  } catch (error) {
    await removeTree(archive).catch(() => {});
    throw error;
  }
}

async function writeCopy(root: string, files: readonly TreeSnapshotEntry[], label: string): Promise<void> {
  await makeFolder(root);
  const made = new Set([root]);
  for (const { relativePath, original } of files) {
    if (!isSafeRelativePath(relativePath)) throw new Error(`${label} contains an unsafe relative path`);
    const path = join(root, relativePath);
    if (!isSameOrInside(path, root)) throw new Error(`${label} escaped its private archive`);
    if (!made.has(dirname(path))) await ensureFolder(dirname(path));
    made.add(dirname(path));
    await writeFlushedFile(path, original);
  }
  await assertTreeMatches(root, files, label);
}
