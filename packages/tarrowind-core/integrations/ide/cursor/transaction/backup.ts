/** A copy of every old byte, made before anything changes and never deleted. */

import { dirname, join } from 'node:path';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { syncDirectoryTree, writeNewPrivateFile } from '../../../files/durable-writes.ts';
import { assertDirectoryIdentity, readDirectoryIdentity } from '../../../files/entry-identity.ts';
import { describeBytes, verifyFileDescriptor } from '../../../files/file-contents.ts';
import { manifestEntries } from '../../../files/file-trees.ts';
import { namePath } from '../../../files/path-failure.ts';
import type { CursorLegacySnapshot } from '../legacy/snapshot.ts';
import { backupFolderOf, type CursorLegacyMutation } from './journal.ts';
import { has, verifyHomeTree } from './moves.ts';

const LABEL = 'Cursor legacy backup';

/** Into Cursor's backups folder, which must be there. */
export async function writeCursorLegacyBackup({ id, realHome, files, directories }: CursorLegacySnapshot) {
  // The folder name comes from the snapshot's id, the same id that the journal uses to work out
  // where each copy lies.
  const root = join(realHome, backupFolderOf(id));
  await makeFolder(root);
  // Taken as soon as the folder exists and compared again at the end, so a folder swapped during
  // the writing is noticed.
  const identity = await readDirectoryIdentity(root, LABEL);
  // Copies keep their path below `home`, which is where `mutationPaths` expects them:
  // `.cursor/mcp.json` goes to `home/.cursor/mcp.json` in the backup folder.
  for (const file of files) await writeNewPrivateFile(join(root, 'home', file.relativeHomePath), file.original);
  for (const directory of directories) {
    for (const { relativePath, original } of directory.files) {
      await writeNewPrivateFile(join(root, 'home', directory.relativeHomePath, relativePath), original);
    }
  }
  const manifest = {
    schemaVersion: 1,
    createdAt: new Date().toISOString(),
    files: files.map(({ relativeHomePath: path, role, mode, original }) => ({
      path,
      role,
      mode,
      ...describeBytes(original),
    })),
    directories: directories.map(({ relativeHomePath: path, version, files }) => ({
      path,
      version,
      files: manifestEntries(files),
    })),
  };
  // Written after all copies, so a backup folder that has a manifest also had each of its copies
  // written.
  await writeNewPrivateFile(join(root, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  // The contents are synced before the parent's entry for the folder is flushed below. Only after
  // both does the caller go on to write a journal that relies on this backup.
  await syncDirectoryTree(root, LABEL);
  await assertDirectoryIdentity(root, identity, LABEL);
  await flushFolder(dirname(root));
}

/**
 * Checks one copy against what the journal recorded: a directory by its whole file list, a file by
 * its descriptor. It throws on any mismatch and changes nothing.
 */
export async function verifyLegacyBackupEntry(realHome: string, mutation: CursorLegacyMutation): Promise<void> {
  const path = mutation.backupRelativeHome;
  const copy = join(realHome, path);
  if (mutation.kind === 'directory') {
    await verifyHomeTree(realHome, path, mutation.originalTree, 'Cursor legacy extension backup').catch(namePath(copy));
    return;
  }
  // Asked first so that a missing copy gets its own message instead of a failed read.
  if (!(await has(realHome, path, 'file', LABEL))) throw new Error(`${LABEL} is missing: ${copy}`);
  await verifyFileDescriptor(copy, mutation.originalFile, LABEL).catch(namePath(copy));
}
