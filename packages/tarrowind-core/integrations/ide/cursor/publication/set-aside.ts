/** Clears an interrupted tree out of the way: deleted if all in it is ours, and otherwise kept under another name. */
import { dirname, join } from 'node:path';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { assertDirectoryIdentity, assertPathAbsent, type FileIdentity } from '../../../files/entry-identity.ts';
import { holdsUnprovenContent, removeProvenTree } from '../../proven-removal.ts';
import { ACTIVATION_MANIFEST, type Guard, type RecordedTree } from '../../recorded-tree.ts';
import { ensureDeactivated } from './activation-manifest.ts';

/**
 * The name is a sibling of the root, so setting a tree aside is a rename within one folder. With
 * root `.cursor/plugins/local/vextal` and token `stage-abc` it gives
 * `.cursor/plugins/local/.vextal.tarrowind-rejected-stage-abc`.
 */
export const rejectedPath = (root: string, token: string) => join(dirname(root), `.vextal.tarrowind-rejected-${token}`);

/**
 * The order matters: the folder is matched to its recorded identity before anything in it is
 * touched, and it is deactivated before its files go. A throw at one step keeps the later ones
 * from running.
 */
export async function rollBackInterruptedPublish(
  destination: RecordedTree,
  token: string,
  manifestIdentity: FileIdentity | null,
  guard: Guard,
): Promise<void> {
  await assertDirectoryIdentity(destination.root, destination.identity, 'Cursor interrupted publish destination');
  await ensureDeactivated(destination, token, manifestIdentity, guard);
  await removeProvenTree(destination, guard);
}

/** A plugin that Cursor may be running is never moved. */
export async function rejectInterruptedDestination(tree: RecordedTree, token: string, label: string): Promise<void> {
  await assertDirectoryIdentity(tree.root, tree.identity, label);
  if (await linkStatus(join(tree.root, ACTIVATION_MANIFEST))) {
    throw new Failure(
      agentFailures.cursor.stillActive,
      `${label} still has a live activation manifest and was preserved in place`,
    );
  }
  await movePinnedFolder(tree, rejectedPath(tree.root, token), label, `${label} quarantine`);
}

/**
 * Can be run again after a crash. No stage means there is nothing left to do, whether it was
 * deleted or already set aside, and two trees at once are refused because either could be the
 * recorded one.
 */
export async function settleStagingTree(stage: RecordedTree, token: string, guard: Guard): Promise<void> {
  const label = 'Cursor transactional recovery stage';
  const rejectedLabel = 'Cursor rejected staging quarantine';
  const rejected = rejectedPath(stage.root, `stage-${token}`);
  const [staged, setAside] = [await linkStatus(stage.root), await linkStatus(rejected)];
  if (staged && setAside) throw new Error('Cursor managed recovery found both staging and rejected staging trees');
  if (setAside && !setAside.isDirectory()) throw new Error(`${rejectedLabel} is unsafe`);
  // A tree set aside by an earlier run must still be the recorded stage, even though nothing more
  // is done with it.
  if (setAside) await assertDirectoryIdentity(rejected, stage.identity, rejectedLabel);
  if (!staged) return;
  if (!staged.isDirectory()) throw new Error(`${label} is unsafe`);
  await assertDirectoryIdentity(stage.root, stage.identity, label);
  try {
    await removeProvenTree(stage, guard);
  } catch (error) {
    // Only content that cannot be proven ours turns a failed removal into a move. Any other
    // failure is passed on with the stage left where it is.
    if (!(await holdsUnprovenContent(stage))) throw error;
    // The removal attempt and the content check have both been awaited by now, so the guard is
    // asked again right before the move.
    await guard();
    await movePinnedFolder(stage, rejected, label, rejectedLabel);
  }
}

/** Gives a folder a name that must be free, durably. The labels are of the folder before and after. */
export async function movePinnedFolder(
  { root, identity }: Pick<RecordedTree, 'root' | 'identity'>,
  to: string,
  label: string,
  movedLabel: string,
): Promise<void> {
  await assertPathAbsent(to, movedLabel);
  await assertDirectoryIdentity(root, identity, label);
  await rename(root, to);
  // Both parents must be flushed for the rename to last through a crash. The Set makes that one
  // flush when the two names share a folder.
  for (const folder of new Set([dirname(to), dirname(root)])) await flushFolder(folder);
  // A rename keeps the folder's identity, so a different one here means that something else was
  // moved or took the new name.
  await assertDirectoryIdentity(to, identity, movedLabel);
}
