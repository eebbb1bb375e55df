import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { MAX_METADATA_BYTES, readTextWithIdentity } from '../../../files/bounded-reads.ts';
import type { FileIdentity } from '../../../files/entry-identity.ts';
import { assertTreeMatches, snapshotTree } from '../../../files/file-trees.ts';
import type { PluginTreeSnapshot } from '../../../files/plugin-archive.ts';
import { safeCliLauncherPath } from '../../../launcher/launcher-path.ts';
import { isOwnedCliLauncher } from '../../../launcher/launcher-scripts.ts';
import { installedTreeLimits } from '../../../releases/artifact-allowlist.ts';
import { assertPinnedPluginDirectory, pinPluginDirectory } from '../publication/plugin-identity.ts';

export const SELECTED_PLUGIN = 'Cursor Vextal plugin selected for uninstall';

export interface OwnedLauncher extends FileIdentity {
  launcherPath: string;
  content: string;
}

/** What the user agreed to have removed. Anything that is otherwise by the time of the removal stops it. */
export interface CursorUninstallPreview extends PluginTreeSnapshot {
  version: string;
  launcher?: OwnedLauncher | undefined;
}

export async function captureCursorUninstallPreview(
  home: string,
  pluginPath: string,
  version: string,
): Promise<CursorUninstallPreview> {
  const pluginIdentity = await pinPluginDirectory(pluginPath, SELECTED_PLUGIN);
  const files = await snapshotTree(pluginPath, SELECTED_PLUGIN, installedTreeLimits.cursor);
  const tree = { id: randomUUID(), realHome: await realpath(home), pluginPath, pluginIdentity, files };
  await assertPreviewedPlugin(tree, pluginPath, SELECTED_PLUGIN);
  return { ...tree, version, launcher: await readOwnedLauncher(home) };
}

/** Passes only if the folder at `path` is the very one of the preview, with the same files. */
export async function assertPreviewedPlugin(preview: PluginTreeSnapshot, path: string, label: string): Promise<void> {
  await assertPinnedPluginDirectory(path, preview.pluginIdentity, label);
  await assertTreeMatches(path, preview.files, label);
}

/** The user's command `vextal`, if it is the one that we write for Cursor. */
export async function readOwnedLauncher(home: string): Promise<OwnedLauncher | undefined> {
  const launcherPath = await safeCliLauncherPath(home);
  const file = launcherPath && (await readTextWithIdentity(launcherPath, MAX_METADATA_BYTES));
  if (!file || !isOwnedCliLauncher('cursor', file.text)) return undefined;
  return { launcherPath, content: file.text, device: file.device, inode: file.inode };
}
