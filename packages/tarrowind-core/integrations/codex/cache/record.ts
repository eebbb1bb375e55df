/**
 * Codex deletes the cached versions of a plugin when it adds another, though running tasks still work from them. So an
 * update first copies the cache, and this record says until its end that the copy may have to be put back.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { flushFolder, link, unlink } from '@tarrowind/shared/files/disk.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { renameAtomically } from '@tarrowind/shared/files/writing/rename-atomically.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { readTextWithIdentity } from '../../files/bounded-reads.ts';
import { assertPathAbsent, type FileIdentity, isSameIdentity, readEntryIdentity } from '../../files/entry-identity.ts';
import type { TreeLimits, TreeSnapshotEntry } from '../../files/file-trees.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import type { CodexHomePaths } from '../../inventory/codex-home.ts';

export const BACKUPS_SEGMENTS = ['.config', 'vextal', 'native-cache-backups'];
export const RECORD_NAME = 'active-codex.json';
export const RECORD_LABEL = 'Codex cache recovery';
export const CACHE_LABEL = 'Codex retained cache';
export const MAX_RECORD_BYTES = 4 * 1024 * 1024;
export const MAX_CACHED_VERSIONS = 64;
export const CACHE_LIMITS: TreeLimits = { maxFiles: 8192, maxTotalBytes: 128 * 1024 * 1024 };

export interface RetainedFile extends TreeSnapshotEntry {
  mode: number;
}

/** The protection of the cache during one update. */
export interface CodexCacheRecovery extends CodexHomePaths {
  codexHomeIdentity: FileIdentity;
  /** The backup folder. */
  archiveRoot: string;
  archiveIdentity: FileIdentity;
  versions: string[];
  /** Each path begins with its version. */
  files: RetainedFile[];
  snapshotSha256: string;
  /** The folders of versions that Codex removed and we made again. */
  reservations: Record<string, FileIdentity>;
  journalPath: string;
  /** The record as we last wrote it; none before that and after the end. */
  journal?: { sha256: string; identity: FileIdentity };
}

/**
 * The paths of the records that an update of this process is working on. The process id in a record cannot tell
 * that: ids are used again after a restart. Whoever began an update takes its path out when the update is over.
 */
export const activeCodexCacheRecords = new Set<string>();

/** The files of one version, with paths from its folder. */
export function retainedFiles({ files }: Pick<CodexCacheRecovery, 'files'>, version: string): RetainedFile[] {
  return files
    .filter(({ relativePath }) => relativePath.startsWith(`${version}/`))
    .map((file) => ({ ...file, relativePath: file.relativePath.slice(version.length + 1) }));
}

export async function writeCodexCacheRecord(recovery: CodexCacheRecovery): Promise<void> {
  const { realHome, journalPath, archiveRoot, snapshotSha256, reservations } = recovery;
  await resolveHomeDirectory(realHome, BACKUPS_SEGMENTS, false, RECORD_LABEL);
  if (!recovery.journal) await assertPathAbsent(journalPath, RECORD_LABEL);
  const archive = basename(archiveRoot);
  const text = JSON.stringify({ schemaVersion: 1, archive, snapshotSha256, processId: process.pid, reservations });
  const temporary = join(dirname(journalPath), `.active-codex-${randomUUID()}.tmp`);
  try {
    await writeFlushedFile(temporary, text);
    const identity = await readEntryIdentity(temporary, 'file', RECORD_LABEL);
    if (recovery.journal) {
      await assertCodexCacheRecoveryUnchanged(recovery);
      await renameAtomically(temporary, journalPath);
    } else {
      // Unlike a rename, a link fails if another process has begun an update meanwhile.
      await link(temporary, journalPath);
      await unlink(temporary);
    }
    recovery.journal = { sha256: sha256Hex(text), identity };
  } catch (error) {
    await removeFile(temporary).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(journalPath));
}

export async function assertCodexCacheRecoveryUnchanged(recovery: CodexCacheRecovery): Promise<void> {
  const { realHome, journalPath, journal } = recovery;
  await resolveHomeDirectory(realHome, BACKUPS_SEGMENTS, false, RECORD_LABEL);
  const found = await readTextWithIdentity(journalPath, MAX_RECORD_BYTES);
  if (!found || !journal || !isSameIdentity(found, journal.identity) || sha256Hex(found.text) !== journal.sha256) {
    throw new Error('Codex cache recovery record changed; leaving it untouched');
  }
}
