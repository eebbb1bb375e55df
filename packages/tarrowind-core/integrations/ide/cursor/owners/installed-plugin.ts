/** Who makes Cursor load the plugin: we, its marketplace, or both. An install that was cut short is settled first. */
import { type FileIdentity, readDirectoryState } from '../../../files/entry-identity.ts';
import { snapshotTree } from '../../../files/file-trees.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import { managedCursorPaths, managedCursorPluginPath } from '../../managed-roots.ts';
import { mayHoldUnfinishedWork } from '../../unfinished-work.ts';
import {
  assertPinnedPluginDirectory,
  pinPluginDirectory,
  readCursorNativeVersion,
  readCursorPluginMetadata,
} from '../publication/plugin-identity.ts';
import { type CompatibilityState, type PluginPresence, readCursorMarketplaceInventory } from './marketplace-cache.ts';

export interface CursorInstalledPlugin {
  plugin: PluginPresence;
  mode: 'managed-local' | 'marketplace' | 'conflict';
  legacyCompatibilityState: CompatibilityState;
  /** Whether `plugin` is the one in the folder that we manage. */
  localManaged: boolean;
}

/** The managed plugin as a preview saw it. */
export type CursorInstalledGuard =
  { state: 'missing' } | { state: 'installed'; identity: FileIdentity; version: string };

const INSTALLED = 'installed Cursor Vextal plugin';

export async function readCursorInstalledPlugin(home: string): Promise<CursorInstalledPlugin> {
  const folder = await settledPluginFolder(home);
  const local = folder && (await readCursorPluginMetadata(folder, true).catch(namePath(folder)));
  if (folder && !local) throw new PathFailure('Cursor local Vextal plugin manifest is invalid', folder);
  const { native, legacyCompatibilityState } = await readCursorMarketplaceInventory(home);
  const owned = (plugin: PluginPresence, mode: CursorInstalledPlugin['mode']) => ({
    plugin,
    mode,
    legacyCompatibilityState,
    localManaged: plugin === local,
  });
  const hasImport = legacyCompatibilityState !== 'absent';
  if (local) return owned(local, native || legacyCompatibilityState === 'registered' ? 'conflict' : 'managed-local');
  if (native) return owned(native, hasImport ? 'conflict' : 'marketplace');
  if (hasImport) return owned({ installed: true, version: null, enabled: null }, 'marketplace');
  return owned({ installed: false, version: null, enabled: false }, 'managed-local');
}

export async function guardInstalledPlugin(home: string, version: string): Promise<CursorInstalledGuard> {
  const folder = managedCursorPluginPath(home);
  const identity = await pinPluginDirectory(folder, INSTALLED);
  // What cannot be kept is better known before anything moves.
  await snapshotTree(folder, INSTALLED, installedTreeLimits.cursor);
  return { state: 'installed', identity, version };
}

export async function assertCursorInstalledGuard(home: string, guard: CursorInstalledGuard): Promise<void> {
  const folder = await settledPluginFolder(home);
  if (guard.state === 'missing') {
    if (!folder) return;
    throw new Error('A Cursor Vextal plugin appeared while Tarrowind prepared the plan. Tarrowind left it unchanged.');
  }
  if (!folder) {
    throw new Error(
      'The installed Cursor Vextal plugin disappeared while Tarrowind prepared the plan. Tarrowind left existing files unchanged.',
    );
  }
  await assertPinnedPluginDirectory(folder, guard.identity, INSTALLED);
  if ((await readCursorNativeVersion(folder, INSTALLED)) === guard.version) return;
  throw new Error(
    'The installed Cursor Vextal version changed while Tarrowind prepared the plan. Tarrowind left it unchanged.',
  );
}

/** The real path of the managed plugin's folder, or null when there is none. */
export async function settledPluginFolder(home: string): Promise<string | null> {
  const { parent, destination } = await managedCursorPaths(home, false);
  if (await mayHoldUnfinishedWork(parent)) {
    const { recoverCursorManagedInstall } = await import('../install/recover-install.ts');
    await recoverCursorManagedInstall(home, false);
  }
  return (await readDirectoryState(destination, 'Cursor Vextal plugin')) === 'directory' ? destination : null;
}
