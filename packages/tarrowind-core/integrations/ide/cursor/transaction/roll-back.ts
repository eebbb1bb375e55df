/**
 * Brings every legacy item and the previous plugin back. Every step first looks whether it is done already, so this can
 * be interrupted and run again; and an item that cannot come back keeps no other from it.
 *
 * What we do not hold has never moved, or is back already. So it is as its owner wants it, whatever it holds by now.
 */

import { lstat, readFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { flushFolder, link, unlink } from '@tarrowind/shared/files/disk.ts';
import { isSameFile, linkStatus } from '@tarrowind/shared/files/link-status.ts';
import {
  bytesMatchDescriptor,
  fileMatchesDescriptor,
  removeVerifiedFile,
  verifyFileDescriptor,
} from '../../../files/file-contents.ts';
import { resolveHomeDirectory } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { verifyLegacyBackupEntry } from './backup.ts';
import type { CursorLegacyMutation, DirectoryMutation, FileMutation } from './journal.ts';
import type { CursorTransactionHandle } from './journal-file.ts';
import { cursorArchivePath, has, moveLegacyFolder, publishNewFileByLink, verifyHomeTree } from './moves.ts';
import { rollBackCursorNative } from './roll-back-plugin.ts';

const RESTORED = 'restored Cursor legacy file';

export async function rollBackCursorOuterJournal(handle: CursorTransactionHandle): Promise<void> {
  const { realHome } = handle;
  const { mutations, nativeDestinationRelativeHome } = handle.journal.record;
  const errors: unknown[] = [];
  const attempt = (path: string, work: () => Promise<void>) =>
    work()
      .catch(namePath(join(realHome, path)))
      .catch((error) => errors.push(error));
  for (const mutation of mutations.toReversed()) {
    await attempt(mutation.sourceRelativeHome, () => rollBackCursorMutation(handle, mutation));
  }
  await attempt(nativeDestinationRelativeHome, () => rollBackCursorNative(handle));
  if (errors.length === 0) return;
  throw new AggregateError(
    errors,
    `Cursor transaction rollback needs attention: ${errors.map(errorMessage).join('; ')}`,
  );
}

function rollBackCursorMutation({ realHome, journal }: CursorTransactionHandle, mutation: CursorLegacyMutation) {
  return mutation.kind === 'file'
    ? restoreFile(realHome, mutation)
    : restoreDirectory(realHome, journal.record.id, mutation);
}

async function restoreFile(realHome: string, mutation: FileMutation): Promise<void> {
  const { sourceRelativeHome, holdingRelativeHome, originalFile, replacement } = mutation;
  const [source, holding] = [join(realHome, sourceRelativeHome), join(realHome, holdingRelativeHome)];
  if (!(await has(realHome, holdingRelativeHome, 'file', 'Cursor rollback holding'))) {
    return rebuildLostFile(realHome, mutation);
  }
  await verifyLegacyBackupEntry(realHome, mutation);

  if (await has(realHome, sourceRelativeHome, 'file', 'Cursor rollback file')) {
    // A kill came after the link that puts it back.
    if (isSameFile(await lstat(source, { bigint: true }), await lstat(holding, { bigint: true }))) return drop(holding);
    if (await fileMatchesDescriptor(source, originalFile)) {
      return removeVerifiedFile(holding, originalFile, 'Cursor redundant rollback holding');
    }
    if (!replacement || !(await fileMatchesDescriptor(source, replacement))) {
      throw new PathFailure('Cursor migration replacement changed before rollback', source);
    }
    await removeVerifiedFile(source, replacement, 'Cursor migration replacement');
  }
  // Whatever it holds: had Cursor written to its file just as we moved it, that would have to come back too.
  // Unlike a rename, a link fails if Cursor has just written a file of that name.
  await link(holding, source);
  await flushFolder(dirname(source));
  await drop(holding);
}

async function drop(path: string): Promise<void> {
  await unlink(path);
  await flushFolder(dirname(path));
}

/** Where there is nothing, or only our replacement, somebody may have deleted what we held. The backup still has it. */
async function rebuildLostFile(realHome: string, mutation: FileMutation): Promise<void> {
  const { sourceRelativeHome, backupRelativeHome, originalFile, replacement, mode } = mutation;
  const [source, copy] = [join(realHome, sourceRelativeHome), join(realHome, backupRelativeHome)];
  const isTaken = (await linkStatus(source)) !== undefined;
  if (isTaken && !(replacement && (await fileMatchesDescriptor(source, replacement)))) return;

  await verifyLegacyBackupEntry(realHome, mutation);
  const bytes = await readFile(copy);
  if (!bytesMatchDescriptor(bytes, originalFile)) {
    throw new Error(`Cursor migration backup changed before rollback: ${copy}`);
  }
  if (isTaken && replacement) await removeVerifiedFile(source, replacement, 'Cursor migration replacement');
  await resolveHomeDirectory(realHome, posix.dirname(sourceRelativeHome).split('/'), true, RESTORED);
  await publishNewFileByLink(source, bytes, mode);
  await verifyFileDescriptor(source, originalFile, RESTORED);
}

/** A folder is never rebuilt from its copy: whether it should be there is Cursor's to say. */
async function restoreDirectory(realHome: string, id: string, mutation: DirectoryMutation): Promise<void> {
  const { sourceRelativeHome: source, holdingRelativeHome: holding, originalTree: files } = mutation;
  if (!(await has(realHome, holding, 'directory', 'Cursor rollback holding'))) return;
  await verifyLegacyBackupEntry(realHome, mutation);
  const isInPlace = await has(realHome, source, 'directory', 'Cursor rollback path');
  if (isInPlace) await verifyHomeTree(realHome, source, files, 'Cursor original extension');
  // Where Cursor has fetched the same folder again, ours is one too many.
  const to = isInPlace ? cursorArchivePath(id, mutation) : source;
  await moveLegacyFolder(realHome, { from: holding, to, label: 'Cursor extension rollback holding' });
}
