/** Reads and writes the migration's journal. There is one at a time, and it is always replaced whole. */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, unlink } from '@tarrowind/shared/files/disk.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { MAX_JOURNAL_BYTES } from '../../../files/bounded-reads.ts';
import { jsonLine } from '../../../files/journal/stored-records.ts';
import { PathFailure } from '../../../files/path-failure.ts';
import { type AntigravityTransactionJournal, parseAntigravityTransactionJournal } from './journal.ts';
import { journalPath, journalStatus } from './journal-place.ts';

const unsafe = (path: string) => new PathFailure('Antigravity transaction journal is unsafe', path);

export async function readAntigravityJournal(realHome: string): Promise<AntigravityTransactionJournal | undefined> {
  const path = journalPath(realHome);
  const seen = await journalStatus(realHome);
  if (!seen) return undefined;
  const bytes = seen.isFile() && seen.size > 0 && seen.size <= MAX_JOURNAL_BYTES && (await readSeenFile(path, seen));
  if (!bytes) throw unsafe(path);
  const value = parseJson(bytes.toString('utf8'));
  if (value === undefined) throw new PathFailure('Antigravity transaction journal is invalid', path);
  try {
    return parseAntigravityTransactionJournal(value);
  } catch (cause) {
    throw new PathFailure(errorMessage(cause), path, { cause });
  }
}

export async function writeAntigravityJournal(realHome: string, journal: AntigravityTransactionJournal): Promise<void> {
  const path = journalPath(realHome);
  const seen = await journalStatus(realHome);
  if (seen && !seen.isFile()) throw unsafe(path);
  // It lists files as they were found. A name that no reader accepts would leave a journal that nothing can settle.
  const text = jsonLine(parseAntigravityTransactionJournal(journal));
  if (Buffer.byteLength(text) > MAX_JOURNAL_BYTES) throw new Error('Antigravity transaction journal is too large');
  await replaceFile(path, text, { temporary: join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`) });
}

export async function removeAntigravityJournal(realHome: string): Promise<void> {
  await unlink(journalPath(realHome));
  await flushFolder(dirname(journalPath(realHome)));
}
