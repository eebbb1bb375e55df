/** The outer journal on the disk. There is at most one, in Cursor's backups folder. */
import { join } from 'node:path';
import { MAX_JOURNAL_BYTES } from '../../../files/bounded-reads.ts';
import type { FileIdentity } from '../../../files/entry-identity.ts';
import { realPathOrNull } from '../../../files/home-paths.ts';
import { OpenJournal } from '../../../files/journal/open-journal.ts';
import { jsonLine } from '../../../files/journal/stored-records.ts';
import { CURSOR_BACKUPS } from '../legacy/snapshot.ts';
import { type CursorOuterJournal, JOURNAL_LABEL, parseCursorTransactionJournal } from './journal.ts';

export const OUTER_JOURNAL = `${CURSOR_BACKUPS}/.cursor-tarrowind-transaction.json`;

export interface CursorTransactionHandle {
  realHome: string;
  journal: OpenJournal<CursorOuterJournal>;
}

/**
 * Null means either that there is no home folder or that it holds no journal. A journal that is
 * there but invalid makes the parser throw, so damage is not mistaken for absence.
 */
export async function readCursorOuterJournal(home: string): Promise<CursorTransactionHandle | null> {
  const realHome = await realPathOrNull(home);
  if (!realHome) return null;
  const journal = await OpenJournal.read(realHome, OUTER_JOURNAL, parseCursorTransactionJournal, JOURNAL_LABEL);
  return journal && { realHome, journal };
}

/** A journal that could not be read again, or has no room left to record a rollback, would block Cursor for good. */
export function assertSettleable(record: CursorOuterJournal): void {
  // The widest values an identity is given here: 4294967295 for the device, with 10 digits, and
  // 18446744073709551615 for the inode, with 20.
  const identity = { device: 2 ** 32 - 1, inode: String(2n ** 64n - 1n) };
  // Builds the record as a rollback would leave it, with both identities filled in and a phase
  // name of 17 characters, which no other phase exceeds. Parsing it also proves that the record
  // can be read back.
  const longest = parseCursorTransactionJournal({
    ...record,
    phase: 'rollback-required',
    nativeRollbackQuarantine: { identity, manifestIdentity: identity },
  });
  // The limit is in bytes, and a path with characters outside ASCII takes more bytes than its
  // length tells.
  if (Buffer.byteLength(jsonLine(longest)) > MAX_JOURNAL_BYTES) throw new Error(`${JOURNAL_LABEL} is too large`);
}

export async function createCursorOuterJournal(
  realHome: string,
  parentIdentity: FileIdentity,
  record: CursorOuterJournal,
): Promise<CursorTransactionHandle> {
  // The parent identity was read before the backup was written, and it goes along so that the
  // journal is created in that same folder.
  const place = { path: join(realHome, OUTER_JOURNAL), label: JOURNAL_LABEL, parentIdentity };
  return { realHome, journal: await OpenJournal.create(place, parseCursorTransactionJournal, record) };
}
