/** Finds and proves the folder in which Claude Code or Codex keeps our plugin, so that only it is archived and removed. */
import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, sep } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { MAX_METADATA_BYTES, readSafeTextFile } from '../files/bounded-reads.ts';
import { assertDirectoryIdentity, readDirectoryIdentity } from '../files/entry-identity.ts';
import { snapshotTree } from '../files/file-trees.ts';
import { isSafeRelativePath, resolveHomeDirectory } from '../files/home-paths.ts';
import { PathFailure } from '../files/path-failure.ts';
import { assertPinnedPluginTree, type PluginTreeSnapshot } from '../files/plugin-archive.ts';
import { installedTreeLimits } from '../releases/artifact-allowlist.ts';
import { type MarketplaceHostId, marketplaceSegments } from '../releases/release-folders.ts';
import { isStrictVersion } from '../versions.ts';
import { resolveAgentFolder } from './agent-folder.ts';
import { codexCacheSegments, resolveCodexHome } from './codex-home.ts';
import type { InstalledPluginRecord } from './plugin-records.ts';

/**
 * What the plugin's two metadata files must say for each agent: `plugin.json` is looked for in
 * `manifestFolder`, and `package.json` must carry `packageName`.
 */
const METADATA = {
  'claude-code': { manifestFolder: '.claude-plugin', packageName: 'vextal' },
  codex: { manifestFolder: '.codex-plugin', packageName: '@vextal/codex-plugin-bundle' },
};

/** Pins the installed plugin's folder and reads all of it. */
export async function captureNativePluginTree(
  home: string,
  host: MarketplaceHostId,
  record: InstalledPluginRecord,
  environment: NodeJS.ProcessEnv,
): Promise<PluginTreeSnapshot> {
  const realHome = await realpath(home);
  const pluginPath = await findNativePlugin(home, host, record, environment);
  // The metadata are checked before the whole tree is read, so a folder that isn't our plugin
  // fails early.
  await readNativePluginManifest(host, pluginPath, record.version);
  const label = `${host} Vextal plugin selected for removal`;
  // The folder's identity is taken before its files are read, so that the check at the end can
  // tell whether the folder was exchanged in the meantime.
  const pluginIdentity = await readDirectoryIdentity(pluginPath, label);
  const files = await snapshotTree(pluginPath, label, installedTreeLimits.cursor);
  const tree = { id: randomUUID(), realHome, pluginPath, pluginIdentity, files };
  // Reading many files takes time. This compares the tree on disk with the snapshot once more and
  // repeats the metadata check, so a plugin that was updated during the reading isn't returned.
  await assertNativePluginUnchanged(host, record.version, tree);
  return tree;
}

/** The real path of the installed plugin's folder, which has to lie where the agent caches its plugins. */
export async function findNativePlugin(
  home: string,
  host: MarketplaceHostId,
  { version, installPath }: InstalledPluginRecord,
  environment: NodeJS.ProcessEnv,
): Promise<string> {
  // Later comparisons are between resolved paths, so the home is resolved first; otherwise a home
  // that is itself reached through a link would seem to lie elsewhere.
  const realHome = await realpath(home);
  if (host === 'codex') {
    const paths = await resolveCodexHome(home, environment);
    if (!paths) throw new Error('The effective CODEX_HOME is not safely inspectable');
    const root = codexCacheSegments(paths);
    // For Codex the path is built from the version and not taken from the record: version 1.2.0
    // means the folder `1.2.0` directly in the cache. A version such as `..` would leave the root
    // and is refused by the containment check.
    return resolveHostCachePath(realHome, root, join(realHome, ...root, version), 'Codex Vextal plugin cache');
  }
  const label = 'Claude Code Vextal plugin cache';
  if (!installPath) throw new Error('Claude Code did not report the installed Vextal plugin path');
  const releases = marketplaceSegments('claude-code');
  // A plugin that is loaded straight from one of our releases lies two levels below the releases
  // folder, as in `<releases>/<release>/<plugin>`. The comparison is of text, so a path spelled in
  // another way goes on to the check against the agent's own cache.
  if (dirname(dirname(installPath)) === join(realHome, ...releases)) {
    return resolveHostCachePath(realHome, releases, installPath, label);
  }
  const agentFolder = await resolveAgentFolder('claude-code', home, environment);
  if (!agentFolder) throw new Error(`${label} is missing`);
  return resolveHostCachePath(realHome, agentFolder.cache.split('/'), installPath, label);
}

/**
 * The tree is compared both before and after the manifest is read. One check alone would leave
 * room for the metadata to come from a folder that was changed just before or just after it.
 */
export async function assertNativePluginUnchanged(
  host: MarketplaceHostId,
  version: string,
  tree: PluginTreeSnapshot,
): Promise<void> {
  const label = `${host} Vextal plugin`;
  await assertPinnedPluginTree(tree, label);
  await readNativePluginManifest(host, tree.pluginPath, version);
  await assertPinnedPluginTree(tree, label);
}

/** The real path of a folder that an agent named, which must lie strictly inside one root below the home. */
export async function resolveHostCachePath(
  realHome: string,
  rootSegments: readonly string[],
  path: string,
  label: string,
): Promise<string> {
  // A relative path would be resolved against the process's working directory, which has nothing
  // to do with the agent.
  if (!isAbsolute(path)) throw new Error(`${label} path is not absolute`);
  const root = await realpath(await resolveHomeDirectory(realHome, rootSegments, false, label));
  const real = await realpath(path);
  // Both sides are resolved by now, so neither `..` nor a link can hide a way out. The root itself
  // is refused too, because it is the folder that holds the plugins and not one of them.
  if (real === root || !isSameOrInside(real, root)) throw new Error(`${label} escaped its exact host cache root`);
  let reached = root;
  // Each level below the root must be a folder, the last one included: for `<root>/a/b` first `a`
  // and then `a/b` are looked at. A path that ends at a file fails here, as does a level that was
  // replaced after it was resolved.
  for (const name of relative(root, real).split(sep)) {
    reached = join(reached, name);
    if (!(await linkStatus(reached))?.isDirectory())
      throw new PathFailure(`${label} contains an unsafe directory`, reached);
  }
  return real;
}

/** Passes only for a regular file that is reached from `root` through real folders. */
export async function assertConfinedFile(root: string, path: string, label: string): Promise<void> {
  if (!isSafeRelativePath(path)) throw new Error(`${label} path is unsafe`);
  const identity = await readDirectoryIdentity(root, `${label} root`);
  const names = path.split('/');
  // For `dist/cli/main.js` the depths 1 and 2 must be folders and depth 3 a regular file. A
  // missing entry has no status, so it fails at whichever depth it is met.
  for (let depth = 1; depth <= names.length; depth++) {
    const status = await linkStatus(join(root, ...names.slice(0, depth)));
    if (!(depth < names.length ? status?.isDirectory() : status?.isFile())) {
      throw new Error(`${label} is missing or unsafe`);
    }
  }
  // The root is compared with its identity from before the walk, since the levels were looked up
  // by path and would otherwise say nothing about a root that was exchanged midway.
  await assertDirectoryIdentity(root, identity, `${label} root`);
}

/** Passes only if the folder's own metadata name our plugin, for this agent, in this version. */
export async function readNativePluginManifest(
  host: MarketplaceHostId,
  folder: string,
  version: string,
): Promise<void> {
  const { manifestFolder, packageName } = METADATA[host];
  if (!(await linkStatus(join(folder, manifestFolder)))?.isDirectory()) {
    throw new Error(`${host} Vextal plugin manifest directory is unsafe`);
  }
  // A file that can't be read and one that isn't valid JSON end in the same error, with the first
  // failure kept as its cause.
  const read = (path: string, what: string): Promise<unknown> =>
    readSafeTextFile(join(folder, path), MAX_METADATA_BYTES, `${host} Vextal plugin ${what}`)
      .then(JSON.parse)
      .catch((cause) => {
        throw new Error(`${host} plugin cache does not contain safe Vextal metadata`, { cause });
      });
  const manifest = await read(join(manifestFolder, 'plugin.json'), 'manifest');
  const metadata = await read('package.json', 'package metadata');

  // Claude Code's manifest may leave out the version, but not state a different one. For Codex it
  // is required. In both cases `package.json` has to give the exact version, so an omission never
  // leaves the version unproved.
  const manifestFits =
    isRecord(manifest) &&
    manifest.name === 'vextal' &&
    (manifest.version === version || (host === 'claude-code' && manifest.version === undefined));
  const packageFits = isRecord(metadata) && metadata.name === packageName && metadata.version === version;
  // The version itself must be well formed as well: files and record that all agree on `latest`
  // are still refused.
  if (!manifestFits || !packageFits || !isStrictVersion(version)) {
    throw new Error(`${host} plugin cache is not the exact installed Vextal version`);
  }
}
