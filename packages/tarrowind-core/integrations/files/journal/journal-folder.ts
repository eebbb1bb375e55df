/** The single changes of a journal's folder. Each is made only while the folder and the file are the pinned ones. */
import { dirname } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import {
  close,
  emptyFile,
  flush,
  flushFolder,
  link,
  openExisting,
  unlink,
  write,
} from '@tarrowind/shared/files/disk.ts';
import { MAX_JOURNAL_BYTES, readTextWithIdentity } from '../bounded-reads.ts';
import {
  assertDirectoryIdentity,
  assertEntryUnchanged,
  assertSameIdentity,
  type FileIdentity,
  identityOf,
  readEntryIdentity,
} from '../entry-identity.ts';

/** Where a journal lies, and what it is called in messages. */
export interface JournalPlace {
  path: string;
  label: string;
  parentIdentity: FileIdentity;
}

export interface PinnedFile {
  path: string;
  identity: FileIdentity;
  label: string;
}

export function assertParentUnchanged({ path, label, parentIdentity }: JournalPlace): Promise<void> {
  return assertDirectoryIdentity(dirname(path), parentIdentity, `${label} parent`);
}

export async function assertFileText(path: string, identity: FileIdentity, text: string, label: string): Promise<void> {
  const found = await readTextWithIdentity(path, MAX_JOURNAL_BYTES);
  if (!found) throw new Error(`${label} disappeared`);
  assertSameIdentity(found, identity, label);
  if (found.text !== text) throw new Error(`${label} contents changed`);
}

export async function assertJournalUnchanged(place: JournalPlace, identity: FileIdentity, text: string): Promise<void> {
  await assertParentUnchanged(place);
  await assertFileText(place.path, identity, text, place.label);
  await assertParentUnchanged(place);
}

/** Gives a file a second name. If that name is taken, fails with `whenTaken` and overwrites nothing. */
export async function linkPinned(
  place: JournalPlace,
  file: PinnedFile,
  path: string,
  whenTaken: string,
): Promise<void> {
  await assertParentUnchanged(place);
  await assertEntryUnchanged(file.path, 'file', file.identity, file.label);
  await link(file.path, path).catch((cause) => {
    throw errorCode(cause) === 'EEXIST' ? new Error(whenTaken, { cause }) : cause;
  });
  await flushFolder(dirname(path));
  await assertParentUnchanged(place);
  assertSameIdentity(await readEntryIdentity(path, 'file', file.label), file.identity, file.label);
}

export async function unlinkPinned(place: JournalPlace, file: PinnedFile): Promise<void> {
  await assertParentUnchanged(place);
  await assertEntryUnchanged(file.path, 'file', file.identity, file.label);
  await unlink(file.path);
  await flushFolder(dirname(file.path));
  await assertParentUnchanged(place);
}

/** Keeps the journal's inode, on which every later check relies. It may tear: a whole copy must lie beside it. */
export async function rewriteFileInPlace(place: JournalPlace, pinned: FileIdentity, text: string): Promise<void> {
  const { path, label } = place;
  await assertParentUnchanged(place);
  const file = await openExisting(path);
  try {
    const status = await file.handle.stat({ bigint: true });
    if (!status.isFile()) throw new Error(`${label} is not a regular file`);
    assertSameIdentity(identityOf(status), pinned, label);
    await emptyFile(file);
    await write(file, text);
    await flush(file);
  } finally {
    await close(file);
  }
  await assertEntryUnchanged(path, 'file', pinned, label);
  if (!(await holdsText(path, text))) throw new Error(`${label} rewrite could not be verified`);
  await assertParentUnchanged(place);
}

export async function holdsText(path: string, text: string): Promise<boolean> {
  return (await readTextWithIdentity(path, MAX_JOURNAL_BYTES))?.text === text;
}
