/*
 * Saves the original bytes of a legacy snapshot in a folder of their own, with a manifest that
 * describes them. `contentsOf` first lays out the whole backup in memory, as a map from relative
 * path to contents, and the writer follows the map's insertion order. The tree and its parent are
 * flushed before the path is returned, and a failure on the way removes the folder again.
 */
import { dirname, join } from 'node:path';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { syncDirectoryTree } from '../../../files/durable-writes.ts';
import { describeBytes } from '../../../files/file-contents.ts';
import { manifestEntries } from '../../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../../files/home-paths.ts';
import { foldersAbove } from '../../recorded-tree.ts';
import type { AntigravityLegacySnapshot } from '../wiring/snapshot.ts';
import { BACKUP_ROOT } from './journal-place.ts';

const LABEL = 'Antigravity legacy backup';

/** Keeps every byte that the migration takes away, for good. Gives the folder; when it fails, there is none. */
export async function writeAntigravityLegacyBackup(snapshot: AntigravityLegacySnapshot): Promise<string> {
  const root = await resolveHomeDirectory(snapshot.realHome, BACKUP_ROOT, true, LABEL);
  const backup = join(root, `antigravity-legacy-${snapshot.id}`);
  const contents = contentsOf(snapshot);
  // Stands outside the `try`, so that a failure of this step never leads to removing a folder that
  // this call did not make.
  await makeFolder(backup);
  try {
    // Folders are derived from the file paths, and the set drops repeats: `home/x/a` and
    // `home/x/b` need `home/x` only once.
    for (const folder of new Set([...contents.keys()].flatMap(foldersAbove))) await makeFolder(join(backup, folder));
    for (const [path, bytes] of contents) await writeFlushedFile(join(backup, path), bytes);
    await syncDirectoryTree(backup, LABEL);
    // The backup's own name is an entry in its parent, which the flush of the tree below does not
    // cover.
    await flushFolder(dirname(backup));
    return backup;
  } catch (error) {
    await removeTree(backup).catch(() => {});
    throw error;
  }
}

/** The manifest comes last, so a backup that has one is whole. */
function contentsOf({ files, directories }: AntigravityLegacySnapshot): Map<string, Buffer | string> {
  const contents = new Map<string, Buffer | string>();
  for (const { relativeHomePath, original } of files) contents.set(`home/${relativeHomePath}`, original);
  for (const { relativeHomePath, files } of directories) {
    for (const { relativePath, original } of files) contents.set(`home/${relativeHomePath}/${relativePath}`, original);
  }
  // Describes originals only. A file with a `migrated` text is listed as `edit`, one without as
  // `remove`; files within a folder carry no action.
  const manifest = {
    schemaVersion: 1,
    createdAt: new Date().toISOString(),
    files: files.map(({ relativeHomePath, original, migrated }) => ({
      path: relativeHomePath,
      ...describeBytes(original),
      action: migrated ? 'edit' : 'remove',
    })),
    directories: directories.map(({ relativeHomePath, files }) => ({
      path: relativeHomePath,
      files: manifestEntries(files).map(({ relativePath, ...descriptor }) => ({ path: relativePath, ...descriptor })),
    })),
  };
  return contents.set('manifest.json', `${JSON.stringify(manifest, null, 2)}\n`);
}
