/*
 * Copies cached versions of a Codex plugin into a backup and puts the update on record. Choosing
 * the versions only reads, so a preview can ask for that alone; the backup makes the same choice,
 * reads and archives the files, compares the cache with what was read, and writes a snapshot into
 * the backup folder. The active record comes last, so it points to a backup that is already
 * complete. The recovery object that comes back is what the restoring code works from, and its
 * path stays in the set of active records until the caller takes it out.
 */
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
import { assertTreeMatches, snapshotTree, walkTree } from '../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import { namePath, PathFailure } from '../../files/path-failure.ts';
import { archiveFiles } from '../../files/plugin-archive.ts';
import { type CodexHomePaths, codexCacheSegments, resolveCodexHome } from '../../inventory/codex-home.ts';
import { readNativePluginManifest } from '../../inventory/plugin-tree.ts';
import { ascendingVersions, isStrictVersion } from '../../versions.ts';
import {
  activeCodexCacheRecords,
  BACKUPS_SEGMENTS,
  CACHE_LABEL,
  CACHE_LIMITS,
  type CodexCacheRecovery,
  MAX_CACHED_VERSIONS,
  RECORD_NAME,
  type RetainedFile,
  retainedFiles,
  writeCodexCacheRecord,
} from './record.ts';

/** What `backupCodexPluginCache` would copy. Names in its failure what cannot be kept, so a preview asks this too. */
export async function findVersionsToKeep(
  home: string,
  environment: NodeJS.ProcessEnv,
  requiredVersion: string | null,
  replacedVersion?: string,
) {
  const paths = await resolveCodexHome(home, environment);
  const root = paths && (await resolveHomeDirectory(paths.realHome, codexCacheSegments(paths), false, 'Codex cache'));
  if (!paths || !root || (await readDirectoryState(root, 'Codex cache')) === 'missing') {
    if (requiredVersion) throw new Error('The installed Codex plugin cache is missing');
    return undefined;
  }
  const versions = await listVersions(root, replacedVersion);
  // The replaced version has already been left out of this list, so naming the same version as
  // required and as replaced ends here too.
  if (requiredVersion && !versions.includes(requiredVersion)) {
    throw new Error('The exact installed Codex plugin cache is missing');
  }
  const kept = await newestThatFit(root, versions, requiredVersion);
  // Nothing can be left only when no version is required, since a required one is kept whatever
  // its size.
  return kept.length > 0 ? { paths, root, kept } : undefined;
}

/**
 * Copies the cached versions of our plugin and records that an update has begun. Gives nothing when there is nothing to
 * protect; that is a failure if a `requiredVersion` is said to be installed. A `replacedVersion` is left to Codex.
 */
export async function backupCodexPluginCache(
  home: string,
  environment: NodeJS.ProcessEnv,
  requiredVersion: string | null,
  replacedVersion?: string,
): Promise<CodexCacheRecovery | undefined> {
  const found = await findVersionsToKeep(home, environment, requiredVersion, replacedVersion);
  if (!found) return undefined;
  const recovery = await copyCache(found.paths, found.root, found.kept);
  // Entered before the record exists on disk. An inspection in this same process would otherwise
  // find a record with its own process id and no entry here, and would start to recover an update
  // that is still running.
  activeCodexCacheRecords.add(recovery.journalPath);
  try {
    await writeCodexCacheRecord(recovery);
  } catch (error) {
    activeCodexCacheRecords.delete(recovery.journalPath);
    throw error;
  }
  return recovery;
}

async function listVersions(root: string, replacedVersion: string | undefined): Promise<string[]> {
  const entries = (await readdir(root, { withFileTypes: true })).filter(({ name }) => name !== replacedVersion);
  // One stray file or oddly named folder refuses the whole backup. The limit counts what is left
  // without the replaced version; when only the limit is broken, the failure names the cache
  // folder itself.
  const foreign = entries.find((one) => !one.isDirectory() || !isStrictVersion(one.name));
  if (foreign || entries.length > MAX_CACHED_VERSIONS) {
    const what = 'Codex cache contains an unsafe version or too many versions';
    throw new PathFailure(what, join(root, foreign?.name ?? ''));
  }
  for (const { name } of entries) {
    const folder = join(root, name);
    // The folder name is handed over as the expected version, so a folder whose manifest disagrees
    // with its name is refused before anything is copied.
    await readNativePluginManifest('codex', folder, name).catch(namePath(folder));
  }
  return entries.map(({ name }) => name).sort();
}

/**
 * The others are left to Codex, which will remove them: were all to be copied, no update would succeed once they have
 * grown too large together. The required version is always among those that are kept.
 */
async function newestThatFit(root: string, versions: string[], requiredVersion: string | null): Promise<string[]> {
  const kept: string[] = [];
  // What is left of the limits, lowered by each version that is kept. With 128 MiB, a required
  // 1.0.0 of 50 leaves 78; 1.1.0 of 90 is passed over, 0.9.0 of 50 leaves 28, 0.8.0 of 50 is
  // passed over, and a tiny 0.7.0 still fits.
  let { maxFiles, maxTotalBytes } = CACHE_LIMITS;
  const others = ascendingVersions(versions.filter((version) => version !== requiredVersion)).reverse();
  // The required version goes first, so that newer ones cannot use up its room.
  for (const version of requiredVersion ? [requiredVersion, ...others] : others) {
    const paths = await walkTree(join(root, version), CACHE_LABEL, CACHE_LIMITS);
    let bytes = 0;
    for (const path of paths) bytes += Number((await linkStatus(join(root, version, path)))?.size ?? 0);
    // Goes on rather than stops: an older but smaller version may still fit.
    if (version !== requiredVersion && (paths.length > maxFiles || bytes > maxTotalBytes)) continue;
    kept.push(version);
    maxFiles -= paths.length;
    maxTotalBytes -= bytes;
  }
  // Plain text order, in which 1.10.0 comes before 1.2.0. Whoever needs the order of versions has
  // to sort them again.
  return kept.sort();
}

async function copyCache(paths: CodexHomePaths, root: string, versions: string[]): Promise<CodexCacheRecovery> {
  const { realHome, codexHome } = paths;
  // Both identities are taken before the first file is read and compared again after the copy, so
  // a folder that was swapped in between is noticed.
  const codexHomeIdentity = await readDirectoryIdentity(codexHome, 'Codex home');
  const rootIdentity = await readDirectoryIdentity(root, 'Codex cache');
  const files = await readVersions(root, versions);

  const archiveRoot = await archiveFiles({ realHome, files }, BACKUPS_SEGMENTS, `codex-${randomUUID()}`, CACHE_LABEL);
  const archiveIdentity = await readDirectoryIdentity(archiveRoot, 'Codex cache backup');

  // The cache may have changed while it was being archived. Each version must still equal the
  // bytes that were read, or the backup fails before any record is written.
  for (const version of versions) {
    // A recovery takes only a copy whose versions all have their manifests.
    await readNativePluginManifest('codex', join(root, version), version);
    await assertTreeMatches(join(root, version), retainedFiles({ files }, version), 'Codex cache before update');
  }
  await assertDirectoryIdentity(root, rootIdentity, 'Codex cache');
  await assertDirectoryIdentity(codexHome, codexHomeIdentity, 'Codex home');

  // Holds sizes, digests and modes but no contents, which are in the archive. A recovery compares
  // the two, and takes the modes from here.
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
  // No `journal` yet: that makes the first write of the record insist that no other record exists.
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

async function readVersions(root: string, versions: string[]): Promise<RetainedFile[]> {
  const files: RetainedFile[] = [];
  for (const version of versions) {
    for (const file of await snapshotTree(join(root, version), CACHE_LABEL, CACHE_LIMITS)) {
      // The version becomes the first part of the path, as in `1.0.0/run.sh`; `retainedFiles` cuts
      // it off again.
      const relativePath = `${version}/${file.relativePath}`;
      const status = await linkStatus(join(root, relativePath));
      // The mode comes from a second look at the file, after its bytes were read, so it may have
      // vanished or become something else by then.
      if (!status?.isFile()) throw new Error('Codex cache changed');
      files.push({ ...file, relativePath, mode: permissionsOf(status) });
    }
  }
  return files;
}
