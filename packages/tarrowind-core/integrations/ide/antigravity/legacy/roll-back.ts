/** Puts back what a migration that was not committed has moved. */
import { dirname, join } from 'node:path';
import { rename } from '@tarrowind/shared/files/disk.ts';
import { syncDirectory } from '../../../files/durable-writes.ts';
import {
  assertEntryUnchanged,
  assertPathAbsent,
  readDirectoryIdentity,
  readEntryIdentity,
} from '../../../files/entry-identity.ts';
import { removeVerifiedFile, verifyFileDescriptor } from '../../../files/file-contents.ts';
import { holdsUnprovenContent } from '../../proven-removal.ts';
import { PLUGIN_RELATIVE_HOME } from '../plugin-roots.ts';
import type { AntigravityLegacyMutation, AntigravityTransactionJournal } from './journal.ts';
import { assertRecordedTree, locate, removeRecordedTree } from './recorded-items.ts';

export async function rollbackLegacyMutation(realHome: string, mutation: AntigravityLegacyMutation): Promise<void> {
  const { kind, replacement } = mutation;
  const assertOriginal = (path: string, label: string) =>
    mutation.kind === 'file'
      ? verifyFileDescriptor(path, mutation.originalFile, label)
      : assertRecordedTree(path, mutation.originalTree, label);
  const source = await locate(realHome, mutation.sourceRelativeHome);
  const holding = await locate(realHome, mutation.holdingRelativeHome);
  if (holding.isTaken) {
    const identity = await readEntryIdentity(holding.path, kind, 'Antigravity holding');
    await assertOriginal(holding.path, `Antigravity legacy holding ${kind}`);
    if (source.isTaken && replacement)
      await removeVerifiedFile(source.path, replacement, 'Antigravity legacy replacement');
    else if (source.isTaken) throw new Error(`Antigravity legacy rollback destination is occupied: ${source.path}`);
    await assertEntryUnchanged(holding.path, kind, identity, 'Antigravity holding');
    await moveToFreeName(holding.path, source.path, 'Antigravity legacy restore destination');
  }
  await assertOriginal(source.path, `Antigravity restored legacy ${kind}`);
}

export async function rollbackNativePlugin(realHome: string, journal: AntigravityTransactionJournal): Promise<void> {
  const previous = journal.previousNativeFiles;
  const destination = await locate(realHome, journal.nativeDestinationRelativeHome);
  const backup = await locate(realHome, journal.nativeBackupRelativeHome);
  if (!previous) {
    if (backup.isTaken) throw new Error(`Antigravity transaction has an unexpected native backup: ${backup.path}`);
    if (destination.isTaken) await clearDestination(destination.path, journal);
    return;
  }
  if (!backup.isTaken) {
    if (!destination.isTaken)
      throw new Error('Antigravity previous native plugin and rollback backup are both missing');
    return assertRecordedTree(destination.path, previous, 'Antigravity previous native plugin');
  }
  const label = 'Antigravity previous native backup';
  const identity = await readDirectoryIdentity(backup.path, label);
  await assertRecordedTree(backup.path, previous, label);
  if (destination.isTaken) await clearDestination(destination.path, journal);
  await assertEntryUnchanged(backup.path, 'directory', identity, label);
  await moveToFreeName(backup.path, destination.path, 'Antigravity native rollback destination');
  await assertRecordedTree(destination.path, previous, 'Antigravity restored native plugin');
}

/** What `agy` left half done may hold half a file, which nothing proves to be ours: such a copy is kept aside. */
async function clearDestination(root: string, journal: AntigravityTransactionJournal): Promise<void> {
  const label = 'Antigravity replacement native plugin';
  const tree = { root, identity: await readDirectoryIdentity(root, label), files: journal.installedNativeFiles };
  const isOfAgy = journal.nativeDestinationRelativeHome === PLUGIN_RELATIVE_HOME.agy;
  if (!isOfAgy || !(await holdsUnprovenContent(tree))) return removeRecordedTree(root, tree.files, label);
  await moveToFreeName(
    root,
    join(dirname(root), `.vextal.tarrowind-rejected-${journal.id}`),
    'Antigravity rejected plugin',
  );
}

async function moveToFreeName(from: string, to: string, label: string): Promise<void> {
  await assertPathAbsent(to, label);
  await rename(from, to);
  await syncDirectory(dirname(to));
}
