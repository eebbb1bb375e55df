import { randomUUID } from 'node:crypto';
import { dirname, join, posix } from 'node:path';
import { flushFolder, makeFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { syncDirectoryTree, writeNewPrivateFile } from '../../files/durable-writes.ts';
import { readDirectoryState } from '../../files/entry-identity.ts';
import { describeBytes } from '../../files/file-contents.ts';
import { resolveHomeDirectory } from '../../files/home-paths.ts';
import type { CodexLegacyCapture } from './capture.ts';
import { backupFolderOf } from './journal.ts';

const LABEL = 'Codex legacy migration backup';

/** Copies the files as they are, under the id of the journal, and gives the folder. The app never deletes it. */
export async function writeCodexLegacyBackup(capture: CodexLegacyCapture, id: string): Promise<string> {
  const { realHome, codexHomeRelative, version, legacyVersions, semanticFingerprint } = capture;
  const way = backupFolderOf({ id, codexHomeRelative });
  const folder = join(
    await resolveHomeDirectory(realHome, posix.dirname(way).split('/'), true, LABEL),
    posix.basename(way),
  );
  // An earlier attempt stopped before it changed anything. Its copy may be incomplete, and the files may have moved on.
  if ((await readDirectoryState(folder, LABEL)) === 'directory') {
    await rename(folder, `${folder}.interrupted-${randomUUID()}`);
  }
  await makeFolder(folder);

  for (const { relativeHomePath, original } of capture.files) {
    await writeNewPrivateFile(join(folder, 'home', relativeHomePath), original);
  }
  const files = capture.files.map(({ relativeHomePath: path, role, mode, ownedFingerprint, original }) => ({
    path,
    role,
    mode,
    ownedFingerprint,
    ...describeBytes(original),
  }));
  const manifest = { schemaVersion: 1, id, version, legacyVersions, semanticFingerprint, files };
  await writeNewPrivateFile(join(folder, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`);
  await syncDirectoryTree(folder, LABEL);
  await flushFolder(dirname(folder));
  return folder;
}
