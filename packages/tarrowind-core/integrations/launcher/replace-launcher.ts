/** Exchanges a legacy `vextal` command for the current one in a single rename, so that there is always one that works. */
import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, link, rename, setMode, unlink } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { failedStep } from '../failures.ts';
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../files/bounded-reads.ts';
import { identityOf, isSameIdentity } from '../files/entry-identity.ts';
import { type CommandResult, successResult } from '../runtime/command-runner.ts';
import { safeCliLauncherPath } from './launcher-path.ts';
import { runtimeCliLauncherScript } from './launcher-scripts.ts';
import type { LauncherMigration } from './legacy-launchers.ts';

const FAILED = 'MANAGED_LAUNCHER_FAILED';

/** Never fails: a failure is a result, and leaves the legacy launcher as it was or puts that very file back. */
export async function migrateLegacyCliLauncher(
  home: string,
  migration: LauncherMigration,
  hasDispatcher: () => Promise<boolean>,
): Promise<CommandResult> {
  const { launcherPath } = migration;
  // Both names lie beside the launcher, because a rename replaces a file in one step only within
  // one file system, and a hard link cannot leave it either. The random part keeps two runs apart.
  const sibling = (ending: string) => join(dirname(launcherPath), `.vextal-launcher-${randomUUID()}.${ending}`);
  const [temporary, backup] = [sibling('tmp'), sibling('backup')];
  try {
    await checkBeforehand(home, migration, hasDispatcher);
    // The rename is the last step in there, so an error up to this point means that the launcher's
    // path has not been changed and only the two helper files need to go.
    await replace(home, migration, temporary, backup);
  } catch (error) {
    // The backup is but a second name of the launcher: renamed over it, both names would stay.
    for (const path of [temporary, backup]) await removeFile(path).catch(() => {});
    return failedStep(error, FAILED);
  }
  try {
    // Once the rename has happened, an error calls for a rollback. The folder is flushed before
    // the backup goes, or a power cut could undo the rename after the old file had lost its other
    // name.
    await flushFolder(dirname(launcherPath));
    if (!(await isReplaced(migration))) throw new Error('Tarrowind could not verify the migrated Vextal CLI launcher');
    await unlink(backup);
  } catch (error) {
    // Gives an empty text when the old launcher is back. Otherwise the backup stays, and the
    // message names its path so that the user can restore it by hand.
    const trouble = await rollBack(migration, backup).then(
      () => '',
      (second) => `; launcher backup preserved at ${backup}: ${errorMessage(second)}`,
    );
    return failedStep(error, FAILED, trouble);
  }
  // The new launcher is on the disk already; at worst a power cut brings the backup's name back.
  await flushFolder(dirname(launcherPath)).catch(() => {});
  return successResult(`Migrated Vextal CLI launcher at ${launcherPath}`);
}

async function checkBeforehand(home: string, migration: LauncherMigration, hasDispatcher: () => Promise<boolean>) {
  if ((await safeCliLauncherPath(home)) !== migration.launcherPath) {
    throw new Error('The Vextal CLI launcher directory is no longer a safe directory inside the user home');
  }
  if (!(await hasDispatcher())) {
    throw new Error(
      'The native Vextal plugin cache has no regular CLI dispatcher; Tarrowind kept the working legacy launcher',
    );
  }
  if (!(await isAsPreviewed(migration))) {
    throw new Error('The legacy Vextal CLI launcher changed after preview; Tarrowind left it untouched');
  }
}

async function replace(home: string, migration: LauncherMigration, temporary: string, backup: string): Promise<void> {
  const { hostId, launcherPath } = migration;
  // A hard link keeps the old file itself, with its identity and mode, reachable after the rename
  // has taken its first name.
  await link(launcherPath, backup);
  const pinned = await linkStatus(backup);
  // The launcher could have been exchanged between the check and the link; then the backup would
  // hold a file that the user was not shown.
  if (!pinned?.isFile() || !isSameIdentity(identityOf(pinned), migration)) {
    throw new Error('Tarrowind could not pin the legacy Vextal CLI launcher backup');
  }
  await writeFlushedFile(temporary, runtimeCliLauncherScript(hostId), 0o700);
  await setMode(temporary, 0o755);
  // Looked at again right before the exchange, since writing and flushing took time in which
  // another program could have changed the launcher.
  if (!(await isAsPreviewed(migration))) {
    throw new Error('The legacy Vextal CLI launcher changed during replacement; Tarrowind left it untouched');
  }
  if ((await safeCliLauncherPath(home)) !== launcherPath) {
    throw new Error('The Vextal CLI launcher directory changed during replacement; Tarrowind left it untouched');
  }
  await rename(temporary, launcherPath);
}

async function rollBack(migration: LauncherMigration, backup: string): Promise<void> {
  // Another program may have written here since; its file must not be overwritten by the backup.
  if (!(await isReplaced(migration))) throw new Error('the replacement launcher changed before rollback');
  await rename(backup, migration.launcherPath);
  await flushFolder(dirname(migration.launcherPath));
}

async function isAsPreviewed(migration: LauncherMigration): Promise<boolean> {
  const file = await readTextWithIdentity(migration.launcherPath, MAX_METADATA_BYTES);
  // Text alone is not enough: a new file with the same content has another identity and counts as
  // changed.
  return file?.text === migration.legacyContent && isSameIdentity(file, migration);
}

async function isReplaced({ hostId, launcherPath }: LauncherMigration): Promise<boolean> {
  // Goes by the text alone, as the identity of the new file is not recorded.
  return (await readTextWithIdentity(launcherPath, MAX_METADATA_BYTES))?.text === runtimeCliLauncherScript(hostId);
}
