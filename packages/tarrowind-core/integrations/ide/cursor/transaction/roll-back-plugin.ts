/** Takes the transaction's own plugin out of Cursor's sight, into the archive, and puts the previous one back. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { assertDirectoryIdentity, identityOf } from '../../../files/entry-identity.ts';
import type { ManifestFileEntry } from '../../../files/file-trees.ts';
import { resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { PathFailure } from '../../../files/path-failure.ts';
import { ACTIVATION_MANIFEST, findManifest } from '../../recorded-tree.ts';
import { ensureDeactivated, readLiveActivationManifest } from '../publication/activation-manifest.ts';
import { verifyHomePluginDirectory } from '../publication/plugin-identity.ts';
import { backupFolderOf } from './journal.ts';
import type { CursorTransactionHandle } from './journal-file.ts';
import { exists, has, moveHomeFolder, movePlugin } from './moves.ts';

const REJECTED = 'Cursor rejected native plugin';
const CHANGED = 'Cursor changed native plugin';

/**
 * Goes by what is on disk, so it can take up an interrupted run. The destination is cleared first,
 * since the previous plugin needs that name free. If a run was cut off between the two moves, the
 * next one finds the archive filled and the destination empty, checks the archive, and goes
 * straight on to the previous plugin.
 */
export async function rollBackCursorNative(handle: CursorTransactionHandle): Promise<void> {
  const { realHome } = handle;
  const { record } = handle.journal;
  const { nativeDestinationRelativeHome: destination, nativeBackupRelativeHome: aside } = record;
  const previous = record.previousNativeFiles;
  const archive = `${backupFolderOf(record.id)}/archives/native-rejected`;
  const isAside = await exists(realHome, aside);
  // The previous plugin has not moved yet, or is back already. Either way it is as its owner wants it by now.
  if (!isAside && (previous || (await isMissingOrEmpty(realHome, destination)))) return;

  const isArchived = await exists(realHome, archive);
  if (isArchived) await verifyRejected(handle, archive);
  if (await exists(realHome, destination)) {
    // The archive already holds the plugin that was taken out, so whatever is at the destination
    // came later, and its place in the archive is taken.
    if (isArchived) throw new Error('Cursor rejected native archive and active replacement both exist');
    await reject(handle, archive);
  }
  // With a previous plugin, this point is reached only if that plugin is still set aside;
  // otherwise the function has returned above.
  if (previous) {
    const label = 'Cursor previous native backup';
    await movePlugin(realHome, { from: aside, to: destination, files: previous, label });
  } else if (isAside) {
    // The journal knows of no previous plugin, so there is no list of files to prove this one by,
    // and it stays where it is.
    throw new PathFailure('Cursor transaction has an unexpected native backup', join(realHome, aside));
  }
}

/** A plugin that is no longer the one we installed is switched off and kept whole, with whatever was added to it. */
async function reject({ realHome, journal }: CursorTransactionHandle, to: string): Promise<void> {
  const { id, nativeDestinationRelativeHome: from, installedNativeFiles: files } = journal.record;
  let quarantine = journal.record.nativeRollbackQuarantine;
  // With a quarantine in the journal this test is skipped: an earlier run may have switched the
  // plugin off already, and has to be finished in the same way.
  if (!quarantine && (await isPlugin(realHome, from, files))) {
    return movePlugin(realHome, { from, to, files, label: REJECTED });
  }
  const status = await resolveCursorLegacyPath(realHome, from);
  if (!status?.isDirectory()) throw new Error(`${CHANGED} cannot be safely quarantined`);
  if (!findManifest(files)) throw new Error('Cursor rollback journal has no activation manifest');
  // A resumed run keeps to the folder that the journal names. If another has taken its place
  // since, the identity check below fails before anything is changed.
  const tree = { root: join(realHome, from), identity: quarantine?.identity ?? identityOf(status), files };
  if (!quarantine) {
    // Whatever the reason for a failed read, it counts as having no exact manifest, and the plugin
    // is left untouched.
    const manifestIdentity = await readLiveActivationManifest(tree).catch(() => null);
    if (!manifestIdentity) throw new Error(`${CHANGED} has no exact activation manifest Tarrowind can deactivate`);
    quarantine = { identity: tree.identity, manifestIdentity };
    // Written before the manifest is touched. If a kill came after the switching off and the
    // journal had no quarantine, the next run would look for a live manifest, find none, and give
    // up.
    await journal.update({ nativeRollbackQuarantine: quarantine });
  }
  await assertDirectoryIdentity(tree.root, tree.identity, CHANGED);
  // Switched off before the move, because verifyRejected refuses an archived folder that still has
  // its activation manifest.
  await ensureDeactivated(tree, id, quarantine.manifestIdentity, () => journal.assertUnchanged());
  await moveHomeFolder(realHome, { from, to, label: CHANGED }, tree.identity);
}

async function verifyRejected({ realHome, journal }: CursorTransactionHandle, archive: string): Promise<void> {
  // Without a quarantine the plugin was moved as installed, so its files must match exactly. With
  // one, its owner may have changed any of them, so only the folder's identity and the missing
  // activation manifest are checked.
  const { nativeRollbackQuarantine: quarantine, installedNativeFiles } = journal.record;
  if (!quarantine) {
    await verifyHomePluginDirectory(realHome, archive, installedNativeFiles, 'Cursor archived rejected native plugin');
    return;
  }
  const label = 'Cursor quarantined rejected native plugin';
  await assertDirectoryIdentity(join(realHome, archive), quarantine.identity, label);
  if (await has(realHome, `${archive}/${ACTIVATION_MANIFEST}`, 'file', label)) {
    throw new Failure(agentFailures.cursor.stillActive, `${label} still has a live manifest`);
  }
}

/**
 * An empty folder counts as no plugin. A file at this path does not: it gives false, and reject
 * then refuses it for not being a folder.
 */
async function isMissingOrEmpty(realHome: string, path: string): Promise<boolean> {
  const status = await resolveCursorLegacyPath(realHome, path);
  return !status || (status.isDirectory() && (await readdir(join(realHome, path))).length === 0);
}

/**
 * Every error gives false, even that of a disk that does not answer, whereas isHomeTree passes
 * such an error on. A false only leads reject to its longer way, which makes checks of its own
 * before it changes anything.
 */
function isPlugin(realHome: string, path: string, files: readonly ManifestFileEntry[]): Promise<boolean> {
  return verifyHomePluginDirectory(realHome, path, files, REJECTED).then(
    () => true,
    () => false,
  );
}
