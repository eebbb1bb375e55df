/** Finishes or undoes a swap in the app's own root, going by what is on the disk. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { rename, unlink } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { syncDirectory } from '../../files/durable-writes.ts';
import { readDirectoryIdentity, readDirectoryState } from '../../files/entry-identity.ts';
import { tellingWhatHoldsUp } from '../../hosts/attention-path.ts';
import { type ManagedPluginPaths, managedAntigravityPaths } from '../managed-roots.ts';
import { namePath } from '../../files/name-path.ts';
import { verifyAntigravityTree } from '../prepared-tree.ts';
import { STAGE_PREFIX } from '../stage-copy.ts';
import type { PlainSwapJournal } from '../swap-journal.ts';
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
    if (backup && hasDestination) throw new Error(`Antigravity recovery backup needs attention: ${paths.backup}`);
    if (backup) await restoreBackup(paths, backup);
    return paths;
  }

  const stagePath = join(paths.parent, journal.stageName);
  const stage = (await isThere(stagePath, STAGE)) && (await pinTarget(stagePath, journal, STAGE));
  const unwanted: Unwanted[] = stage ? [{ path: stagePath, plugin: stage }] : [];
  if (backup && hasDestination) {
    await pinTarget(paths.destination, journal, DESTINATION).catch(tellingWhatHoldsUp('antigravity', home));
    unwanted.push(await retireBackup(paths, backup));
  } else if (backup) {
    await restoreBackup(paths, backup);
  }
  // Without a backup, what stands there is a previous plugin that never moved, or the whole new one: that goes in by
  // one rename. Either way it is as its owner wants it by now.
  await endSwap(paths, unwanted);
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
  await syncDirectory(paths.parent);
}

interface Unwanted {
  path: string;
  plugin: PinnedPlugin;
}

/** Gives the previous plugin a name that no recovery looks at. */
export async function retireBackup(paths: ManagedPluginPaths, plugin: PinnedPlugin): Promise<Unwanted> {
  const path = join(paths.parent, STAGE_PREFIX + randomUUID());
  await assertOwnedVersion(paths.backup, plugin, 'Antigravity backup');
  await rename(paths.backup, path);
  await syncDirectory(paths.parent);
  return { path, plugin };
}

/** The journal goes first: a tree that a kill leaves half deleted could never again be proven to be what it names. */
export async function endSwap(paths: ManagedPluginPaths, unwanted: readonly Unwanted[]): Promise<void> {
  await unlink(paths.journal);
  await syncDirectory(paths.parent);
  for (const { path, plugin } of unwanted) {
    try {
      await assertOwnedVersion(path, plugin, STAGE);
      await removeTree(path);
    } catch {
      // The swap has ended well, and nothing loads a stage.
    }
  }
}
