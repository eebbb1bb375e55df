import { randomUUID } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { flush, makeFolder, write } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { renameAtomically } from '@tarrowind/shared/files/writing/rename-atomically.ts';
import { fillNewFile, writeNewFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { isProcessAlive } from '@tarrowind/shared/process-id.ts';
import { checkProgram, executableName, MANIFEST_NAME, type RuntimeBundleManifest } from './bundle.ts';
import { probeRuntime } from './probe.ts';

/** The name of a bundle's copy. */
export function copyName({ version, platform, arch, sha256 }: RuntimeBundleManifest): string {
  return `node-${version}-${platform}-${arch}-${sha256.slice(0, 16)}`;
}

/**
 * Installs a new copy of the bundle's program and gives its name. The copy appears whole and proven to start, or not
 * at all. A damaged copy is never overwritten, since a plugin may be running on it.
 */
export async function installCopy(root: string, program: string, manifest: RuntimeBundleManifest): Promise<string> {
  await removeAbandonedStages(root);
  const plainName = copyName(manifest);
  const name = (await linkStatus(join(root, plainName))) ? `${plainName}-${randomUUID()}` : plainName;
  const stage = join(root, `.stage-${process.pid}-${randomUUID()}`);
  await makeFolder(stage);
  try {
    const executable = join(stage, executableName(manifest.platform));
    // Checked again while it is copied: the program is too large to keep in memory since its first check.
    await fillNewFile(executable, 0o700, async (file) => {
      await checkProgram(program, manifest, (piece) => write(file, piece));
      // The pointer to the copy outlives a power cut, so the copy has to.
      await flush(file);
    });
    await writeNewFile(join(stage, MANIFEST_NAME), JSON.stringify(manifest));
    await probeRuntime(executable, manifest.version);
    await renameAtomically(stage, join(root, name));
    return name;
  } finally {
    await removeTree(stage);
  }
}

/** An app that was killed while it copied has left up to a whole runtime behind. */
async function removeAbandonedStages(root: string): Promise<void> {
  for (const name of await readdir(root)) {
    const owner = /^\.stage-(\d+)-/.exec(name)?.[1];
    if (owner && !isProcessAlive(Number(owner))) await removeTree(join(root, name));
  }
}
