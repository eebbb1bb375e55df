/** Proves a removal's archive, and deletes it once all that it held is back in place. */

import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { flushFolder, removeFolder, unlink } from '@tarrowind/shared/files/disk.ts';
import { assertDirectoryIdentity, assertEntryUnchanged, identityOf } from '../../../files/entry-identity.ts';
import { verifyFileDescriptor } from '../../../files/file-contents.ts';
import { verifyArchivedTree } from '../../../files/file-trees.ts';
import { resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { removeProvenTree } from '../../proven-removal.ts';
import type { RecordedTree } from '../../recorded-tree.ts';
import { assertPinnedPluginDirectory, readCursorNativeVersion } from '../publication/plugin-identity.ts';
import { type ArchivedLauncher, archivePaths, type CursorUninstallHandle } from './journal.ts';

/**
 * Used in the errors about the root and as the label of its identity check.
 */
const ROOT = 'Cursor uninstall archive root';

/** For `catch`, where what is wrong lies in the archive. */
export function nameArchive({ realHome, journal }: CursorUninstallHandle) {
  return namePath(join(realHome, archivePaths(journal.record.id).root));
}

/** What is gone cannot be put right where it was, so the user is led to the journal that waits for it. */
export function lostError({ journal }: CursorUninstallHandle, refusal: string): Error {
  return new PathFailure(refusal, journal.place.path);
}

/**
 * Joins the recorded path to the home, so that the check and the deletion of the plugin's archive
 * work from the same root, identity and file list.
 */
export function archivedPlugin({ realHome, journal: { record } }: CursorUninstallHandle): RecordedTree {
  const root = join(realHome, record.pluginArchiveRelativeHome);
  return { root, identity: record.pluginIdentity, files: record.pluginFiles };
}

/**
 * Asks for the folder's identity first, then its files, and last its version, each against what
 * the journal recorded. The first mismatch throws.
 */
export async function verifyCursorUninstallPluginArchive(removal: CursorUninstallHandle): Promise<void> {
  const label = 'Cursor uninstall plugin archive';
  const { root, identity, files } = archivedPlugin(removal);
  await assertPinnedPluginDirectory(root, identity, label);
  await verifyArchivedTree(root, files, label);
  if ((await readCursorNativeVersion(root, label)) !== removal.journal.record.version) {
    throw new Error(`${label} has the wrong version`);
  }
}

export async function verifyCursorUninstallLauncherArchive(realHome: string, launcher: ArchivedLauncher) {
  const label = 'Cursor uninstall launcher archive';
  const path = join(realHome, launcher.archiveRelativeHome);
  await verifyFileDescriptor(path, launcher.descriptor, label);
  // The right bytes are not enough: a copy with the same content but another identity is refused
  // too.
  await assertEntryUnchanged(path, 'file', launcher.identity, label);
}

/** Passes only if the archive holds all that was removed, and nothing else. */
export async function verifyWholeArchive(removal: CursorUninstallHandle): Promise<void> {
  const { realHome, journal } = removal;
  const { id, launcher } = journal.record;
  // Without a status the optional call gives undefined, so a missing root is refused like one that
  // is no folder.
  if (!(await resolveCursorLegacyPath(realHome, archivePaths(id).root))?.isDirectory()) {
    throw lostError(removal, `${ROOT} is missing or unsafe`);
  }
  await verifyLayout(removal, 'Cursor uninstall');
  await verifyCursorUninstallPluginArchive(removal);
  if (launcher) await verifyCursorUninstallLauncherArchive(realHome, launcher);
}

/** May be interrupted and run again. Whatever in the archive is not proven stops it, and stays. */
export async function removeCursorUninstallArchive(removal: CursorUninstallHandle): Promise<void> {
  const { realHome, journal } = removal;
  const { id, launcher } = journal.record;
  const paths = archivePaths(id);
  const status = await resolveCursorLegacyPath(realHome, paths.root);
  // A missing root leaves nothing to delete, so a rerun after the last step ends here.
  if (!status) return;
  if (!status.isDirectory()) throw new Error(`${ROOT} is unsafe`);

  // Falsy if the file is already gone, as after a run that was stopped past the unlink, or if the
  // journal records no launcher. Either way the steps for it are skipped.
  const archivedLauncher = (await resolveCursorLegacyPath(realHome, paths.launcher)) && launcher;
  // Proven before the plugin's copy is touched, so a launcher that fails stops the run before
  // anything is deleted by it.
  if (archivedLauncher) await verifyCursorUninstallLauncherArchive(realHome, archivedLauncher);
  if (await resolveCursorLegacyPath(realHome, paths.plugin)) {
    // The layout requires `plugin/`, so it can only be asked for while that folder is there. A
    // rerun after its deletion passes this block by.
    await verifyLayout(removal, 'Cursor uninstall rollback');
    await removeProvenTree(archivedPlugin(removal), undefined, { mayHoldEmptyFolders: true });
  }
  if (archivedLauncher) {
    // Checked once more, since the file may have been swapped while the tree was being deleted.
    await verifyCursorUninstallLauncherArchive(realHome, archivedLauncher);
    await unlink(join(realHome, paths.launcher));
    await flushFolder(join(realHome, paths.launcherFolder));
  }
  const root = join(realHome, paths.root);
  await assertDirectoryIdentity(root, identityOf(status), ROOT);
  await removeEmptyUninstallArchive(root);
}

/**
 * Deletes folders only: it accepts a root that is empty or holds just an empty `launcher/`, and
 * throws on the rest. A `plugin/` that is still there throws as well.
 */
async function removeEmptyUninstallArchive(root: string): Promise<void> {
  for (const name of await listNames(root)) {
    if (name !== 'launcher/') throw new Error('Cursor uninstall archive contains data that must be preserved');
    if ((await listNames(join(root, name))).length) throw new Error('Cursor uninstall launcher archive is not empty');
    await removeFolder(join(root, 'launcher'));
  }
  await removeFolder(root);
  await flushFolder(dirname(root));
}

/** The launcher's folder may still be empty. */
async function verifyLayout({ realHome, journal: { record } }: CursorUninstallHandle, label: string): Promise<void> {
  const { root, launcherFolder } = archivePaths(record.id);
  // In the order that listNames sorts to, because the comparison heeds order.
  const expected = record.launcher ? ['launcher/', 'plugin/'] : ['plugin/'];
  if (!isDeepStrictEqual(await listNames(join(realHome, root)), expected)) {
    throw new Error(`${label} archive contains unexpected data`);
  }
  // An empty folder passes, as it has no name to object to. A folder called vextal is listed as
  // `vextal/` and is refused.
  if (record.launcher && (await listNames(join(realHome, launcherFolder))).some((name) => name !== 'vextal')) {
    throw new Error(`${label} launcher archive contains unexpected data`);
  }
}

/** Sorted. The name of a real folder ends with "/". */
async function listNames(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  // A link to a folder does not count as a directory here, so it gets no "/" and matches none of
  // the expected folder names.
  return entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
}
