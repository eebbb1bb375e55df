/** Earlier versions of the app swapped Cursor's plugin by renames. Decides how such a swap ends, and records that. */
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { assertDirectoryIdentity, type FileIdentity, readDirectoryIdentity } from '../../../files/entry-identity.ts';
import { type ManifestFileEntry, manifestEntries, snapshotTree } from '../../../files/file-trees.ts';
import { writeGuardedFile } from '../../../files/journal/journal-file.ts';
import { assertJournalUnchanged, type JournalPlace } from '../../../files/journal/journal-folder.ts';
import { jsonLine } from '../../../files/journal/stored-records.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import type { ManagedPluginPaths } from '../../managed-roots.ts';
import { verifyCursorTree } from '../../prepared-tree.ts';
import { inventoryInterruptedPublish } from '../../proven-removal.ts';
import {
  type LegacyRecoveryJournal,
  parseLegacyRecovery,
  parsePlainSwapJournal,
  retainedBackupName,
  stageTransactionId,
} from '../../swap-journal.ts';
import type { SwapJournalText } from '../../swap-journal-file.ts';
import { assertPinnedPluginDirectory, pinPluginDirectory } from '../publication/plugin-identity.ts';

type Files = readonly ManifestFileEntry[];
/**
 * The two belong together: `commit` carries the identity of the verified destination,
 * `discard-stage` carries null, and `rollback` carries an identity only if a destination stood
 * there.
 */
type Decision = Pick<LegacyRecoveryJournal, 'direction' | 'destinationIdentity'>;

/** Which of the two folders stand in Cursor's root. */
export interface FoundFolders {
  hasBackup: boolean;
  hasDestination: boolean;
}

const DESTINATION = 'Cursor interrupted destination';

/** Moves nothing. When no decision can be proven, the old journal stays as it is. */
export async function convertLegacySwapJournal(
  paths: ManagedPluginPaths,
  place: JournalPlace,
  old: SwapJournalText,
  found: FoundFolders,
): Promise<SwapJournalText> {
  const { stageName, targetVersion, files } = parsePlainSwapJournal(old.value, 'Cursor');
  const transactionId = stageTransactionId(stageName);
  const stage = join(paths.parent, stageName);
  // A stage that is gone or differs from the recorded files is no error yet. It becomes null, and
  // matters to the decision only when the destination does not match and there is no backup.
  const stageIdentity = await pinExactTree(stage, files, 'Cursor staging directory').catch(() => null);
  // Unlike the stage, a backup that cannot be recorded throws, which ends the conversion before
  // anything is written.
  const backup = found.hasBackup ? await recordBackup(paths.backup) : { backupIdentity: null, backupFiles: null };
  const decision = await decide(paths.destination, files, found, stageIdentity !== null);
  // Read before it is written: what no recovery could read must not take the old journal's place.
  const value = parseLegacyRecovery({
    schemaVersion: 3,
    transactionId,
    stageName,
    stageIdentity,
    targetVersion,
    files,
    ...decision,
    ...backup,
    retainedBackupName: decision.direction === 'commit' && found.hasBackup ? retainedBackupName(transactionId) : null,
  });
  const text = jsonLine(value);
  // Asked right before the write, since the trees above take time to read and the journal could
  // change meanwhile. The old identity is handed to the write as well.
  await assertJournalUnchanged({ ...place, label: 'Cursor schema-1 recovery journal' }, old.identity, old.text);
  return { value, text, identity: await writeGuardedFile(place, transactionId, text, old.identity) };
}

/**
 * Without a destination, a backup means `rollback` and no backup means `discard-stage`. A
 * destination that matches exactly means `commit`, with or without a backup. One that does not
 * match means `rollback` if there is a backup, `discard-stage` if only the stage is whole, and
 * otherwise a refusal.
 */
async function decide(root: string, files: Files, found: FoundFolders, isStageWhole: boolean): Promise<Decision> {
  if (!found.hasDestination) {
    return { direction: found.hasBackup ? 'rollback' : 'discard-stage', destinationIdentity: null };
  }
  try {
    return { direction: 'commit', destinationIdentity: await pinExactTree(root, files, DESTINATION) };
  } catch (cause) {
    if (found.hasBackup) {
      // The destination may be a half-finished publish. It is pinned and its contents are checked
      // against the recorded files before its identity is recorded; a throw from either step
      // leaves the old journal in place.
      const identity = await pinPluginDirectory(root, DESTINATION);
      await inventoryInterruptedPublish({ root, identity, files });
      return { direction: 'rollback', destinationIdentity: identity };
    }
    // There is no backup to bring back, and the folder at the destination did not match, so no
    // identity is recorded for it.
    if (isStageWhole) return { direction: 'discard-stage', destinationIdentity: null };
    const refusal = 'Cursor interrupted install has neither a verified destination nor staging tree';
    throw new Error(`${refusal}: ${errorMessage(cause)}`, { cause });
  }
}

/**
 * The identity is read before the files are verified and compared again after. Otherwise a folder
 * swapped in between could leave the identity of one folder beside the verified contents of
 * another.
 */
async function pinExactTree(root: string, files: Files, label: string): Promise<FileIdentity> {
  const identity = await readDirectoryIdentity(root, label);
  await verifyCursorTree(root, files);
  await assertDirectoryIdentity(root, identity, label);
  return identity;
}

/**
 * There is no recorded list to compare the backup with, so its files are listed as they stand,
 * within the limits for an installed Cursor tree. The identity is checked on both sides of the
 * listing, as for the other trees.
 */
async function recordBackup(backup: string) {
  const label = 'Cursor recovery backup';
  const backupIdentity = await pinPluginDirectory(backup, label);
  const backupFiles = manifestEntries(await snapshotTree(backup, label, installedTreeLimits.cursor));
  await assertPinnedPluginDirectory(backup, backupIdentity, label);
  return { backupIdentity, backupFiles };
}
