/** Takes the plugin and its launcher out of Cursor by moving both into an archive, all or nothing. */
import { realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { moveUnlessTaken } from '@tarrowind/shared/files/move-unless-taken.ts';
import { failedStep, telling } from '../../../failures.ts';
import { assertPathAbsent, readDirectoryIdentity } from '../../../files/entry-identity.ts';
import { describeBytes } from '../../../files/file-contents.ts';
import { manifestEntries } from '../../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../../files/home-paths.ts';
import { OpenJournal } from '../../../files/journal/open-journal.ts';
import { type CommandResult, successResult } from '../../../runtime/command-runner.ts';
import { CURSOR_PLUGIN_RELATIVE_HOME } from '../../managed-roots.ts';
import type { Guard } from '../../recorded-tree.ts';
import { recoverCursorManagedInstall } from '../install/recover-install.ts';
import { CURSOR_BACKUPS } from '../legacy/snapshot.ts';
import { readCursorNativeVersion } from '../publication/plugin-identity.ts';
import { movePinnedFolder } from '../publication/set-aside.ts';
import { verifyCursorUninstallLauncherArchive, verifyWholeArchive } from './archive.ts';
import {
  archivePaths,
  type CursorUninstallHandle,
  JOURNAL_LABEL,
  JOURNAL_PATH,
  LAUNCHER_PATH,
  parseCursorUninstallJournal,
} from './journal.ts';
import { assertPreviewedPlugin, type CursorUninstallPreview, readOwnedLauncher, SELECTED_PLUGIN } from './preview.ts';
import { recoverCursorUninstallTransaction, settleCursorUninstall } from './recover.ts';

/**
 * Never fails: a failure is taken back, and given as the result. `assertSoleOwner` is asked between the moves, and
 * stops the removal when Cursor has another copy of the plugin that would take this one's place.
 */
export async function uninstallCursorLocalPlugin(
  home: string,
  preview: CursorUninstallPreview,
  assertSoleOwner: Guard,
): Promise<CommandResult> {
  // Worked out ahead of the `try`, because the text for a failed recovery and the text for success
  // both name it.
  const archive = join(preview.realHome, archivePaths(preview.id).root);
  // Stays undefined until `begin` has returned. The `catch` reads that as "no journal to restore
  // from" and gives the plain failure, since no move has been made by then.
  let removal: CursorUninstallHandle | undefined;
  try {
    // Comes first so that the comparison with the preview sees a home in which an earlier,
    // interrupted removal has already been settled.
    await recoverCursorUninstallTransaction(home);
    await assertAsPreviewed(home, preview);
    // A refusal at this point costs nothing: no journal or archive folder has been made for this
    // removal yet.
    await assertSoleOwner();
    removal = await begin(preview);
    await moveToArchive(removal, preview, assertSoleOwner);
    // This is the turning point. An error before it leads to the old state being brought back; an
    // error after it, as from the settling on the next line, is met by a second settling and still
    // ends in success.
    await removal.journal.update({ phase: 'committed' });
    await settleCursorUninstall(removal);
  } catch (error) {
    const failure = (more = '') => failedStep(error, 'MANAGED_UNINSTALL_FAILED', more);
    if (!removal) return failure();
    try {
      await removal.journal.restore();
      // The same call as on the good path. The phase in the record, read again below, tells
      // whether the removal stood or was taken back.
      await settleCursorUninstall(removal);
    } catch (second) {
      return failure(
        `; uninstall recovery needs attention: ${errorMessage(second)}; reversible archive preserved at ${archive}`,
      );
    }
    // A committed removal is not taken back: the second try has finished it.
    if (removal.journal.record.phase !== 'committed') return failure();
  }
  return successResult(
    `Uninstalled Tarrowind-managed Cursor Vextal ${preview.version}; reversible archive: ${archive}`,
  );
}

/**
 * Throws at the first difference from what the user was shown. Nothing has been moved or recorded
 * by this removal at that point, so its refusals need no undoing.
 */
async function assertAsPreviewed(home: string, preview: CursorUninstallPreview): Promise<void> {
  const { realHome, pluginPath, version, launcher } = preview;
  if ((await realpath(home)) !== realHome) throw new Error('Cursor home changed after the uninstall preview');
  if ((await recoverCursorManagedInstall(home, false)).destination !== pluginPath) {
    throw new Error('Cursor managed plugin path changed after the uninstall preview');
  }
  await assertPreviewedPlugin(preview, pluginPath, SELECTED_PLUGIN);
  // As strict as the recovery's reading: a plugin that it would refuse could be neither removed nor brought back.
  if ((await readCursorNativeVersion(pluginPath, SELECTED_PLUGIN)) !== version) {
    throw new Error('The Cursor Vextal version changed after the uninstall preview; Tarrowind left it untouched');
  }
  // The whole value is compared, device and inode included, so a launcher replaced by a file with
  // the same text is refused too. When the preview had none, the check is skipped and the
  // launcher's path stays out of the record.
  if (launcher && !isDeepStrictEqual(await readOwnedLauncher(home), launcher)) {
    throw new Error('The owned Vextal CLI launcher changed after preview; Tarrowind left it untouched');
  }
}

/**
 * Writes down what is about to move, and where to, before the first move. A process that dies
 * later leaves a record with the paths, identities and file descriptions needed to bring both
 * back.
 */
async function begin(preview: CursorUninstallPreview): Promise<CursorUninstallHandle> {
  const { id, realHome, launcher } = preview;
  const paths = archivePaths(id);
  const backups = await resolveHomeDirectory(realHome, CURSOR_BACKUPS.split('/'), true, 'Cursor uninstall archive');
  await assertPathAbsent(join(realHome, paths.root), 'Cursor uninstall archive root');
  // The record goes through the same parser that the journal is given below, so a record it would
  // reject stops the removal while everything is still in place.
  const record = parseCursorUninstallJournal({
    schemaVersion: 1,
    id,
    phase: 'prepared',
    version: preview.version,
    pluginRelativeHome: CURSOR_PLUGIN_RELATIVE_HOME,
    pluginArchiveRelativeHome: paths.plugin,
    pluginIdentity: preview.pluginIdentity,
    pluginFiles: manifestEntries(preview.files),
    pluginRestore: null,
    launcher: launcher
      ? {
          sourceRelativeHome: LAUNCHER_PATH,
          archiveRelativeHome: paths.launcher,
          identity: { device: launcher.device, inode: launcher.inode },
          descriptor: describeBytes(Buffer.from(launcher.content)),
        }
      : null,
  });
  const parentIdentity = await readDirectoryIdentity(backups, `${JOURNAL_LABEL} parent`);
  const place = { path: join(realHome, JOURNAL_PATH), label: JOURNAL_LABEL, parentIdentity };
  return { realHome, journal: await OpenJournal.create(place, parseCursorUninstallJournal, record) };
}

/**
 * Each phase is written after its move, so the record can lag one step behind the disk but does
 * not run ahead of it. That is why the restoring code looks into the archive as well as at the
 * phase.
 */
async function moveToArchive(removal: CursorUninstallHandle, preview: CursorUninstallPreview, assertSoleOwner: Guard) {
  const { realHome, journal } = removal;
  const { pluginPath, pluginIdentity, launcher } = preview;
  const paths = archivePaths(preview.id);
  // Makes the folder that will receive the launcher, or just the archive's root when there is
  // none. The plugin needs no folder of its own, as its whole folder is moved to that name.
  await resolveHomeDirectory(
    realHome,
    (launcher ? paths.launcherFolder : paths.root).split('/'),
    true,
    'Cursor uninstall archive',
  );

  // Asked again because the journal and folders were made in the meantime. The three checks stand
  // directly before the move, to keep the time in which something could change short.
  await assertSoleOwner();
  await assertPreviewedPlugin(preview, pluginPath, SELECTED_PLUGIN);
  await journal.assertUnchanged();
  const archived = join(realHome, paths.plugin);
  const label = 'archived Cursor Vextal plugin';
  await movePinnedFolder({ root: pluginPath, identity: pluginIdentity }, archived, SELECTED_PLUGIN, label);
  // The check is repeated at the new place, since a write during the move would escape the one
  // before it. On a mismatch the folder goes back and the phase stays `prepared`; with no archive
  // there, the plugin's restore then has nothing to do.
  await assertPreviewedPlugin(preview, archived, label).catch(putBack(archived, pluginPath));
  await journal.update({ phase: 'plugin-archived' });

  const { launcher: recorded } = journal.record;
  // Both are null or both are set, as `begin` derives one from the other. The preview's value
  // gives the path to move from, the recorded one what the archive must hold.
  if (launcher && recorded) {
    await assertSoleOwner();
    if (!isDeepStrictEqual(await readOwnedLauncher(realHome), launcher)) {
      throw new Error(
        'The owned Vextal CLI launcher changed during uninstall; Tarrowind kept its plugin archive for recovery',
      );
    }
    await journal.assertUnchanged();
    const archivedLauncher = join(realHome, paths.launcher);
    await rename(launcher.launcherPath, archivedLauncher);
    // A rename changes two folders. The one that gained the launcher is flushed first, so that its
    // new entry is on the disk before the loss of the old one is.
    await flushFolder(join(realHome, paths.launcherFolder));
    await flushFolder(dirname(launcher.launcherPath));
    await verifyCursorUninstallLauncherArchive(realHome, recorded).catch(
      putBack(archivedLauncher, launcher.launcherPath),
    );
    await journal.update({ phase: 'launcher-archived' });
    // Something new under the old name makes the removal fail rather than be reported as done.
    await assertPathAbsent(launcher.launcherPath, 'uninstalled Vextal CLI launcher');
  }

  await assertPathAbsent(pluginPath, 'uninstalled Cursor Vextal plugin').catch(
    telling(agentFailures.cursor.stillActive),
  );
  await verifyWholeArchive(removal);
  // The last chance to refuse, because the caller writes `committed` next.
  await assertSoleOwner();
}

/** For `catch`: what was written to in the very moment of its move is not as recorded, so no recovery would take it. */
function putBack(from: string, to: string) {
  // `putBack` is called when the chain is built, but its work waits in this handler until the
  // check fails. It then rethrows the cause, so the removal still counts as failed.
  return async (cause: unknown): Promise<never> => {
    await moveUnlessTaken(from, to);
    await flushFolder(dirname(to));
    throw cause;
  };
}
