/**
 * A temporary file that a journal knows of at every moment: it is announced before it is made, and stays empty until
 * its identity is recorded. So a recovery can always tell it from somebody else's file of that name.
 */

import { flush, setModeOfOpenFile, write } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { fillNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { assertPathAbsent, type FileIdentity, identityOf } from '../../../files/entry-identity.ts';
import {
  assertParentUnchanged,
  type JournalPlace,
  type PinnedFile,
  unlinkPinned,
} from '../../../files/journal/journal-folder.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';

export interface RecordedTemporary {
  identity: FileIdentity | null;
}

export interface Reservation extends JournalPlace {
  /** Writes to the journal; null says that there is no temporary. */
  record(temporary: RecordedTemporary | null): Promise<void>;
}

/** Makes the temporary and fills it. It is open to its owner only, or has exactly `mode` once it is whole. */
export async function writeReserved(reservation: Reservation, bytes: Uint8Array, mode?: number): Promise<PinnedFile> {
  const { path } = reservation;
  const label = `${reservation.label} file`;
  await assertPathAbsent(path, label);
  await reservation.record({ identity: null });
  await assertParentUnchanged(reservation);
  const identity = await fillNewFile(path, 0o600, async (file) => {
    const identity = identityOf(await file.handle.stat({ bigint: true }));
    await reservation.record({ identity });
    await write(file, bytes);
    if (mode !== undefined) await setModeOfOpenFile(file, mode);
    await flush(file);
    return identity;
  });
  return { path, identity, label };
}

export async function releaseReservation(reservation: Reservation, temporary: PinnedFile): Promise<void> {
  await unlinkPinned(reservation, temporary);
  await reservation.record(null);
}

/** Removes what an interrupted run left. Whether the file had got its real name by then does not matter. */
export async function settleReservation(
  reservation: Reservation,
  recorded: RecordedTemporary,
  whenForeign: string,
): Promise<void> {
  const { path, label } = reservation;
  await assertParentUnchanged(reservation);
  const status = await linkStatus(path);
  if (!status) return reservation.record(null);
  const identity = recorded.identity ?? identityOf(status);
  if (!recorded.identity) {
    if (!status.isFile() || status.size > 0n) throw new PathFailure(whenForeign, path);
    await reservation.record({ identity });
  }
  await releaseReservation(reservation, { path, identity, label: `${label} file` }).catch(namePath(path));
}
