/**
 * Brings the plugin back from a removal's archive. It is published anew, the manifest last, so that the archive stays
 * whole until the copy is proven. A restore that was interrupted goes on from the files that are there.
 */
import { readdir } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import {
  assertDirectoryIdentity,
  assertSameIdentity,
  type FileIdentity,
  identityOf,
  readEntryIdentity,
} from '../../../files/entry-identity.ts';
import { resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { CURSOR_PLUGIN_RELATIVE_HOME as PLUGIN } from '../../managed-roots.ts';
import { holdsUnprovenContent, inventoryInterruptedPublish } from '../../proven-removal.ts';
import { ACTIVATION_MANIFEST, findManifest, type RecordedTree, splitManifest } from '../../recorded-tree.ts';
import {
  clearManifestQuarantine,
  ensureDeactivated,
  readLiveActivationManifest,
} from '../publication/activation-manifest.ts';
import { readCursorNativeVersion, verifyHomePluginDirectory } from '../publication/plugin-identity.ts';
import { type PublishJournal, publishFileExclusively, recoverPublishReservation } from '../publication/publish-file.ts';
import { sealPublishedTree, syncPublishedDirectories } from '../publication/seal-tree.ts';
import { rejectedPath, rejectInterruptedDestination } from '../publication/set-aside.ts';
import { archivedPlugin, lostError, nameArchive, verifyCursorUninstallPluginArchive } from './archive.ts';
import type { CursorUninstallHandle, PluginRestore } from './journal.ts';

/**
 * A restore that has begun but has no folder yet. This differs from a `pluginRestore` of null,
 * which means that none has begun: in that case a plugin found in place is taken for somebody
 * else's.
 */
const NOT_RESERVED: PluginRestore = { identity: null, manifestIdentity: null, publishTemp: null };
const RESERVATION = 'Cursor uninstall rollback reservation';
const MANIFEST = 'Cursor uninstall restored activation manifest';
const APPEARED =
  'A Cursor Vextal plugin appeared during uninstall recovery; Tarrowind preserved it and its verified archive';

/**
 * Gives the identity of the plugin's folder, which is proven and on the disk by then. Null when the plugin has not moved
 * yet, or is back and its archive gone: then it is as its owner wants it, whatever it holds by now.
 */
export async function restoreCursorPluginFromArchive(removal: CursorUninstallHandle): Promise<FileIdentity | null> {
  const { realHome, journal } = removal;
  const { phase, pluginFiles, pluginArchiveRelativeHome, pluginRestore } = journal.record;
  const archived = await resolveCursorLegacyPath(realHome, pluginArchiveRelativeHome);
  // Without an archive there are two quiet endings. No restore begun and phase `prepared` means
  // the plugin had not moved; a restore with a recorded manifest means it came back and the
  // archive was cleared. In phase `plugin-archived` with no restore begun, the code goes on to an
  // error below.
  if (!archived && (pluginRestore ? pluginRestore.manifestIdentity : phase === 'prepared')) return null;
  if (!findManifest(pluginFiles)) throw new Error('Cursor uninstall archive has no activation manifest');
  // A file that was being published when the last attempt stopped is dealt with before the
  // plugin's folder is judged.
  if (pluginRestore?.publishTemp) {
    await recoverPublishReservation(await publishJournalOf(removal), pluginRestore.publishTemp);
  }
  const present = await resolveCursorLegacyPath(realHome, PLUGIN);
  // No restore has been recorded, so this folder cannot come from an earlier attempt and is left
  // as it is.
  if (present && !pluginRestore) throw new Error(APPEARED);
  if (pluginRestore?.identity) {
    // The recorded folder is gone from its place. It may have been set aside by `abandon`, and if
    // so the reservation is cleared and a new folder made.
    if (!present) await forgetRejectedReservation(removal, pluginRestore.identity);
    // The archive may be half deleted once the plugin is whole, so it is not looked at first.
    else if (await isRestored(removal, pluginRestore.identity)) return pluginRestore.identity;
  }
  if (!archived) {
    if (present) throw new Error('Cursor uninstall rollback lost its verified plugin archive');
    throw lostError(removal, 'Cursor uninstall rollback has neither its plugin nor its verified archive');
  }
  // Comes before `reserve`, so that no folder is made in Cursor's plugins for an archive that
  // cannot be used.
  await verifyCursorUninstallPluginArchive(removal).catch(nameArchive(removal));

  const reservation = await reserve(removal);
  // `abandon` ends in a throw on each of its paths, so the return below is reached after a proven
  // restore alone.
  await republish(removal, reservation).catch((error) => abandon(removal, reservation, error));
  return reservation.identity;
}

/**
 * Proves the files, the folder's identity and the version in turn, then seals the tree. It serves
 * both as the final proof of a new copy and, through `isRestored`, as the question whether an
 * earlier attempt had finished.
 */
export async function verifyRestoredCursorPlugin(
  { realHome, journal: { record } }: CursorUninstallHandle,
  identity: FileIdentity,
): Promise<void> {
  const label = 'restored Cursor uninstall plugin';
  const root = join(realHome, PLUGIN);
  assertSameIdentity(await verifyHomePluginDirectory(realHome, PLUGIN, record.pluginFiles, label), identity, label);
  if ((await readCursorNativeVersion(root, label)) !== record.version) {
    throw new Error('Restored Cursor uninstall plugin has the wrong version');
  }
  await sealPublishedTree({ root, identity, files: record.pluginFiles });
}

/**
 * Any error counts as "not yet", a failed read included. The caller then continues the restore
 * from the archive, or reports that the archive is gone.
 */
function isRestored(removal: CursorUninstallHandle, identity: FileIdentity): Promise<boolean> {
  return verifyRestoredCursorPlugin(removal, identity).then(
    () => true,
    () => false,
  );
}

/** An earlier attempt may have set its folder aside, and died before it could record that. */
async function forgetRejectedReservation(removal: CursorUninstallHandle, identity: FileIdentity): Promise<void> {
  // The name is built from the journal's id just as in `abandon`, so a later process finds the
  // folder without a record of it.
  const rejected = rejectedPath(join(removal.realHome, PLUGIN), `uninstall-${removal.journal.record.id}`);
  if (!(await linkStatus(rejected))?.isDirectory()) return;
  await assertDirectoryIdentity(rejected, identity, 'Cursor uninstall rejected restore reservation');
  // Resetting the record also forgets the manifest's identity, so a folder that still has a
  // manifest must not be forgotten.
  if (await linkStatus(join(rejected, ACTIVATION_MANIFEST))) {
    throw new Error('Cursor uninstall rejected restore still has an activation manifest');
  }
  await recordRestore(removal, NOT_RESERVED);
}

/**
 * Gives the folder to publish into: the recorded one if its identity still fits, otherwise a new
 * one. A recorded folder that has vanished is an error and is not quietly replaced.
 */
async function reserve(removal: CursorUninstallHandle): Promise<RecordedTree> {
  const { pluginRestore, pluginFiles: files } = removal.journal.record;
  const root = join(removal.realHome, PLUGIN);
  if (pluginRestore?.identity) {
    if (!(await linkStatus(root))?.isDirectory()) {
      throw lostError(
        removal,
        'The durable Cursor uninstall restore reservation disappeared; Tarrowind preserved its verified archive',
      );
    }
    await assertDirectoryIdentity(root, pluginRestore.identity, RESERVATION);
    return { root, identity: pluginRestore.identity, files };
  }

  const { parent, parentIdentity } = await publishJournalOf(removal);
  // Recorded before the folder is made. If the process dies right after `makeFolder`, the next
  // attempt finds a restore without an identity, and so accepts the empty folder instead of
  // reporting a stranger's plugin.
  if (!pluginRestore) await recordRestore(removal, NOT_RESERVED);
  await assertDirectoryIdentity(parent, parentIdentity, 'Cursor uninstall rollback plugin parent');
  // An empty folder is taken for the one that an earlier attempt made.
  await makeFolder(root).catch((error) => {
    if (errorCode(error) !== 'EEXIST') throw error;
  });
  const made = await linkStatus(root);
  // A single entry is enough to refuse, because this restore puts files in only after the identity
  // is recorded.
  if (!made?.isDirectory() || (await readdir(root)).length > 0) throw new Error(APPEARED);
  // Flushed before the identity goes into the journal, so the record does not name a folder that a
  // power cut could undo.
  await flushFolder(parent);
  await assertDirectoryIdentity(root, identityOf(made), RESERVATION);
  await recordRestore(removal, { identity: identityOf(made) });
  return { root, identity: identityOf(made), files };
}

/**
 * Fills the folder with what is missing, in an order that keeps the manifest absent while files
 * are being added. It can start from an empty folder or from one that is partly or wholly filled.
 */
async function republish(removal: CursorUninstallHandle, destination: RecordedTree): Promise<void> {
  const { id, pluginRestore } = removal.journal.record;
  const guard = () => removal.journal.assertUnchanged();
  const recorded = pluginRestore?.manifestIdentity ?? null;
  await clearManifestQuarantine(destination, id, recorded, guard);
  const live = await readLiveActivationManifest(destination);
  // If both exist they must be the same file. If just one does, the process stopped between
  // changing the manifest and recording it, and the record is brought into line with the disk: a
  // live manifest is noted, a vanished one becomes null.
  if (live && recorded) assertSameIdentity(live, recorded, MANIFEST);
  else if (live || recorded) await recordRestore(removal, { manifestIdentity: live });

  const found = await inventoryInterruptedPublish(destination);
  const { payload, manifest } = splitManifest(destination.files);
  const missing = payload.filter(({ relativePath }) => !found.files.has(relativePath));
  // With 12 payload files of which 9 are found, 3 are missing: a live manifest is withdrawn first,
  // the 3 are published, and the manifest follows. With none missing, a live manifest stays where
  // it is.
  if (missing.length > 0) await deactivate(removal, destination);

  const journal = await publishJournalOf(removal);
  const directories = new Set(found.directories.keys());
  const publication = { source: archivedPlugin(removal), destination, directories, journal };
  // One at a time, because the record has a single `publishTemp` and could not name two
  // temporaries at once.
  for (const entry of missing) await publishFileExclusively(publication, entry, guard);
  // The folders are synced before the manifest is published, so that it does not reach the disk
  // ahead of the files it activates.
  await syncPublishedDirectories(destination);
  if (!live || missing.length > 0) {
    await publishFileExclusively(publication, manifest, guard);
    const path = join(destination.root, ACTIVATION_MANIFEST);
    await recordRestore(removal, { manifestIdentity: await readEntryIdentity(path, 'file', MANIFEST) });
  }
  await verifyRestoredCursorPlugin(removal, destination.identity);
}

/** Leaves a failed restore switched off, and out of the next attempt's way if it holds what is not ours. */
async function abandon(removal: CursorUninstallHandle, reservation: RecordedTree, cause: unknown): Promise<never> {
  const failure = (more: string) => new Error(`${errorMessage(cause)}; ${more}`, { cause });
  // Withdrawing the manifest comes first. If that fails, the folder is neither moved nor
  // forgotten, and the error tells of both failures.
  await deactivate(removal, reservation).catch((second) => {
    throw failure(`activation manifest quarantine failed: ${errorMessage(second)}`);
  });
  // A folder without foreign content stays in place with its record, and the next attempt
  // continues from the files in it.
  if (!(await holdsUnprovenContent(reservation))) throw cause;
  // Read after `deactivate`, which may have updated the record.
  const { id, pluginRestore } = removal.journal.record;
  // Once the record is reset, nothing would know of the temporary, and its name would be taken for good.
  if (pluginRestore?.publishTemp) {
    await recoverPublishReservation(await publishJournalOf(removal), pluginRestore.publishTemp);
  }
  await rejectInterruptedDestination(reservation, `uninstall-${id}`, 'Cursor uninstall interrupted restore');
  // Reset after the folder was set aside. A stop between the two is what
  // `forgetRejectedReservation` makes good.
  await recordRestore(removal, NOT_RESERVED);
  throw failure('Tarrowind preserved the inactive rejected restore and will retry from its verified archive');
}

async function deactivate(removal: CursorUninstallHandle, reservation: RecordedTree): Promise<void> {
  const { id, pluginRestore } = removal.journal.record;
  if (!pluginRestore?.manifestIdentity) return;
  await ensureDeactivated(reservation, id, pluginRestore.manifestIdentity, () => removal.journal.assertUnchanged());
  // Cleared once the manifest is out of the way. A stop just before this leaves an identity
  // without a file, which `republish` puts right.
  await recordRestore(removal, { manifestIdentity: null });
}

function recordRestore({ journal }: CursorUninstallHandle, changes: Partial<PluginRestore>): Promise<void> {
  // Later spreads win: the empty state, then what is recorded, then the changes. With null
  // recorded and `{ identity }` given, the result has that identity and null in the other two
  // fields; spreading null adds nothing.
  return journal.update({ pluginRestore: { ...NOT_RESERVED, ...journal.record.pluginRestore, ...changes } });
}

/**
 * Reads the parent's identity anew at each call, and passes the journal's id as the token, which
 * stays the same across attempts at one removal.
 */
async function publishJournalOf(removal: CursorUninstallHandle): Promise<PublishJournal> {
  const status = await resolveCursorLegacyPath(removal.realHome, posix.dirname(PLUGIN));
  if (!status?.isDirectory()) throw new Error('Cursor uninstall rollback plugin parent is missing or unsafe');
  return {
    parent: dirname(join(removal.realHome, PLUGIN)),
    parentIdentity: identityOf(status),
    token: removal.journal.record.id,
    record: (publishTemp) => recordRestore(removal, { publishTemp }),
  };
}
