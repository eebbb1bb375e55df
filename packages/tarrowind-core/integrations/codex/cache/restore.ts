/** Puts the versions that Codex removed from its cache back, byte for byte, for the tasks that still run on them. */
import { basename, dirname, join } from 'node:path';
import { flushFolder, makeFolder, unlink } from '@tarrowind/shared/files/disk.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { syncDirectoryTree } from '../../files/durable-writes.ts';
import {
  assertDirectoryIdentity,
  type FileIdentity,
  permissionsOf,
  readDirectoryIdentity,
  readDirectoryState,
} from '../../files/entry-identity.ts';
import { assertTreeMatches, walkTree } from '../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import { codexCacheSegments } from '../../inventory/codex-home.ts';
import { readNativePluginManifest } from '../../inventory/plugin-tree.ts';
import { ascendingVersions } from '../../versions.ts';
import {
  assertCodexCacheRecoveryUnchanged,
  BACKUPS_SEGMENTS,
  CACHE_LABEL,
  type CodexCacheRecovery,
  type RetainedFile,
  retainedFiles,
  writeCodexCacheRecord,
} from './record.ts';

/** Were all kept, the cache would grow with each update until it is too large to be copied, and updates would end. */
const KEPT_VERSIONS = 8;

export async function restoreCodexPluginCache(recovery: CodexCacheRecovery): Promise<void> {
  const { realHome, archiveRoot } = recovery;
  await assertCodexCacheRecoveryUnchanged(recovery);
  await assertSameFolders(recovery);
  const copySegments = [...BACKUPS_SEGMENTS, basename(archiveRoot), 'plugin'];
  const copy = await resolveHomeDirectory(realHome, copySegments, false, CACHE_LABEL);
  await assertTreeMatches(copy, recovery.files, CACHE_LABEL);

  // Pinned afresh each time: Codex replaces this folder when it adds the same version again.
  const root = await resolveHomeDirectory(realHome, codexCacheSegments(recovery), true, CACHE_LABEL);
  const rootIdentity = await readDirectoryIdentity(root, CACHE_LABEL);
  for (const version of recovery.versions) {
    await assertDirectoryIdentity(root, rootIdentity, CACHE_LABEL);
    await restoreVersion(recovery, root, version);
  }
  await assertSameFolders(recovery);
  await assertDirectoryIdentity(root, rootIdentity, CACHE_LABEL);
}

/** Ends the protection; the backup stays. Does nothing the second time. */
export async function finishCodexCacheRecovery(recovery: CodexCacheRecovery): Promise<void> {
  if (!recovery.journal) return;
  await restoreCodexPluginCache(recovery);
  // While the record stands, a folder that a kill leaves half removed is made whole and then removed again.
  await dropOldestVersions(recovery);
  await assertCodexCacheRecoveryUnchanged(recovery);
  await unlink(recovery.journalPath);
  delete recovery.journal;
  await flushFolder(dirname(recovery.journalPath));
}

async function assertSameFolders(recovery: CodexCacheRecovery): Promise<void> {
  const { realHome, codexHomeRelative } = recovery;
  const codexHome = await resolveHomeDirectory(realHome, codexHomeRelative.split('/'), false, CACHE_LABEL);
  await assertDirectoryIdentity(codexHome, recovery.codexHomeIdentity, 'Codex home');
  await assertDirectoryIdentity(recovery.archiveRoot, recovery.archiveIdentity, CACHE_LABEL);
}

async function restoreVersion(recovery: CodexCacheRecovery, root: string, version: string): Promise<void> {
  const folder = join(root, version);
  const files = retainedFiles(recovery, version);
  if ((await readDirectoryState(folder, CACHE_LABEL)) === 'missing') await makeFolder(folder);
  const identity = await readDirectoryIdentity(folder, CACHE_LABEL);
  const isReserved = isReservation(recovery, version, identity);
  const { missing, torn } = await compareWithCopy(folder, files, isReserved);
  if (missing.length === 0 && !isReserved) return;

  // Also a folder that holds only a part of its files, because we or Codex were killed while making or removing it.
  if (!isReserved) {
    await flushFolder(root);
    recovery.reservations[version] = identity;
    await writeCodexCacheRecord(recovery);
  }
  for (const file of missing) {
    const parents = [...codexCacheSegments(recovery), version, ...file.relativePath.split('/').slice(0, -1)];
    await resolveHomeDirectory(recovery.realHome, parents, true, CACHE_LABEL);
    await assertDirectoryIdentity(folder, identity, CACHE_LABEL);
    if (torn.has(file)) await unlink(join(folder, file.relativePath));
    await writeFlushedFile(join(folder, file.relativePath), file.original, file.mode);
  }
  await readNativePluginManifest('codex', folder, version);
  await assertTreeMatches(folder, files, CACHE_LABEL);
  await assertDirectoryIdentity(folder, identity, CACHE_LABEL);
  await syncDirectoryTree(folder, CACHE_LABEL);
}

/** By the inode alone: the folder is a child of the pinned cache, whose device may have been renumbered since. */
function isReservation({ reservations }: CodexCacheRecovery, version: string, { inode }: FileIdentity): boolean {
  return reservations[version]?.inode === inode;
}

/**
 * The files that a version's folder lacks. In a folder that we are filling, a file with just the beginning of its bytes
 * is our own interrupted write, and counts as lacking. Any other difference is somebody else's work, and a failure.
 */
async function compareWithCopy(folder: string, files: RetainedFile[], isReserved: boolean) {
  const foreign = (cause?: unknown) =>
    new Error(
      isReserved ? 'Interrupted Codex cache restoration contains unexpected files' : `${CACHE_LABEL} tree changed`,
      { cause },
    );
  const found = await walkTree(folder, CACHE_LABEL, { maxFiles: files.length }).catch((cause) => {
    throw foreign(cause);
  });
  const lacking = new Map(files.map((file) => [file.relativePath, file]));
  const torn = new Set<RetainedFile>();
  for (const path of found) {
    const file = lacking.get(path);
    const seen = await linkStatus(join(folder, path));
    if (!file || !seen || seen.size > file.original.length) throw foreign();
    const bytes = await readSeenFile(join(folder, path), seen);
    if (!bytes?.equals(file.original.subarray(0, bytes.length))) throw foreign();
    const isShort = bytes.length < file.original.length;
    if (isShort && !isReserved) throw foreign();
    if (isShort || (isReserved && permissionsOf(seen) !== file.mode)) torn.add(file);
    else lacking.delete(path);
  }
  return { missing: [...lacking.values()], torn };
}

/** Only folders that Codex itself had removed, and whose every byte has just been proven to be in the backup. */
async function dropOldestVersions(recovery: CodexCacheRecovery): Promise<void> {
  const root = join(recovery.realHome, ...codexCacheSegments(recovery));
  for (const version of ascendingVersions(Object.keys(recovery.reservations)).slice(0, -KEPT_VERSIONS)) {
    const folder = join(root, version);
    if (!isReservation(recovery, version, await readDirectoryIdentity(folder, CACHE_LABEL))) continue;
    await removeTree(folder);
    await flushFolder(root);
  }
}
