/** Finishes or undoes a swap in the app's own root, going by what is on the disk. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { flushFolder, rename, unlink } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { readDirectoryIdentity, readDirectoryState } from '../../files/entry-identity.ts';
import { namePath, PathFailure } from '../../files/path-failure.ts';
import { tellingWhatHoldsUp } from '../../hosts/attention-path.ts';
import { type ManagedPluginPaths, managedAntigravityPaths } from '../managed-roots.ts';
import { verifyAntigravityTree } from '../prepared-tree.ts';
import type { PlainSwapJournal } from '../swap-journal.ts';
import { archiveReplacedPlugin } from './archives.ts';
import { assertOwnedVersion, type PinnedPlugin, pinAntigravityPlugin } from './owned-plugin.ts';

const BACKUP = 'Antigravity recovery backup';
const STAGE = 'Antigravity staging directory';
const DESTINATION = 'Antigravity interrupted destination';

const isThere = async (path: string, label: string) => (await readDirectoryState(path, label)) === 'directory';

export async function recoverAntigravityManagedInstall(home: string, create: boolean): Promise<ManagedPluginPaths> {
  const paths = await managedAntigravityPaths(home, create);
  const journal =
    (await linkStatus(paths.journal)) &&
    (await (await import('../swap-journal-file.ts')).readSwapJournal(paths.journal).catch(namePath(paths.journal)));
  const backup =
    (await isThere(paths.backup, 'Antigravity backup')) && (await pinAntigravityPlugin(paths.backup, BACKUP));
  const hasDestination = await isThere(paths.destination, 'Antigravity Vextal plugin');
  if (!journal) {
    if (backup && hasDestination) throw new PathFailure('Antigravity recovery backup needs attention', paths.backup);
    if (backup) await restoreBackup(paths, backup);
    return paths;
  }

  const stagePath = join(paths.parent, journal.stageName);
  const stage = (await isThere(stagePath, STAGE)) && (await pinTarget(stagePath, journal, STAGE));
  // The new plugin goes in by one rename. So what stands in its place beside a stage is somebody else's; and without
  // one it is the new plugin, which is as its owner wants it by now.
  if (backup && hasDestination && stage) {
    await pinTarget(paths.destination, journal, DESTINATION).catch(tellingWhatHoldsUp('antigravity', home));
  }
  if (backup && hasDestination) await archiveReplacedPlugin(home, paths.backup, randomUUID());
  else if (backup) await restoreBackup(paths, backup);
  await endSwap(paths);
  if (stage) await removeStage(stagePath, stage);
  return paths;
}

/** Passes only for the very plugin that the journal is about. */
async function pinTarget(directory: string, journal: PlainSwapJournal, label: string): Promise<PinnedPlugin> {
  const target = { identity: await readDirectoryIdentity(directory, label), version: journal.targetVersion };
  await assertOwnedVersion(directory, target, label).catch(namePath(directory));
  await verifyAntigravityTree(directory, journal.files).catch(namePath(directory));
  return target;
}

async function restoreBackup(paths: ManagedPluginPaths, backup: PinnedPlugin): Promise<void> {
  await assertOwnedVersion(paths.backup, backup, BACKUP);
  await rename(paths.backup, paths.destination);
  await flushFolder(paths.parent);
}

export async function endSwap({ journal, parent }: ManagedPluginPaths): Promise<void> {
  await unlink(journal);
  await flushFolder(parent);
}

/** After the journal: a tree that a kill leaves half deleted could never again be proven to be what it names. */
async function removeStage(path: string, plugin: PinnedPlugin): Promise<void> {
  try {
    await assertOwnedVersion(path, plugin, STAGE);
    await removeTree(path);
  } catch {
    // The swap has ended well, and nothing loads a stage.
  }
}
