/** Carries out what was decided about a swap of an earlier version of the app. The previous plugin is never deleted. */
import { join } from 'node:path';
import { assertDirectoryIdentity, readDirectoryState } from '../../../files/entry-identity.ts';
import type { ManagedPluginPaths } from '../../managed-roots.ts';
import { verifyCursorTree } from '../../prepared-tree.ts';
import type { Guard, RecordedTree } from '../../recorded-tree.ts';
import { type LegacyRecoveryJournal, retainedBackupName } from '../../swap-journal.ts';
import { movePinnedFolder, rollBackInterruptedPublish, settleStagingTree } from '../publication/set-aside.ts';
import type { FoundFolders } from './convert-old-journal.ts';

const DESTINATION = 'Cursor Vextal plugin';
const BACKUP = 'Cursor recovery backup';
const RETAINED = 'Cursor retained legacy backup';

/**
 * Finishes the direction the journal holds. A commit keeps the destination and sets the backup
 * aside under its retained name; otherwise the backup goes back to the destination. Without a
 * recorded backup or a destination to commit, only the stage is settled. A run may find the moves
 * of an earlier attempt already made.
 */
export async function resumeLegacyRecovery(
  paths: ManagedPluginPaths,
  record: LegacyRecoveryJournal,
  { hasBackup, hasDestination }: FoundFolders,
  guard: Guard,
): Promise<void> {
  const { transactionId, direction, files, stageIdentity, destinationIdentity, backupIdentity, backupFiles } = record;
  const destination = destinationIdentity && { root: paths.destination, identity: destinationIdentity, files };
  const backup = backupIdentity && backupFiles && { root: paths.backup, identity: backupIdentity, files: backupFiles };

  if (direction === 'commit' && destination) {
    // Proven before the backup is touched, so a damaged destination stops the commit while the
    // previous plugin is still in its place.
    await proveTree(destination, DESTINATION);
    if (backup) await retain(backup, join(paths.parent, retainedBackupName(transactionId)), hasBackup, guard);
  } else if (backup && hasBackup) {
    // The backup must prove whole before the destination is rolled back, or the rollback could
    // take away the only usable copy.
    await proveTree(backup, BACKUP);
    if (hasDestination) {
      if (!destination) throw new Error('Cursor legacy rollback found an unjournaled destination');
      await rollBackInterruptedPublish(destination, transactionId, null, guard);
    }
    // Asked again here because the rollback above may have taken a while since the last check.
    await guard();
    await movePinnedFolder(backup, paths.destination, BACKUP, DESTINATION);
  } else if (backup) {
    // An earlier attempt has moved it back already.
    if (!hasDestination) throw new Error('Cursor legacy rollback lost both native owner locations');
    // Uses the backup's record under the destination's path, since the moved folder is expected to
    // keep its identity and files.
    await proveTree({ ...backup, root: paths.destination }, DESTINATION);
  }

  // Without a recorded identity, whatever lies under the stage's name stays where it is.
  if (!stageIdentity) return;
  const stage = { root: join(paths.parent, record.stageName), identity: stageIdentity, files };
  await settleStagingTree(stage, transactionId, guard);
}

/**
 * Exactly one of the two places may hold the backup. If it is still at the old path it is proven
 * and moved; if it is at the retained path, an earlier run moved it. Both or neither is an error.
 * The last check runs either way.
 */
async function retain(backup: RecordedTree, retained: string, hasBackup: boolean, guard: Guard): Promise<void> {
  const isRetained = (await readDirectoryState(retained, RETAINED)) === 'directory';
  if (hasBackup && isRetained) throw new Error('Cursor legacy recovery found two copies of its previous native owner');
  if (!hasBackup && !isRetained) throw new Error('Cursor legacy recovery previous native backup is missing');
  if (hasBackup) {
    await proveTree(backup, BACKUP);
    await guard();
    await movePinnedFolder(backup, retained, BACKUP, RETAINED);
  }
  await proveTree({ ...backup, root: retained }, RETAINED);
}

async function proveTree({ root, identity, files }: RecordedTree, label: string): Promise<void> {
  await assertDirectoryIdentity(root, identity, label);
  await verifyCursorTree(root, files);
}
