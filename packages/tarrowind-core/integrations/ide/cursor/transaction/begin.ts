/** Opens a transaction: backs the legacy items up, writes the journal, and moves an installed plugin aside. */
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import {
  assertPathAbsent,
  type FileIdentity,
  isSameIdentity,
  readDirectoryIdentity,
  readDirectoryState,
} from '../../../files/entry-identity.ts';
import { describeBytes } from '../../../files/file-contents.ts';
import { manifestEntries, snapshotTree } from '../../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../../files/home-paths.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import { CURSOR_PLUGIN_RELATIVE_HOME, managedCursorPaths } from '../../managed-roots.ts';
import { artifactEntries } from '../../prepared-tree.ts';
import type { RecordedTree } from '../../recorded-tree.ts';
import { recoverCursorManagedInstall } from '../install/recover-install.ts';
import { assertCursorLegacySnapshot, type ScopedLegacySnapshot } from '../legacy/current-state.ts';
import { assertCursorLegacySnapshotUnchanged, CURSOR_BACKUPS, type CursorLegacySnapshot } from '../legacy/snapshot.ts';
import type { CursorInstalledGuard } from '../owners/installed-plugin.ts';
import {
  assertPinnedPluginDirectory,
  pinPluginDirectory,
  readCursorNativeVersion,
  verifyHomePluginDirectory,
} from '../publication/plugin-identity.ts';
import { writeCursorLegacyBackup } from './backup.ts';
import {
  type CursorLegacyMutation,
  type CursorOuterJournal,
  JOURNAL_LABEL,
  mutationPaths,
  rollbackPathOf,
} from './journal.ts';
import {
  assertSettleable,
  type CursorTransactionHandle,
  createCursorOuterJournal,
  OUTER_JOURNAL,
} from './journal-file.ts';
import { exists, moveHomeFolder } from './moves.ts';

const PLUGIN = 'Cursor native plugin';
const ROLLBACK = 'Cursor native rollback';

/** Earlier transactions must have been settled. */
export async function beginCursorOuterTransaction(
  session: IntegrationSession,
  artifact: PreparedArtifact,
  snapshot: ScopedLegacySnapshot,
  guard: CursorInstalledGuard,
): Promise<CursorTransactionHandle> {
  // The snapshot is checked before recovery of a managed install, so a stale preview stops here,
  // before that recovery can change anything. The inner function checks the snapshot once more,
  // since the recovery has run in between.
  await assertCursorLegacySnapshot(session, snapshot);
  await recoverCursorManagedInstall(session.home, true);
  return beginCursorTransaction(session.home, artifact, snapshot, guard);
}

/** A failure leaves the user's files as they were. */
export async function beginCursorTransaction(
  home: string,
  artifact: PreparedArtifact,
  snapshot: CursorLegacySnapshot,
  guard: CursorInstalledGuard,
): Promise<CursorTransactionHandle> {
  const { id, realHome } = snapshot;
  // The snapshot's paths were resolved under `realHome`. If the home now leads elsewhere, the
  // journal would describe files in a different place.
  if ((await realpath(home)) !== realHome) throw new Error('Cursor home changed after migration preview');
  await assertCursorLegacySnapshotUnchanged(snapshot);
  const backups = await resolveHomeDirectory(realHome, CURSOR_BACKUPS.split('/'), true, 'Cursor backup');
  // Pins the backups folder now. The journal is created with this identity, so it is tied to the
  // folder seen here even though the backup is written in between.
  const parentIdentity = await readDirectoryIdentity(backups, `${JOURNAL_LABEL} parent`);
  // An open journal must be settled, not overwritten: it may be the only record of where an
  // earlier run put the user's files.
  await assertPathAbsent(join(realHome, OUTER_JOURNAL), JOURNAL_LABEL);
  const { destination } = await managedCursorPaths(realHome, true);
  await assertPathAbsent(join(realHome, rollbackPathOf(id)), `${ROLLBACK} path`);
  // Read before the record is built, because the journal must list the old plugin's files before
  // that plugin is moved.
  const previous = await capturePrevious(destination, guard);

  const record: CursorOuterJournal = {
    schemaVersion: 2,
    id,
    phase: 'prepared',
    targetVersion: artifact.version,
    legacyVsixIdentity: snapshot.legacyVsixIdentity,
    nativeDestinationRelativeHome: CURSOR_PLUGIN_RELATIVE_HOME,
    nativeBackupRelativeHome: rollbackPathOf(id),
    previousNativeFiles: previous && [...previous.files],
    installedNativeFiles: artifactEntries(artifact),
    mutations: mutationsOf(snapshot),
    nativeRollbackQuarantine: null,
  };
  // Checked while nothing has been written for this transaction, so a record that is too large
  // costs the user nothing.
  assertSettleable(record);
  // The backup comes before the journal. A crash between the two leaves only an extra copy, while
  // the reverse order could leave a journal that names copies which do not exist.
  await writeCursorLegacyBackup(snapshot);
  // Each legacy item will wait under its holding name later on. A name already in use is found
  // here, before the journal exists and before anything moves.
  for (const { holdingRelativeHome } of record.mutations) {
    await assertPathAbsent(join(realHome, holdingRelativeHome), 'Cursor legacy holding path');
  }
  // From here on a crash can be recovered, since the journal names both ends of the coming move.
  // Moving the plugin first would leave a crash with no record of it.
  const handle = await createCursorOuterJournal(realHome, parentIdentity, record);
  if (previous) await setPreviousAside(handle, previous).catch((cause) => abandon(handle, previous.identity, cause));
  return handle;
}

/**
 * Compares the disk with what the preview saw. Missing in both gives null, and missing in just one
 * throws. When both have a plugin, its identity and version must match the guard before its files
 * are listed.
 */
async function capturePrevious(root: string, guard: CursorInstalledGuard): Promise<RecordedTree | null> {
  if ((await readDirectoryState(root, PLUGIN)) === 'missing') {
    if (guard.state === 'missing') return null;
    throw new Error('The installed Cursor Vextal plugin disappeared after preview; Tarrowind left it untouched');
  }
  if (guard.state === 'missing') {
    throw new Error('A Cursor Vextal plugin appeared after preview; Tarrowind left it unchanged.');
  }
  // Identity and version catch different changes: a replaced folder has a new identity, while an
  // update written into the same folder shows only in its version.
  const identity = await pinPluginDirectory(root, PLUGIN);
  if (!isSameIdentity(identity, guard.identity)) {
    throw new Error('The installed Cursor Vextal plugin changed after preview; Tarrowind left it untouched');
  }
  if ((await readCursorNativeVersion(root, PLUGIN)) !== guard.version) {
    throw new Error('The installed Cursor Vextal version changed after preview; Tarrowind left it untouched');
  }
  const files = manifestEntries(await snapshotTree(root, PLUGIN, installedTreeLimits.cursor));
  // The version and the files were read by path, so the pin is checked again to show that they
  // came from the folder pinned above.
  await assertPinnedPluginDirectory(root, identity, PLUGIN);
  return { root, identity, files };
}

/**
 * Turns the snapshot into journal entries, files first and then directories. The parser works out
 * each holding path again from the entry's position, so the numbering here must equal the place in
 * the joined list.
 */
function mutationsOf({ id, files, directories }: CursorLegacySnapshot): CursorLegacyMutation[] {
  const ofFiles = files.map(
    ({ role, relativeHomePath, mode, original, migrated }, index): CursorLegacyMutation => ({
      kind: 'file',
      role,
      ...mutationPaths(id, relativeHomePath, index),
      mode,
      originalFile: describeBytes(original),
      originalTree: null,
      replacement: migrated && describeBytes(migrated),
    }),
  );
  // Numbering goes on after the files. With two files and one directory, the files get 0 and 1 and
  // the directory gets 0 added to 2, which is its index in the returned array.
  const ofDirectories = directories.map(
    (directory, index): CursorLegacyMutation => ({
      kind: 'directory',
      role: 'extension',
      ...mutationPaths(id, directory.relativeHomePath, files.length + index),
      mode: null,
      originalFile: null,
      originalTree: manifestEntries(directory.files),
      replacement: null,
    }),
  );
  return [...ofFiles, ...ofDirectories];
}

/**
 * The plugin is checked against the recorded files just before the move and again under its new
 * name, and the journal is checked to be unchanged in between. Any throw here leads to `abandon`.
 */
async function setPreviousAside({ realHome, journal }: CursorTransactionHandle, { identity, files }: RecordedTree) {
  const { nativeDestinationRelativeHome: from, nativeBackupRelativeHome: to } = journal.record;
  await verifyHomePluginDirectory(realHome, from, files, PLUGIN);
  await journal.assertUnchanged();
  await moveHomeFolder(realHome, { from, to, label: ROLLBACK }, identity);
  await verifyHomePluginDirectory(realHome, to, files, ROLLBACK);
}

/** If the plugin cannot come back, the journal stays for the next settling. */
async function abandon({ realHome, journal }: CursorTransactionHandle, identity: FileIdentity, cause: unknown) {
  // The two names are swapped compared with `setPreviousAside`, since this move goes back.
  const { nativeDestinationRelativeHome: to, nativeBackupRelativeHome: from } = journal.record;
  try {
    const label = 'Cursor native restore';
    // The failure may have come before or after the move. Only when the folder is at the rollback
    // name is there anything to bring back.
    if (await exists(realHome, from)) await moveHomeFolder(realHome, { from, to, label }, identity);
  } catch (second) {
    const trouble = `native destination restore needs attention: ${errorMessage(second)}`;
    // Thrown before the journal is removed, so the record of where the plugin waits outlives this
    // failure. The message tells both troubles, and the first stays on as the cause.
    throw new Error(`${errorMessage(cause)}; ${trouble}`, { cause });
  }
  // The first failure is the one to tell; a journal that stays is met by the next settling.
  await journal.remove().catch(() => {});
  throw cause;
}
