import { readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { executableName, isOurManifest, MANIFEST_NAME } from './bundle.ts';
import { installRoot, POINTERS, readPointer, regularFileIn } from './install-root.ts';

const COPY_NAME = /^node-24\.[A-Za-z0-9.-]+$/;

/** Removes every installed copy that is exactly as it was installed, and the pointers to those. All else stays. */
export async function removeInstalledCopies(home: string): Promise<void> {
  const root = await installRoot(home);
  if ((await realpath(root).catch(() => undefined)) !== root) return;
  const removed = new Set<string>();
  for (const name of await readdir(root)) {
    if (COPY_NAME.test(name) && (await removeIfOurs(join(root, name)).catch(() => false))) removed.add(name);
  }
  for (const pointer of POINTERS) {
    if (removed.has((await readPointer(root, pointer)).trim())) await removeFile(join(root, pointer));
  }
}

async function removeIfOurs(folder: string): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true });
  if (entries.length !== 2 || !entries.every((entry) => entry.isFile())) return false;
  const manifest = await readJsonFile(join(folder, MANIFEST_NAME));
  if (!isOurManifest(manifest)) return false;
  const program = await regularFileIn(folder, executableName(manifest.platform));
  if (!program || (await digestFile(program)).sha256 !== manifest.sha256) return false;
  // First: while an agent still runs it, Windows keeps it, and without its manifest we would never know it again.
  await removeFile(program);
  await removeTree(folder);
  return true;
}
