import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { writeNewPrivateFile } from '../../files/durable-writes.ts';
import {
  assertDirectoryIdentity,
  permissionsOf,
  readDirectoryIdentity,
  readDirectoryState,
} from '../../files/entry-identity.ts';
import { assertTreeMatches, snapshotTree } from '../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import { archiveNativePlugin } from '../../files/plugin-archive.ts';
import { type CodexHomePaths, codexCacheSegments, resolveCodexHome } from '../../inventory/codex-home.ts';
import { readNativePluginManifest } from '../../inventory/plugin-tree.ts';
import { isStrictVersion } from '../../versions.ts';
import {
  activeCodexCacheRecords,
  BACKUPS_SEGMENTS,
  CACHE_LABEL,
  CACHE_LIMITS,
  type CodexCacheRecovery,
  MAX_CACHED_VERSIONS,
  RECORD_NAME,
  type RetainedFile,
  writeCodexCacheRecord,
} from './record.ts';

/**
 * Copies every cached version of our plugin and records that an update has begun. Gives nothing when there is nothing
 * to protect; that is a failure if a `requiredVersion` is said to be installed.
 */
export async function backupCodexPluginCache(
  home: string,
  environment: NodeJS.ProcessEnv,
  requiredVersion: string | null,
): Promise<CodexCacheRecovery | undefined> {
  const paths = await resolveCodexHome(home, environment);
  const root = paths && (await resolveHomeDirectory(paths.realHome, codexCacheSegments(paths), false, 'Codex cache'));
  if (!paths || !root || (await readDirectoryState(root, 'Codex cache')) === 'missing') {
    if (requiredVersion) throw new Error('The installed Codex plugin cache is missing');
    return undefined;
  }
  const versions = await listVersions(root);
  if (requiredVersion && !versions.includes(requiredVersion)) {
    throw new Error('The exact installed Codex plugin cache is missing');
  }
  if (versions.length === 0) return undefined;

  const recovery = await copyCache(paths, root, versions);
  activeCodexCacheRecords.add(recovery.journalPath);
  try {
    await writeCodexCacheRecord(recovery);
  } catch (error) {
    activeCodexCacheRecords.delete(recovery.journalPath);
    throw error;
  }
  return recovery;
}

async function listVersions(root: string): Promise<string[]> {
  const entries = await readdir(root, { withFileTypes: true });
  if (entries.length > MAX_CACHED_VERSIONS || !entries.every((one) => one.isDirectory() && isStrictVersion(one.name))) {
    throw new Error('Codex cache contains an unsafe version or too many versions');
  }
  for (const { name } of entries) await readNativePluginManifest('codex', join(root, name), name);
  return entries.map(({ name }) => name).sort();
}

async function copyCache(paths: CodexHomePaths, root: string, versions: string[]): Promise<CodexCacheRecovery> {
  const { realHome, codexHome } = paths;
  const codexHomeIdentity = await readDirectoryIdentity(codexHome, 'Codex home');
  const rootIdentity = await readDirectoryIdentity(root, 'Codex cache');
  const files = await readCache(root);

  const id = randomUUID();
  const tree = { id, realHome, pluginPath: root, pluginIdentity: rootIdentity, files };
  const archiveRoot = await archiveNativePlugin(tree, BACKUPS_SEGMENTS, `codex-${id}`, CACHE_LABEL);
  const archiveIdentity = await readDirectoryIdentity(archiveRoot, 'Codex cache backup');

  // A recovery takes only a copy whose versions all have their manifests, and whose files all belong to one of them.
  if ((await listVersions(root)).join() !== versions.join()) throw new Error('Codex cache changed');
  await assertTreeMatches(root, files, 'Codex cache before update');
  await assertDirectoryIdentity(root, rootIdentity, 'Codex cache');
  await assertDirectoryIdentity(codexHome, codexHomeIdentity, 'Codex home');

  const snapshot = JSON.stringify({
    schemaVersion: 1,
    realHome,
    codexHome,
    codexHomeIdentity,
    archiveIdentity,
    versions,
    files: files.map(({ relativePath, original, sha256, mode }) => ({
      relativePath,
      size: original.length,
      sha256,
      mode,
    })),
  });
  await writeNewPrivateFile(join(archiveRoot, 'recovery.json'), snapshot);
  return {
    ...paths,
    codexHomeIdentity,
    archiveRoot,
    archiveIdentity,
    versions,
    files,
    snapshotSha256: sha256Hex(snapshot),
    reservations: {},
    journalPath: join(dirname(archiveRoot), RECORD_NAME),
  };
}

async function readCache(root: string): Promise<RetainedFile[]> {
  const files: RetainedFile[] = [];
  for (const file of await snapshotTree(root, CACHE_LABEL, CACHE_LIMITS)) {
    const status = await linkStatus(join(root, file.relativePath));
    if (!status?.isFile()) throw new Error('Codex cache changed');
    files.push({ ...file, mode: permissionsOf(status) });
  }
  return files;
}
