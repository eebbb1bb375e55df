/** Switches a plugin off before any other file of it goes, so that Cursor never loads half of one. */
import { dirname, join } from 'node:path';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { flushFolder, rename, unlink } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import {
  assertDirectoryIdentity,
  assertEntryUnchanged,
  assertPathAbsent,
  assertSameIdentity,
  type FileIdentity,
  identityOf,
  readDirectoryState,
} from '../../../files/entry-identity.ts';
import { verifyFileDescriptor } from '../../../files/file-contents.ts';
import { TransactionId } from '../../../files/journal/stored-records.ts';
import { ACTIVATION_MANIFEST, type Guard, type RecordedTree, splitManifest } from '../../recorded-tree.ts';

const QUARANTINE = 'Cursor activation manifest quarantine';

/** The identity of the manifest, once its bytes have proven to be the recorded ones; null when there is none. */
export async function readLiveActivationManifest(tree: RecordedTree): Promise<FileIdentity | null> {
  const label = 'Cursor interrupted activation manifest';
  const path = join(tree.root, ACTIVATION_MANIFEST);
  const identity = await findFile(path, label);
  if (identity) await proveManifest(tree, path, identity, label);
  return identity;
}

/** The manifest is moved to a name that Cursor ignores and proven there, so that no file swapped in is deleted. */
export async function deactivateActivationManifest(
  tree: RecordedTree,
  token: string,
  identity: FileIdentity,
  guard?: Guard,
): Promise<void> {
  const live = join(tree.root, ACTIVATION_MANIFEST);
  const quarantine = manifestQuarantinePath(tree.root, token);
  await clearManifestQuarantine(tree, token, null, guard);
  await guard?.();
  await proveManifest(tree, live, identity, 'Cursor activation manifest');
  await assertPathAbsent(quarantine, QUARANTINE);
  await rename(live, quarantine);
  await flushFolder(dirname(live));
  if (await linkStatus(live))
    throw new Failure(agentFailures.cursor.stillActive, 'Cursor activation manifest remained live after deactivation');
  await clearManifestQuarantine(tree, token, identity, guard);
}

/** Finishes a deactivation that was interrupted after the move. */
export async function clearManifestQuarantine(
  tree: RecordedTree,
  token: string,
  expected: FileIdentity | null,
  guard?: Guard,
): Promise<void> {
  const path = manifestQuarantinePath(tree.root, token);
  const identity = await findFile(path, QUARANTINE);
  if (!identity) return;
  if (expected) assertSameIdentity(identity, expected, QUARANTINE);
  await guard?.();
  await proveManifest(tree, path, identity, QUARANTINE);
  await unlink(path);
  await flushFolder(dirname(path));
}

/** Leaves a tree inactive, wherever an earlier attempt stopped. A manifest must be the `recorded` one, if one is. */
export async function ensureDeactivated(
  tree: RecordedTree,
  token: string,
  recorded: FileIdentity | null,
  guard: Guard,
): Promise<void> {
  await clearManifestQuarantine(tree, token, recorded, guard);
  const live = await readLiveActivationManifest(tree);
  if (!live) return;
  if (recorded) assertSameIdentity(live, recorded, 'Cursor interrupted activation manifest');
  await deactivateActivationManifest(tree, token, live, guard);
}

function manifestQuarantinePath(root: string, token: string): string {
  if (!TransactionId.safeParse(token).success) {
    throw new Error('Cursor activation quarantine has an invalid transaction identity');
  }
  return join(root, '.cursor-plugin', `.plugin.json.vextal-tarrowind-deactivated-${token}`);
}

async function findFile(path: string, label: string): Promise<FileIdentity | null> {
  if ((await readDirectoryState(dirname(path), `${label} directory`)) === 'missing') return null;
  const status = await linkStatus(path);
  if (status && !status.isFile()) throw new Error(`${label} is unsafe`);
  return status ? identityOf(status) : null;
}

async function proveManifest(tree: RecordedTree, path: string, identity: FileIdentity, label: string): Promise<void> {
  await assertDirectoryIdentity(tree.root, tree.identity, 'Cursor deactivation destination');
  await verifyFileDescriptor(path, splitManifest(tree.files).manifest, 'Cursor');
  await assertEntryUnchanged(path, 'file', identity, label);
}
