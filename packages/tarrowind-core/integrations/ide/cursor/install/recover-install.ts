/** Settles whatever an interrupted install left in Cursor's folder. It may itself be interrupted and run again. */

import { readdir } from 'node:fs/promises';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, removeFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { assertDirectoryIdentity, identityOf, readDirectoryState } from '../../../files/entry-identity.ts';
import type { JournalPlace } from '../../../files/journal/journal-folder.ts';
import { recoverWriteAhead } from '../../../files/journal/journal-recovery.ts';
import { OpenJournal } from '../../../files/journal/open-journal.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { type ManagedPluginPaths, managedCursorPaths } from '../../managed-roots.ts';
import { holdsUnprovenContent } from '../../proven-removal.ts';
import type { Guard, RecordedTree } from '../../recorded-tree.ts';
import {
  type CursorSwapJournal,
  parseCursorSwapJournal,
  parseLegacyRecovery,
  parseTransactional,
} from '../../swap-journal.ts';
import { readSwapJournalText, type SwapJournalText } from '../../swap-journal-file.ts';
import { pinPluginDirectory } from '../publication/plugin-identity.ts';
import { recoverPublishReservation } from '../publication/publish-file.ts';
import {
  movePinnedFolder,
  rejectInterruptedDestination,
  rollBackInterruptedPublish,
  settleStagingTree,
} from '../publication/set-aside.ts';
import { convertLegacySwapJournal, type FoundFolders } from './convert-old-journal.ts';
import { guardOf, type InstallJournal, publishJournalOf, stageOf, swapJournalPlace } from './journal.ts';
import { resumeLegacyRecovery } from './resume-old-swap.ts';

const DESTINATION = 'Cursor Vextal plugin';
const BACKUP = 'Cursor backup';

/** `outer` is asked before each change. Where nothing was interrupted, nothing is written but what `create` makes. */
export async function recoverCursorManagedInstall(
  home: string,
  create: boolean,
  outer?: Guard,
): Promise<ManagedPluginPaths> {
  const paths = await managedCursorPaths(home, create);
  const parent = await linkStatus(paths.parent);
  // No parent folder means there is neither a journal nor a plugin to settle.
  if (!parent) return paths;
  if (!parent.isDirectory()) throw new PathFailure('Cursor managed recovery parent is unsafe', paths.parent);
  const place = swapJournalPlace(paths, identityOf(parent));
  // Has to come before the journal is read, so that the read below sees the journal as this step
  // leaves it.
  await recoverWriteAhead(place, (value) => ({ id: parseCursorSwapJournal(value).transactionId }));
  const read = await readSwapJournalText(paths.journal, 'Cursor');
  // Looked up once, after the write-ahead step. The later steps go by these two flags to tell
  // which folder an interrupted run had already moved.
  const found = {
    hasBackup: (await readDirectoryState(paths.backup, BACKUP)) === 'directory',
    hasDestination: (await readDirectoryState(paths.destination, DESTINATION)) === 'directory',
  };
  // Without a journal, only a backup calls for action. A destination alone is taken as a finished
  // install and left as it is.
  if (!read) {
    if (found.hasBackup) await restoreLoneBackup(paths, found.hasDestination).catch(namePath(paths.backup));
    return paths;
  }

  await outer?.();
  await settleJournal(paths, place, read, found, outer).catch(namePath(paths.journal));
  return paths;
}

/**
 * Picks the way back by the journal's schema version. Version 1 is first converted into a decided
 * journal, version 3 is one already, and both then go through the same parser and
 * `resumeLegacyRecovery`. Anything else, even a value that is not a record, goes to
 * `parseTransactional`.
 */
async function settleJournal(
  paths: ManagedPluginPaths,
  place: JournalPlace,
  read: SwapJournalText,
  found: FoundFolders,
  outer?: Guard,
) {
  const schema = isRecord(read.value) && read.value.schemaVersion;
  if (schema === 1 || schema === 3) {
    const decided =
      schema === 1 ? await convertLegacySwapJournal(paths, place, read, found).catch(namePath(paths.parent)) : read;
    const journal = OpenJournal.of(place, parseLegacyRecovery, decided);
    await finish(journal, outer, () =>
      resumeLegacyRecovery(paths, journal.record, found, guardOf(journal, outer)).catch(namePath(paths.parent)),
    );
  } else {
    const journal = OpenJournal.of(place, parseTransactional, read);
    // Thrown before `finish` starts, so the journal and the folders stay exactly as they were
    // found.
    if (found.hasBackup)
      throw new PathFailure('Cursor transactional recovery found an unexpected inner backup', paths.backup);
    await finish(journal, outer, () => undoInstall(paths, journal, found.hasDestination, outer));
  }
}

/**
 * The destination has to be free, as the backup is moved to that very path. With no journal there
 * is no recorded identity to hold the folder to, so it is pinned as found just before the move.
 */
async function restoreLoneBackup({ backup, destination }: ManagedPluginPaths, hasDestination: boolean) {
  if (hasDestination) throw new PathFailure('Cursor recovery backup needs attention', backup);
  const label = 'Cursor recovery backup';
  await movePinnedFolder(
    { root: backup, identity: await pinPluginDirectory(backup, label) },
    destination,
    label,
    DESTINATION,
  );
}

/** The journal goes once `work` is done; after a failure it says what it last said, for the next attempt. */
async function finish<T extends CursorSwapJournal>(
  journal: OpenJournal<T>,
  outer: Guard | undefined,
  work: () => Promise<void>,
) {
  // The journal is removed last. A kill at an earlier point leaves it in place, and the next run
  // takes up the same work again.
  try {
    await work();
    await outer?.();
    await journal.remove();
  } catch (cause) {
    // When the repair fails as well, one error carries both messages, the first failure in front
    // and also as its `cause`. Otherwise the first failure is passed on unchanged.
    await journal.restore().catch((second) => {
      const repair = `Cursor managed recovery journal repair failed: ${errorMessage(second)}`;
      throw new Error(`${errorMessage(cause)}; ${repair}`, { cause });
    });
    throw cause;
  }
}

/**
 * Takes an interrupted install back: first the publish reservation, then the destination, and the
 * stage at the end. A failure at the destination thus leaves the stage on disk for the next
 * attempt.
 */
async function undoInstall(paths: ManagedPluginPaths, journal: InstallJournal, hasDestination: boolean, outer?: Guard) {
  const { transactionId, files, destinationIdentity, publishTemp } = journal.record;
  const guard = guardOf(journal, outer);
  const stage = stageOf(journal);
  // A missing stage is accepted, since an earlier attempt may have settled it already. One with
  // another identity stops the undo before it has changed anything.
  if (await linkStatus(stage.root)) {
    await assertDirectoryIdentity(stage.root, stage.identity, 'Cursor transactional recovery stage').catch(
      namePath(stage.root),
    );
  }
  if (publishTemp) await recoverPublishReservation(publishJournalOf(journal, outer), publishTemp);
  // With a recorded identity the destination can be checked against the journal and rolled back.
  // Without one, nothing ties its contents to this install, so it is removed only when empty.
  if (hasDestination && destinationIdentity) {
    const destination = { root: paths.destination, identity: destinationIdentity, files };
    await undoPublish(destination, journal, guard).catch(namePath(destination.root));
  } else if (hasDestination) {
    await removeEmptyReservation(paths, guard);
  }
  await settleStagingTree(stage, transactionId, guard).catch(namePath(stage.root));
}

async function undoPublish(destination: RecordedTree, { record }: InstallJournal, guard: Guard): Promise<void> {
  try {
    await rollBackInterruptedPublish(destination, record.transactionId, record.manifestIdentity, guard);
  } catch (error) {
    // Only content that cannot be proven ours leads to the other way out. A failure for another
    // reason, such as a disk error on a proven tree, is thrown on.
    if (!(await holdsUnprovenContent(destination))) throw error;
    await guard();
    await rejectInterruptedDestination(destination, record.transactionId, 'Cursor interrupted managed publish');
  }
}

/**
 * A single entry in the folder is enough to refuse, and nothing is deleted then. The parent is
 * flushed after the removal, because that is the folder whose listing changed.
 */
async function removeEmptyReservation({ parent, destination }: ManagedPluginPaths, guard: Guard): Promise<void> {
  if ((await readdir(destination)).length > 0) {
    throw new PathFailure(
      'Cursor pre-publication destination contains unjournaled data and was preserved',
      destination,
    );
  }
  await guard();
  await removeFolder(destination);
  await flushFolder(parent);
}
