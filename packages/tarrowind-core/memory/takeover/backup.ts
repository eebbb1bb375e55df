/** Plain copies of memory files, away from the agent's folders, each read back before anything is moved. */
import { readFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeJsonFileAtomically } from '@tarrowind/shared/files/writing/write-json-file.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { makeFreshFolder, readMemoryFile } from './memory-files.ts';

/**
 * `files` lists the copies that were made, not the names asked for. Sizes and hashes are those of
 * the bytes read from the source.
 */
export interface VerifiedBackup {
  backupDir: string;
  manifestPath: string;
  files: { name: string; bytes: number; sha256: string }[];
}

const HOW_TO_RESTORE =
  'Run `vextal manage-memory --revert`, or copy the .md files in this folder back into source_dir by hand. These are plain copies — nothing here is encoded or compressed.';

/** A file that is gone is passed over. A backup that failed keeps its folder, without a manifest. */
export async function createVerifiedBackup(memoryDir: string, names: string[]): Promise<VerifiedBackup> {
  // Made absolute first, because the folder key hashes this path: a relative and an absolute
  // spelling of one folder must give the same key.
  const source = resolve(memoryDir);
  // Colons are not allowed in Windows file names, so a time of 07:08:09 becomes 07-08-09Z, without
  // its milliseconds.
  const timestamp = `${new Date().toISOString().slice(0, 19).replaceAll(':', '-')}Z`;
  const backupDir = await makeFreshFolder(join(nativeMemoryBackupRoot(), backupFolderKey(source)), timestamp);

  const files: VerifiedBackup['files'] = [];
  for (const name of names) {
    // A name such as 'sub/a.md' differs from its basename and stops the backup, so that no copy is
    // written outside the backup folder.
    if (basename(name) !== name) throw new Failure(UNEXPLAINED, `refusing to back up a non-basename entry: ${name}`);
    const bytes = await readMemoryFile(join(source, name)).catch((error) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
    // An empty file is still a Buffer and thus truthy, so it is copied and listed with 0 bytes. A
    // missing file gives undefined.
    if (bytes) files.push({ name, bytes: bytes.length, sha256: await writeVerified(join(backupDir, name), bytes) });
  }

  const manifestPath = join(backupDir, 'manifest.json');
  const manifest = {
    schema: 1,
    tool: 'vextal manage-memory',
    created_at: new Date().toISOString(),
    source_dir: source,
    files,
    restore: HOW_TO_RESTORE,
  };
  // Written last, so a manifest stands for copies that were all read back and matched.
  await writeJsonFileAtomically(manifestPath, manifest);
  return { backupDir, manifestPath, files };
}

/**
 * Compares the hash of the bytes in memory with that of the file as read back, and throws if they
 * differ.
 */
async function writeVerified(path: string, bytes: Buffer): Promise<string> {
  await writeFlushedFile(path, bytes);
  const sha256 = sha256Hex(bytes);
  if (sha256Hex(await readFile(path)) !== sha256) {
    throw new Failure(
      UNEXPLAINED,
      `backup verification failed for ${basename(path)} (written copy does not match source)`,
    );
  }
  return sha256;
}

function nativeMemoryBackupRoot(): string {
  const chosen = process.env.VEXTAL_NATIVE_MEMORY_BACKUP_ROOT?.trim();
  return chosen ? resolve(chosen) : userConfigPath('backups', 'native-memory');
}

/**
 * The parent folder gives the readable part: 'my-app/memory' becomes 'my-app-' and 12 hash digits,
 * while a name with a space becomes 'memory-'. The hash keeps projects of the same name apart.
 */
function backupFolderKey(memoryDir: string): string {
  const project = basename(dirname(memoryDir));
  return `${/^[\w.-]{1,96}$/.test(project) ? project : 'memory'}-${sha256Hex(memoryDir).slice(0, 12)}`;
}
