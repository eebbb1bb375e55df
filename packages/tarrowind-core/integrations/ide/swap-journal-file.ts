/** Reads and writes the file that holds a swap journal. */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { MAX_JOURNAL_BYTES, readTextWithIdentity } from '../files/bounded-reads.ts';
import type { FileIdentity } from '../files/entry-identity.ts';
import { jsonLine } from '../files/journal/stored-records.ts';
import { PathFailure } from '../files/path-failure.ts';
import { type PlainSwapJournal, parsePlainSwapJournal } from './swap-journal.ts';

export interface SwapJournalText {
  value: unknown;
  text: string;
  identity: FileIdentity;
}

/** The JSON in a journal of any shape, or null when there is no journal. */
export async function readSwapJournalText(path: string, host: string): Promise<SwapJournalText | null> {
  // Only a missing journal gives null. One that is there but cannot be read, or is empty, fails
  // below, so that a caller does not take it for no journal.
  if (!(await linkStatus(path))) return null;
  const read = await readTextWithIdentity(path, MAX_JOURNAL_BYTES);
  if (!read?.text) throw new PathFailure(`${host} recovery journal is unsafe`, path);
  const { text, ...identity } = read;
  const value = parseJson(text);
  // Only text that does not parse is refused here. The shape is left to the caller, as
  // `readSwapJournal` does with its parser.
  if (value === undefined) throw new PathFailure(`${host} recovery journal is invalid`, path);
  return { value, text, identity };
}

/** Antigravity's journal, or null when there is none. */
export async function readSwapJournal(path: string): Promise<PlainSwapJournal | null> {
  const read = await readSwapJournalText(path, 'Antigravity');
  return read && parsePlainSwapJournal(read.value, 'Antigravity');
}

export async function writeSwapJournal(path: string, journal: PlainSwapJournal): Promise<void> {
  const text = jsonLine(journal);
  // Counts bytes rather than characters, as an `é` takes two. Reading has the same limit, so a
  // larger journal could not be read back for a recovery.
  if (Buffer.byteLength(text) > MAX_JOURNAL_BYTES) throw new Error('Antigravity recovery journal is too large');
  // Lies beside the journal, with a random part that keeps two writes from sharing a name:
  // `a.json` gives `.a.json.`, the id, then `.tmp`.
  const temporary = join(dirname(path), `.${basename(path)}.${randomUUID()}.tmp`);
  await replaceFile(path, text, { temporary });
}
