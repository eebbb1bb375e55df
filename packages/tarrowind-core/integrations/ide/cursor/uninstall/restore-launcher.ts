/** Brings the user's command `vextal` back from a removal's archive, without overwriting any file of that name. */

import { readFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { flushFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { syncFile } from '../../../files/durable-writes.ts';
import { assertEntryUnchanged, identityOf } from '../../../files/entry-identity.ts';
import { bytesMatchDescriptor, fileMatchesDescriptor, verifyFileDescriptor } from '../../../files/file-contents.ts';
import { resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { linkPinned } from '../../../files/journal/journal-folder.ts';
import {
  type Reservation,
  releaseReservation,
  settleReservation,
  writeReserved,
} from '../publication/reserved-temporary.ts';
import { lostError, verifyCursorUninstallLauncherArchive } from './archive.ts';
import { type ArchivedLauncher, type CursorUninstallHandle, LAUNCHER_PATH } from './journal.ts';

const RESTORED = 'restored Cursor launcher';
const APPEARED =
  'A Vextal launcher appeared during Cursor uninstall recovery; Tarrowind preserved it and its verified archive';

/**
 * When this returns, a launcher that had moved is proven and on the disk; one that was put back by hand counts. One that
 * had not is as its owner wants it, whatever it holds by now.
 */
export async function restoreCursorLauncherFromArchive(removal: CursorUninstallHandle, launcher: ArchivedLauncher) {
  // The launcher is renamed before its phase is written. A stop between the two leaves the phase
  // `plugin-archived` with the launcher already in the archive, so either sign is enough to go on.
  // With neither, it has not moved.
  const isArchived = await resolveCursorLegacyPath(removal.realHome, launcher.archiveRelativeHome);
  if (!isArchived && removal.journal.record.phase !== 'launcher-archived') return;
  const path = join(removal.realHome, LAUNCHER_PATH);
  const reservation = await reservationOf(removal, launcher);
  const present = await linkStatus(path);
  if (present && !present.isFile()) throw new Error('Cursor uninstall launcher rollback destination is unsafe');
  // The right bytes count as a finished restore, whoever put them there. Other contents are left
  // alone and end the attempt.
  if (present && !(await fileMatchesDescriptor(path, launcher.descriptor))) {
    throw new Error('Cursor uninstall launcher rollback destination is not Tarrowind-owned');
  }
  // The temporary's name depends on the journal's id, so a second attempt would meet its own
  // leftover. It is settled even if the launcher is back, which covers a stop between the linking
  // and the release.
  if (launcher.restoreTemp) {
    await settleReservation(reservation, launcher.restoreTemp, 'Cursor launcher restore temporary reservation changed');
  }

  let identity = present && identityOf(present);
  if (!identity) {
    // The bytes are written and checked under a temporary name, so the command's own name does not
    // show a half-written file. Mode 0o755 lets everyone run it and the owner alone change it.
    const temporary = await writeReserved(reservation, await readArchived(removal, launcher), 0o755);
    await verifyFileDescriptor(temporary.path, launcher.descriptor, temporary.label);
    await removal.journal.assertUnchanged();
    await linkPinned(reservation, temporary, path, APPEARED);
    await releaseReservation(reservation, temporary);
    // The linked file is the temporary itself under a second name, so this is the identity to
    // expect at `path`.
    identity = temporary.identity;
  }
  // Done for a launcher that was already present too, as an earlier attempt may have linked it and
  // died before the flush.
  await syncFile(path);
  await flushFolder(dirname(path));
  if (!(await fileMatchesDescriptor(path, launcher.descriptor))) {
    throw new Error('Restored Cursor launcher changed before archive cleanup');
  }
  // Equal bytes alone would not show that this is still the file that was synced above, so its
  // identity is compared as well.
  await assertEntryUnchanged(path, 'file', identity, RESTORED);
}

async function readArchived(removal: CursorUninstallHandle, launcher: ArchivedLauncher): Promise<Buffer> {
  const { realHome } = removal;
  if (!(await resolveCursorLegacyPath(realHome, launcher.archiveRelativeHome))?.isFile()) {
    throw lostError(removal, 'Cursor uninstall rollback has neither its launcher nor its verified archive');
  }
  await verifyCursorUninstallLauncherArchive(realHome, launcher);
  const bytes = await readFile(join(realHome, launcher.archiveRelativeHome));
  // Checks the bytes in hand, because the file could have changed between its verification and the
  // read.
  if (bytesMatchDescriptor(bytes, launcher.descriptor)) return bytes;
  throw new Error('Cursor uninstall launcher archive changed while being read');
}

async function reservationOf({ realHome, journal }: CursorUninstallHandle, launcher: ArchivedLauncher) {
  const folder = posix.dirname(LAUNCHER_PATH);
  const status = await resolveCursorLegacyPath(realHome, folder);
  if (!status?.isDirectory()) throw new Error('Cursor uninstall launcher rollback parent is missing or unsafe');
  // Lies in the launcher's own folder, so that the link stays within one file system.
  return {
    path: join(realHome, folder, `.vextal.tarrowind-restore-${journal.record.id}`),
    label: 'Cursor launcher restore temporary',
    parentIdentity: identityOf(status),
    // Writes the launcher's entry as it was passed in, with `restoreTemp` replaced and the other
    // fields kept.
    record: (restoreTemp) => journal.update({ launcher: { ...launcher, restoreTemp } }),
  } satisfies Reservation;
}
