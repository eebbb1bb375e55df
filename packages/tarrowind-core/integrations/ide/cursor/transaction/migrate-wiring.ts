/** The steps that move legacy items to their holdings, from where a rollback can bring them back. */
import { dirname, join } from 'node:path';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { failedStep } from '../../../failures.ts';
import { assertEntryUnchanged, assertPathAbsent } from '../../../files/entry-identity.ts';
import { describeBytes, verifyFileDescriptor } from '../../../files/file-contents.ts';
import { assertTreeMatches } from '../../../files/file-trees.ts';
import { type CommandResult, successResult } from '../../../runtime/command-runner.ts';
import {
  assertLegacyDirectoryUnchanged,
  assertLegacyFileUnchanged,
  type CursorLegacySnapshot,
} from '../legacy/snapshot.ts';
import type { LegacyDirectoryEntry, LegacyFileEntry } from '../owners/legacy-entries.ts';
import { retiredImportPaths } from '../owners/retired-import-paths.ts';
import { assertCursorCompatibilityCacheSet } from '../owners/retired-imports.ts';
import { verifyLegacyBackupEntry } from './backup.ts';
import { type CursorLegacyRole, retiredImportHoldingPaths } from './journal.ts';
import type { CursorTransactionHandle } from './journal-file.ts';
import { exists, moveHomeFolder, publishNewFileByLink, verifyNewPlugin } from './moves.ts';

/** Never fails: a failure is a result, after which the transaction is to be settled. */
export async function applyCursorLegacyMigration(
  snapshot: CursorLegacySnapshot,
  handle: CursorTransactionHandle,
  role: CursorLegacyRole,
): Promise<CommandResult> {
  try {
    await applyCursorLegacyMutations(snapshot, handle, role);
  } catch (error) {
    return failedStep(error, 'CURSOR_LEGACY_MIGRATION_FAILED');
  }
  return successResult(
    role === 'extension'
      ? 'Quarantined exact retired local Cursor directories after registration checks'
      : `Backed up and migrated exact legacy Cursor ${role} wiring`,
  );
}

/**
 * Does one role's share: first the checks, then the phase in the journal, then the moves. The
 * phase comes before the first move, so that a kill between them finds a journal that already
 * admits to changes.
 */
async function applyCursorLegacyMutations(
  snapshot: CursorLegacySnapshot,
  handle: CursorTransactionHandle,
  role: CursorLegacyRole,
): Promise<void> {
  const { realHome, journal } = handle;
  // Shrinks as folders move away: each later check expects only the imports that should still be
  // in place, while the holdings come from the journal.
  const imports = new Set(retiredImportPaths(snapshot));
  async function assertUndisturbed() {
    await journal.assertUnchanged();
    await assertCursorCompatibilityCacheSet(realHome, imports, retiredImportHoldingPaths(journal.record));
  }

  await assertUndisturbed();
  await verifyNewPlugin(handle, 'installed Cursor native plugin');
  if (role !== 'extension') {
    await journal.update({ phase: role === 'launcher' ? 'launcher-mutating' : 'legacy-mutating' });
  } else if (journal.record.phase !== 'vsix-uninstalled') {
    // An identity in the journal means that Cursor itself has to unregister the extension first.
    // Without one there is nothing to unregister, and the folders may be moved at once.
    if (journal.record.legacyVsixIdentity) {
      throw new Error('Cursor refused to quarantine an extension that is still registered');
    }
    await journal.update({ phase: 'legacy-mutating' });
  }
  for (const file of snapshot.files.filter((entry) => entry.role === role)) {
    await migrateLegacyFile(handle, file);
    await assertUndisturbed();
  }
  for (const directory of role === 'extension' ? snapshot.directories : []) {
    await quarantineDirectory(handle, directory);
    // Must come before the next check, which would otherwise still expect the import that has just
    // moved. For a folder that is not an import this does nothing.
    imports.delete(directory.relativeHomePath);
    await assertUndisturbed();
  }
}

/**
 * The original is renamed to its holding first, and only then does a replacement appear under the
 * old name. A kill between the two leaves that name empty, and the rollback links the holding back
 * to it.
 */
async function migrateLegacyFile(handle: CursorTransactionHandle, file: LegacyFileEntry): Promise<void> {
  const { realHome, journal } = handle;
  const { absolutePath: source, identity, original, migrated, mode } = file;
  const holding = join(realHome, await backedUpHolding(handle, file.relativeHomePath, 'file'));
  // A rename silently replaces a file that is already at its target, so the holding has to be
  // free.
  await assertPathAbsent(holding, 'Cursor legacy holding path');
  await journal.assertUnchanged();
  await assertLegacyFileUnchanged(realHome, file);
  await rename(source, holding);
  await flushFolder(dirname(source));
  // Cursor may have written between the last check and the rename. The bytes reveal a change of
  // content, and the identity reveals another file put in the place of the one in the snapshot.
  await verifyFileDescriptor(holding, describeBytes(original), 'Cursor legacy holding file');
  await assertEntryUnchanged(holding, 'file', identity, 'Cursor legacy holding file');
  await journal.assertUnchanged();
  // Without a replacement the file is only taken away. Replacement bytes of length zero still
  // count as one, and give an empty file.
  if (!migrated) return assertPathAbsent(source, 'Cursor removed legacy file');
  await publishNewFileByLink(source, migrated, mode);
  await verifyFileDescriptor(source, describeBytes(migrated), 'Cursor migrated file');
}

/**
 * Checks the folder against the snapshot, moves it by its recorded identity, and then compares the
 * tree at its new place, so that a change made during the move is noticed too.
 */
async function quarantineDirectory(handle: CursorTransactionHandle, directory: LegacyDirectoryEntry): Promise<void> {
  const { realHome, journal } = handle;
  const from = directory.relativeHomePath;
  // The backup is proven even if the folder turns out to be gone below, since it may then be the
  // last copy.
  const to = await backedUpHolding(handle, from, 'extension');
  // Cursor deletes the folder of an extension that it uninstalls.
  if (journal.record.phase === 'vsix-uninstalled' && !(await exists(realHome, from))) return;
  await assertLegacyDirectoryUnchanged(realHome, directory);
  await journal.assertUnchanged();
  const label = 'Cursor quarantined extension';
  await moveHomeFolder(realHome, { from, to, label }, directory.identity);
  await assertTreeMatches(join(realHome, to), directory.files, label);
}

/** Where an item is to go, once its copy in the backup has proven whole. */
async function backedUpHolding({ realHome, journal }: CursorTransactionHandle, source: string, what: string) {
  const mutation = journal.record.mutations.find(({ sourceRelativeHome }) => sourceRelativeHome === source);
  // A source that the journal does not list has no recorded holding to go to and no backup to
  // compare with, so it stays where it is.
  if (!mutation) throw new Error(`Cursor transaction lost a planned ${what} mutation`);
  await verifyLegacyBackupEntry(realHome, mutation);
  return mutation.holdingRelativeHome;
}
