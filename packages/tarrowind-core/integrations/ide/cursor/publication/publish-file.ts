/**
 * Puts one file into a plugin's folder by a hard link from a finished temporary. So the file is whole from the moment
 * it has its name, and one that somebody else has put there meanwhile is never overwritten.
 */
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { makeFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { syncFile } from '../../../files/durable-writes.ts';
import {
  assertDirectoryIdentity,
  assertEntryUnchanged,
  type FileIdentity,
  readDirectoryIdentity,
  readEntryIdentity,
} from '../../../files/entry-identity.ts';
import { bytesMatchDescriptor, verifyFileDescriptor } from '../../../files/file-contents.ts';
import type { ManifestFileEntry } from '../../../files/file-trees.ts';
import { linkPinned } from '../../../files/journal/journal-folder.ts';
import { foldersAbove, type Guard, type RecordedTree } from '../../recorded-tree.ts';
import type { PublishTemp } from '../../swap-journal.ts';
import { type Reservation, releaseReservation, settleReservation, writeReserved } from './reserved-temporary.ts';

/**
 * Takes one file from a source tree to a destination tree: it makes the folders, reads and checks
 * the source, writes a temporary and links that to the final name. The journal learns of the
 * temporary through a reservation, which `reservationFor` builds alike for publishing and for
 * recovery, so both arrive at the same path. Folder identities are checked again after each wait
 * that could have let something change.
 */
const DESTINATION = 'Cursor reserved publish destination';

/** Where a transaction's publication temporary lies, and how its journal is told of it. */
export interface PublishJournal {
  /** The folder that holds the destination. */
  parent: string;
  parentIdentity: FileIdentity;
  /**
   * Part of the temporary's name, so a recovery finds the file only with the token of the run that
   * made it.
   */
  token: string;
  record(publishTemp: PublishTemp | null): Promise<void>;
}

/**
 * One object is meant to serve all files of a tree: with a fresh `directories` set, the second
 * file in a folder would fail on the folder made for the first.
 */
export interface Publication {
  source: RecordedTree;
  destination: RecordedTree;
  /** The folders in the destination that are this publication's own. Grows as folders are made. */
  directories: Set<string>;
  journal: PublishJournal;
}

/** `guard` is asked right before the file gets its name, and once more after. */
export async function publishFileExclusively(publication: Publication, entry: ManifestFileEntry, guard: Guard) {
  const { source, destination, journal } = publication;
  const { relativePath } = entry;
  const target = join(destination.root, relativePath);
  await makeFolders(publication, relativePath);
  // Read before anything is reserved, so a damaged source fails without leaving a temporary or a
  // journal record.
  const bytes = await readSource(source, entry);
  const targetParent = await readDirectoryIdentity(dirname(target), 'Cursor publish target parent');
  // An early way out before the journal is written to. A file that turns up after this is caught
  // by `linkPinned`, since a hard link cannot replace an existing name.
  if (await linkStatus(target)) throw new Error(`Cursor publish target appeared unexpectedly: ${relativePath}`);

  const reservation = reservationFor(journal, relativePath);
  const temporary = await writeReserved(reservation, bytes);
  await verifyFileDescriptor(temporary.path, entry, 'Cursor');
  await guard();
  // Writing the temporary and asking the guard took time, so the folders are checked once more
  // right before the link is made.
  await assertPublishTargetParent(destination, relativePath, targetParent);
  const whenTaken = `Cursor publish file appeared during exclusive publication: ${relativePath}`;
  // A hard link works only within one file system, so the journal's `parent` and the destination
  // must share one.
  await linkPinned(reservation, temporary, target, whenTaken);
  await syncFile(target);
  await assertPublishTargetParent(destination, relativePath, targetParent);
  await guard();
  // Comes last, so a failure in any step after the link leaves the temporary on record for
  // `recoverPublishReservation`. The linked file itself is not taken back here.
  await releaseReservation(reservation, temporary);
}

/** To run before an interrupted publication is undone or taken up again. */
export function recoverPublishReservation(journal: PublishJournal, recorded: PublishTemp): Promise<void> {
  // Settles the temporary alone. A target that had already got its name stays in place for the
  // caller to deal with.
  const whenForeign = 'Cursor publication temporary reservation changed before recovery';
  return settleReservation(reservationFor(journal, recorded.relativePath), recorded, whenForeign);
}

function reservationFor({ parent, parentIdentity, token, record }: PublishJournal, relativePath: string): Reservation {
  // The name depends on the token and not on the file, and `writeReserved` insists that the path
  // is free. Files of one transaction must therefore be published one after another.
  return {
    path: join(parent, `.vextal.tarrowind-publish-${token}`),
    label: 'Cursor publication temporary',
    parentIdentity,
    record: (temporary) => record(temporary && { relativePath, identity: temporary.identity }),
  };
}

async function makeFolders({ destination, directories }: Publication, relativePath: string): Promise<void> {
  for (const name of foldersAbove(relativePath)) {
    const path = join(destination.root, name);
    // A folder not yet in the set must be made by this publication. One that already exists is
    // refused and not adopted, because it may hold somebody else's files.
    if (!directories.has(name)) {
      await assertDirectoryIdentity(destination.root, destination.identity, DESTINATION);
      await makeFolder(path).catch((cause) => {
        if (errorCode(cause) !== 'EEXIST') throw cause;
        throw new Error(`Cursor publish directory appeared during exclusive publication: ${name}`, { cause });
      });
      directories.add(name);
    }
    // Runs for known folders too, since one made for an earlier file may have been replaced since.
    if (!(await linkStatus(path))?.isDirectory()) throw new Error(`Cursor publish directory is unsafe: ${name}`);
  }
}

async function readSource({ root, identity }: RecordedTree, entry: ManifestFileEntry): Promise<Buffer> {
  const path = join(root, entry.relativePath);
  await assertDirectoryIdentity(root, identity, 'Cursor publish source');
  // Pinned before the read and compared after it, so the bytes come from one unchanged file; the
  // descriptor check between them proves the content.
  const pinned = await readEntryIdentity(path, 'file', 'Cursor publish source file');
  const bytes = await readFile(path);
  if (!bytesMatchDescriptor(bytes, entry)) {
    throw new Error(`Cursor publish source changed while being read: ${entry.relativePath}`);
  }
  await assertEntryUnchanged(path, 'file', pinned, 'Cursor publish source file');
  return bytes;
}

/**
 * Folders on the way down need only be directories, but the root and the file's direct parent must
 * be the very ones seen before.
 */
async function assertPublishTargetParent({ root, identity }: RecordedTree, file: string, pinned: FileIdentity) {
  await assertDirectoryIdentity(root, identity, DESTINATION);
  for (const name of foldersAbove(file)) {
    if (!(await linkStatus(join(root, name)))?.isDirectory()) throw new Error('Cursor publish target parent is unsafe');
  }
  await assertDirectoryIdentity(dirname(join(root, file)), pinned, 'Cursor publish target parent');
}
