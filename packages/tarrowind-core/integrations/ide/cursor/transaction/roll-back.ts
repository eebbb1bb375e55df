/**
 * Brings every legacy item and the previous plugin back. Every step first looks whether it is done already, so this can
 * be interrupted and run again; and an item that cannot come back keeps no other from it.
 */

import { readFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { link, unlink } from '@tarrowind/shared/files/disk.ts';
import { syncDirectory } from '../../../files/durable-writes.ts';
import { assertEntryUnchanged, readEntryIdentity } from '../../../files/entry-identity.ts';
import {
  bytesMatchDescriptor,
  fileMatchesDescriptor,
  removeVerifiedFile,
  verifyFileDescriptor,
} from '../../../files/file-contents.ts';
import { resolveHomeDirectory } from '../../../files/home-paths.ts';
import { namePath } from '../../name-path.ts';
import { verifyLegacyBackupEntry } from './backup.ts';
import type { CursorLegacyMutation, DirectoryMutation, FileMutation } from './journal.ts';
import type { CursorTransactionHandle } from './journal-file.ts';
import { cursorArchivePath, exists, has, moveTree, publishNewFileByLink, verifyHomeTree } from './moves.ts';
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

async function rollBackCursorMutation({ realHome, journal }: CursorTransactionHandle, mutation: CursorLegacyMutation) {
  const { id, legacyVsixIdentity } = journal.record;
  // No folder moves before the extension is gone, and from then on there is no way back. Cursor may well have updated
  // or deleted one meanwhile, which nobody could put right.
  if (mutation.kind === 'directory' && legacyVsixIdentity) return;
  await verifyLegacyBackupEntry(realHome, mutation);
  await (mutation.kind === 'file' ? restoreFile(realHome, mutation) : restoreDirectory(realHome, id, mutation));
}

async function restoreFile(realHome: string, mutation: FileMutation): Promise<void> {
  const { sourceRelativeHome, holdingRelativeHome, originalFile, replacement } = mutation;
  const [source, holding] = [join(realHome, sourceRelativeHome), join(realHome, holdingRelativeHome)];
  const label = 'Cursor legacy rollback holding';
  const isHeld = await has(realHome, holdingRelativeHome, 'file', 'Cursor rollback holding');
  const held = isHeld && (await readEntryIdentity(holding, 'file', label));
  if (held) await verifyFileDescriptor(holding, originalFile, label);

  if (await has(realHome, sourceRelativeHome, 'file', 'Cursor rollback file')) {
    if (await fileMatchesDescriptor(source, originalFile)) {
      if (held) await removeVerifiedFile(holding, originalFile, 'Cursor redundant rollback holding');
      return;
    }
    if (!replacement || !(await fileMatchesDescriptor(source, replacement))) {
      // A file that we never moved, or have put back already, is as its owner wants it, whatever it holds by now.
      if (!held) return;
      throw new Error(`Cursor migration replacement changed before rollback: ${source}`);
    }
    await removeVerifiedFile(source, replacement, 'Cursor migration replacement');
  }

  if (held) {
    await assertEntryUnchanged(holding, 'file', held, label);
    // Unlike a rename, a link fails if Cursor has just written a file of that name.
    await link(holding, source);
    await syncDirectory(dirname(source));
    await unlink(holding);
    await syncDirectory(dirname(holding));
  } else {
    await rebuildFromBackup(realHome, mutation);
  }
  await verifyFileDescriptor(source, originalFile, RESTORED);
}

async function rebuildFromBackup(realHome: string, mutation: FileMutation): Promise<void> {
  const { sourceRelativeHome, backupRelativeHome, originalFile, mode } = mutation;
  const copy = join(realHome, backupRelativeHome);
  const bytes = await readFile(copy);
  if (!bytesMatchDescriptor(bytes, originalFile)) {
    throw new Error(`Cursor migration backup changed before rollback: ${copy}`);
  }
  await resolveHomeDirectory(realHome, posix.dirname(sourceRelativeHome).split('/'), true, RESTORED);
  await publishNewFileByLink(join(realHome, sourceRelativeHome), bytes, mode);
}

/** A folder is never rebuilt from its copy: whether it should be there is Cursor's to say. */
async function restoreDirectory(realHome: string, id: string, mutation: DirectoryMutation): Promise<void> {
  const { sourceRelativeHome: source, holdingRelativeHome: holding, originalTree: files } = mutation;
  const archive = cursorArchivePath(id, mutation);
  const isInPlace = await has(realHome, source, 'directory', 'Cursor rollback path');
  const isHeld = await has(realHome, holding, 'directory', 'Cursor rollback holding');
  if (await exists(realHome, archive)) {
    await verifyHomeTree(realHome, archive, files, 'Cursor archived extension holding');
    if (!isInPlace || isHeld) throw new Error('Cursor extension rollback archive has an inconsistent active state');
  }
  if (!isInPlace && !isHeld) {
    throw new Error(
      `Cursor extension rollback has neither the active directory nor its transaction holding: ${join(realHome, source)}`,
    );
  }
  if (isInPlace) await verifyHomeTree(realHome, source, files, 'Cursor original extension');
  if (!isHeld) return;
  // Where Cursor has fetched the same folder again, ours is one too many.
  const to = isInPlace ? archive : source;
  await moveTree(realHome, { from: holding, to, files, label: 'Cursor extension rollback holding' });
}
