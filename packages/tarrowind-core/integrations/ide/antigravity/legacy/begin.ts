/*
 * Opens the transaction that puts a new plugin in place, up to the point where the destination is
 * free. Guard checks stand around a recovery, the paths are proven unused, and the old plugin is
 * snapshotted. Only once the journal is written is the old folder renamed to its backup. If that
 * move fails it is undone here, and the caller gets an error in place of the journal.
 */
import { dirname, join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { assertPathAbsent } from '../../../files/entry-identity.ts';
import { manifestEntries } from '../../../files/file-trees.ts';
import { homeRelativePath } from '../../../files/home-paths.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import { artifactEntries } from '../../prepared-tree.ts';
import { archivesFolder } from '../archives.ts';
import { type AntigravityInstalledGuard, assertAntigravityInstalledGuard } from '../installed-guard.ts';
import { assertPluginAsSnapshotted, snapshotAntigravityPlugin } from '../owned-plugin.ts';
import { antigravityPluginDestination } from '../plugin-roots.ts';
import { recoverAntigravityOuterTransaction } from '../settle-all.ts';
import { type AntigravityTransactionJournal, pluginBackupPath } from './journal.ts';
import { removeAntigravityJournal, writeAntigravityJournal } from './journal-file.ts';
import { journalPath, transactionFolder } from './journal-place.ts';

const PLUGIN = 'Antigravity native plugin';

/** Writes the journal and moves the previous plugin aside, so that the new one finds its place free. */
export async function beginAntigravityNativeRollback(
  home: string,
  artifact: PreparedArtifact,
  { id, realHome }: { id: string; realHome: string },
  guard: AntigravityInstalledGuard,
): Promise<AntigravityTransactionJournal> {
  // Stops a root that has changed since the preview before anything is settled; the second call
  // covers what the recovery itself may have changed.
  await assertAntigravityInstalledGuard(home, guard);
  await recoverAntigravityOuterTransaction(home);
  const destination = await antigravityPluginDestination(home, guard.installMode, true);
  await assertAntigravityInstalledGuard(home, guard);

  // The journal keeps paths relative to the home. The backup's path is built from the destination
  // and the `id`, and joined to `realHome` again for use.
  const nativeDestinationRelativeHome = homeRelativePath(realHome, destination, 'Antigravity');
  const nativeBackupRelativeHome = pluginBackupPath(nativeDestinationRelativeHome, id);
  const backup = join(realHome, nativeBackupRelativeHome);
  await transactionFolder(realHome, true);
  // An open journal or a taken backup path ends the call here, while the old plugin is still
  // untouched.
  await assertPathAbsent(journalPath(realHome), 'Antigravity transaction journal');
  await assertPathAbsent(backup, 'Antigravity native rollback path');
  if (guard.plugin) await archivesFolder(realHome, true);
  // The guard compares identity and version; the snapshot also has the files, which the journal
  // lists.
  const previous = guard.plugin && (await snapshotAntigravityPlugin(destination, PLUGIN));
  const journal: AntigravityTransactionJournal = {
    schemaVersion: 1,
    id,
    phase: 'prepared',
    targetVersion: artifact.version,
    nativeDestinationRelativeHome,
    nativeBackupRelativeHome,
    previousNativeVersion: previous?.version ?? null,
    previousNativeFiles: previous ? manifestEntries(previous.files) : null,
    installedNativeFiles: artifactEntries(artifact),
    mutations: [],
  };
  // Precedes the rename, so that an interruption after it finds both paths on record. With no
  // previous plugin both `previousNative` fields are null and there is nothing to move.
  await writeAntigravityJournal(realHome, journal);
  if (!previous) return journal;

  // Set right after the rename: a failure before it leaves nothing to move back, while a failed
  // flush or a failed check of the backup does.
  let isMoved = false;
  try {
    await assertPluginAsSnapshotted(destination, previous, PLUGIN);
    await rename(destination, backup);
    isMoved = true;
    await flushFolder(dirname(destination));
    // Checked again at the new path, because the plugin could have changed between the last check
    // and the rename.
    await assertPluginAsSnapshotted(backup, previous, 'Antigravity native rollback');
    return journal;
  } catch (cause) {
    // Not left to the recovery, which would refuse a plugin that has changed since the journal was written.
    const trouble = isMoved ? await moveBack(backup, destination) : '';
    // The journal goes only when the old plugin is in its place. If moving back failed it stays,
    // since it records where the backup lies.
    if (!trouble) await removeAntigravityJournal(realHome).catch(() => {});
    throw new Error(errorMessage(cause) + trouble, { cause });
  }
}

/** Gives what must be added to the failure's text. */
async function moveBack(backup: string, destination: string): Promise<string> {
  // A destination that has been filled meanwhile is not overwritten, and the backup stays where it
  // is. A failed flush after the rename counts as trouble too, so the journal is kept then as
  // well.
  try {
    await assertPathAbsent(destination, 'Antigravity native restore destination');
    await rename(backup, destination);
    await flushFolder(dirname(destination));
    return '';
  } catch (error) {
    return `; native destination restore needs attention: ${errorMessage(error)}`;
  }
}
