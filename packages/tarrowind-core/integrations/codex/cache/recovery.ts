/** Finishes the protection of the cache for an update that did not live to do so. */
import { join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isBeforeLastBoot, isProcessAlive } from '@tarrowind/shared/process-id.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { readSafeTextFile } from '../../files/bounded-reads.ts';
import { assertDirectoryIdentity, identityOf, readDirectoryIdentity } from '../../files/entry-identity.ts';
import { snapshotTree } from '../../files/file-trees.ts';
import { realPathOrNull, resolveHomeDirectory } from '../../files/home-paths.ts';
import {
  onDeviceOfToday,
  StoredDigest,
  StoredIdentity,
  StoredMode,
  StoredPath,
} from '../../files/journal/stored-records.ts';
import { type CodexHomePaths, resolveCodexHome } from '../../inventory/codex-home.ts';
import { readNativePluginManifest } from '../../inventory/plugin-tree.ts';
import { semverPattern } from '../../versions.ts';
import {
  activeCodexCacheRecords,
  BACKUPS_SEGMENTS,
  CACHE_LIMITS,
  type CodexCacheRecovery,
  MAX_CACHED_VERSIONS,
  MAX_RECORD_BYTES,
  RECORD_LABEL,
  RECORD_NAME,
  type RetainedFile,
  writeCodexCacheRecord,
} from './record.ts';
import { finishCodexCacheRecovery } from './restore.ts';

/**
 * The pattern for `archive` allows no slash or dot, so the name cannot lead out of the backups
 * folder. The reservations are left unchecked here, because their names must be compared with the
 * versions in the snapshot, which has not been read yet.
 */
const CodexCacheRecord = z.object({
  schemaVersion: z.literal(1),
  archive: z.string().regex(/^codex-[0-9a-f-]{36}$/),
  snapshotSha256: StoredDigest,
  processId: z.int().positive(),
  reservations: z.record(z.string(), z.unknown()),
});

/**
 * Versions must be distinct and between 1 and 64. The files are only counted here; `readCopy`
 * checks them one by one.
 */
const CodexCacheSnapshot = z.object({
  schemaVersion: z.literal(1),
  realHome: z.string(),
  codexHome: z.string(),
  codexHomeIdentity: StoredIdentity,
  archiveIdentity: StoredIdentity,
  versions: z
    .array(z.string().regex(semverPattern))
    .min(1)
    .max(MAX_CACHED_VERSIONS)
    .refine((versions) => new Set(versions).size === versions.length),
  files: z.array(z.unknown()).min(1).max(CACHE_LIMITS.maxFiles),
});

const FileDescriptor = z.object({ relativePath: StoredPath, size: z.int(), sha256: StoredDigest, mode: StoredMode });

/** Runs before every inspection of Codex. A record or a backup that fails any check is never acted on. */
export async function recoverCodexPluginCache(home: string, environment: NodeJS.ProcessEnv): Promise<void> {
  const realHome = await realPathOrNull(home);
  // Without a home there can be no record, and so nothing to recover.
  if (!realHome) return;
  const journalPath = join(await resolveHomeDirectory(realHome, BACKUPS_SEGMENTS, false, RECORD_LABEL), RECORD_NAME);
  // Looked at before the text is read. Its identity goes into `journal` below, so a record
  // replaced in between is noticed when it is about to be rewritten.
  const seen = await linkStatus(journalPath);
  if (!seen) return;
  const text = await readSafeTextFile(journalPath, MAX_RECORD_BYTES, RECORD_LABEL);
  const record = CodexCacheRecord.safeParse(JSON.parse(text)).data;
  if (!record) throw new Error('Codex cache recovery record is invalid');
  // Our own id with the path in the set means an update running here, which is left alone. Our own
  // id without it is a leftover, or an id that was used again, and is recovered. Another living
  // process stops the inspection, unless the record is older than the last start of the machine.
  if (record.processId === process.pid) {
    if (activeCodexCacheRecords.has(journalPath)) return;
  } else if (isProcessAlive(record.processId) && !isBeforeLastBoot(Number(seen.mtimeMs))) {
    throw new Error('Another Tarrowind process is updating the Codex cache');
  }

  const paths = await resolveCodexHome(home, environment);
  if (!paths) throw new Error('The Codex home required by cache recovery is missing');
  const journal = { sha256: sha256Hex(text), identity: identityOf(seen) };
  // The whole backup is checked before the first write, so a damaged one leaves both the record
  // and the cache as they were.
  const recovery = { ...(await readBackup(paths, record)), journalPath, journal };
  activeCodexCacheRecords.add(journalPath);
  try {
    // Puts our process id into the record, so that other processes now see an update by a living
    // process and keep away.
    await writeCodexCacheRecord(recovery);
    await finishCodexCacheRecovery(recovery);
  } finally {
    // After a failure the record is still on disk. With its path out of the set, the next
    // inspection in this process tries again instead of taking it for a running update.
    activeCodexCacheRecords.delete(journalPath);
  }
}

async function readBackup(
  paths: CodexHomePaths,
  { archive, snapshotSha256, reservations: reserved }: z.infer<typeof CodexCacheRecord>,
): Promise<Omit<CodexCacheRecovery, 'journalPath'>> {
  const label = 'Codex cache recovery backup';
  const archiveRoot = await resolveHomeDirectory(paths.realHome, [...BACKUPS_SEGMENTS, archive], false, label);
  const text = await readSafeTextFile(join(archiveRoot, 'recovery.json'), MAX_RECORD_BYTES, `${RECORD_LABEL} snapshot`);
  // Compared before parsing, so no field of an altered snapshot is used.
  if (sha256Hex(text) !== snapshotSha256) throw new Error('Codex cache recovery snapshot changed');
  const stored = CodexCacheSnapshot.safeParse(JSON.parse(text)).data;
  // A snapshot that does not fit its schema is undefined here, and so fails the first comparison
  // as well.
  if (stored?.realHome !== paths.realHome || stored.codexHome !== paths.codexHome) {
    throw new Error('Codex cache recovery snapshot is invalid or belongs to another home');
  }
  // Device numbers may change between two starts of the machine. The stored identities are
  // therefore moved to the device on which the backup is found now, and compared after that.
  const { device } = await readDirectoryIdentity(archiveRoot, label);
  const { codexHomeIdentity, archiveIdentity, versions, files: descriptors } = onDeviceOfToday(stored, device);

  // These keep their old device numbers, as `isReservation` compares inodes alone. A name that is
  // not among the backed-up versions is refused, since names from here later become folders to
  // remove.
  const reservations = z.record(z.string(), StoredIdentity).safeParse(reserved).data;
  if (!reservations || !Object.keys(reservations).every((version) => versions.includes(version))) {
    throw new Error('Codex cache recovery reservation is invalid');
  }
  await assertDirectoryIdentity(paths.codexHome, codexHomeIdentity, 'Codex recovery home');
  await assertDirectoryIdentity(archiveRoot, archiveIdentity, 'Codex recovery backup');
  const files = await readCopy(join(archiveRoot, 'plugin'), versions, descriptors);
  return { ...paths, codexHomeIdentity, archiveRoot, archiveIdentity, versions, files, snapshotSha256, reservations };
}

async function readCopy(copy: string, versions: string[], descriptors: unknown[]): Promise<RetainedFile[]> {
  const snapshot = await snapshotTree(copy, 'Codex recovery backup', CACHE_LIMITS);
  // Each descriptor takes its file out of this map. For `1.0.0/package.json` and `1.0.0/run.sh`,
  // two descriptors leave it empty. A file that is gone, or one that is described twice, is not
  // found and fails as changed bytes; a file without a descriptor is left over and fails below.
  const unclaimed = new Map(snapshot.map((file) => [file.relativePath, file]));
  const files = descriptors.map((value) => {
    const descriptor = FileDescriptor.safeParse(value).data;
    if (!descriptor || !versions.some((version) => descriptor.relativePath.startsWith(`${version}/`))) {
      throw new Error('Codex cache recovery file descriptor is invalid');
    }
    const file = unclaimed.get(descriptor.relativePath);
    if (file?.sha256 !== descriptor.sha256 || file.original.length !== descriptor.size) {
      throw new Error('Codex cache recovery backup bytes changed');
    }
    unclaimed.delete(file.relativePath);
    // The mode is the one that the file had in the cache, whatever the copy in the backup has.
    return { ...file, mode: descriptor.mode };
  });
  if (unclaimed.size > 0) throw new Error('Codex cache recovery backup contains unexpected files');
  // The digests show that the copy is unaltered, and this that each version has its manifest. A
  // listed version without any files would otherwise go unnoticed.
  for (const version of versions) await readNativePluginManifest('codex', join(copy, version), version);
  return files;
}
