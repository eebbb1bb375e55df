/** The proof that a folder is our plugin for Antigravity, and still the one that was looked at. */
import { join } from 'node:path';
import { isRecord } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES, readSafeTextFile } from '../../files/bounded-reads.ts';
import { assertDirectoryIdentity, type FileIdentity, readDirectoryIdentity } from '../../files/entry-identity.ts';
import { assertTreeMatches, snapshotTree, type TreeSnapshotEntry } from '../../files/file-trees.ts';
import { PathFailure } from '../../files/path-failure.ts';
import { installedTreeLimits } from '../../releases/artifact-allowlist.ts';
import { isStrictVersion } from '../../versions.ts';

export const PACKAGE_NAME = '@vextal/antigravity-plugin-bundle';

/**
 * Ties a version to one particular folder by its file system identity, so that later checks can
 * tell the same folder from another put at the same path.
 */
export interface PinnedPlugin {
  identity: FileIdentity;
  version: string;
}

export interface PluginSnapshot extends PinnedPlugin {
  files: TreeSnapshotEntry[];
}

/**
 * Ownership needs both files: `plugin.json` must carry the name `vextal`, and `package.json` the
 * name in `PACKAGE_NAME`. The version comes from `package.json` alone and must be strict. A file
 * that cannot be read or parsed ends as a `PathFailure` on the folder, with the first error as its
 * cause.
 */
export async function readAntigravityPluginVersion(directory: string, label: string): Promise<string> {
  async function read(name: string): Promise<unknown> {
    try {
      return JSON.parse(await readSafeTextFile(join(directory, name), MAX_METADATA_BYTES, name));
    } catch (cause) {
      throw new PathFailure(`${label} does not contain safe native Vextal metadata`, directory, { cause });
    }
  }
  const manifest = await read('plugin.json');
  const bundle = await read('package.json');
  const isOurs = isRecord(manifest) && manifest.name === 'vextal' && isRecord(bundle) && bundle.name === PACKAGE_NAME;
  if (isOurs && isStrictVersion(bundle.version)) return bundle.version;
  throw new PathFailure(`${label} is not an owned native Vextal Antigravity plugin`, directory);
}

/**
 * The identity is read before the version and asserted after it. A folder swapped in between makes
 * the last line throw, so the returned version belongs to the returned identity.
 */
export async function pinAntigravityPlugin(directory: string, label: string): Promise<PinnedPlugin> {
  const identity = await readDirectoryIdentity(directory, label);
  const version = await readAntigravityPluginVersion(directory, label);
  await assertDirectoryIdentity(directory, identity, label);
  return { identity, version };
}

export async function assertOwnedVersion(directory: string, pinned: PinnedPlugin, label: string): Promise<void> {
  await assertDirectoryIdentity(directory, pinned.identity, label);
  if ((await readAntigravityPluginVersion(directory, label)) !== pinned.version) {
    throw new Error(`${label} version changed before a destructive operation`);
  }
  // Reading the metadata goes by path and takes time, so the identity is asserted again. Without
  // this, the version could have come from a folder that replaced the pinned one.
  await assertDirectoryIdentity(directory, pinned.identity, label);
}

export async function snapshotAntigravityPlugin(directory: string, label: string): Promise<PluginSnapshot> {
  const pinned = await pinAntigravityPlugin(directory, label);
  const snapshot = { ...pinned, files: await snapshotTree(directory, label, installedTreeLimits.antigravity) };
  // Listing the files is not one atomic step. The second look throws when the tree no longer
  // matches what was just listed, so a half-changed tree is not returned as a snapshot.
  await assertPluginAsSnapshotted(directory, snapshot, label);
  return snapshot;
}

export async function assertPluginAsSnapshotted(
  directory: string,
  snapshot: PluginSnapshot,
  label: string,
): Promise<void> {
  await assertOwnedVersion(directory, snapshot, label);
  await assertTreeMatches(directory, snapshot.files, label);
  await assertDirectoryIdentity(directory, snapshot.identity, label);
}
