/** Lays a verified release out as a marketplace folder, which is never changed again, and names the active one. */
import { randomUUID } from 'node:crypto';
import { readdir, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFolderLinked, agentFolderOutside, releaseChanged } from '@tarrowind/shared/failures/plugins.ts';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeTree } from '@tarrowind/shared/files/removing/remove-tree.ts';
import { renameAtomically } from '@tarrowind/shared/files/writing/rename-atomically.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { syncDirectoryTree } from '../files/durable-writes.ts';
import type { PreparedNativeArtifact } from './prepare-artifact.ts';
import { type MarketplaceHostId, marketplaceSegments, nativeReleaseDirectory } from './release-folders.ts';

/** Gives the release's folder, verified. One that is there already is not written again, right or wrong. */
export async function stageNativeMarketplace(home: string, artifact: PreparedNativeArtifact): Promise<string> {
  const release = await nativeReleaseDirectory(home, artifact);
  const root = dirname(release);
  await assertNoLinkToReleases(home, artifact.host);
  await ensureFolder(root);
  if (await linkStatus(release)) {
    await verifyNativeMarketplace(release, artifact);
    return release;
  }
  const stage = join(root, `.stage-${randomUUID()}`);
  await makeFolder(stage);
  try {
    for (const { relativePath, bytes, sha256 } of artifact.files) {
      if (sha256Hex(bytes) !== sha256) throw new Failure(UNEXPLAINED, 'Prepared plugin changed after verification.');
      await ensureFolder(dirname(join(stage, relativePath)));
      await writeFlushedFile(join(stage, relativePath), bytes);
    }
    // All is on the disk before it gets its name: a release that a power cut had torn would be refused for ever.
    await syncDirectoryTree(stage, 'Native marketplace');
    await verifyNativeMarketplace(stage, artifact);
    await renameAtomically(stage, release);
    await flushFolder(root);
    return release;
  } finally {
    await removeTree(stage);
  }
}

/** Fails where a link leads to our own folder: agents know the releases by their paths, and more than one may lead there. */
export async function assertNoLinkToReleases(home: string, host: MarketplaceHostId): Promise<void> {
  const realHome = await realpath(home);
  const names = marketplaceSegments(host);
  for (let depth = 1; depth <= names.length; depth++) {
    const place = names.slice(0, depth).join('/');
    const status = await linkStatus(join(realHome, place));
    if (!status) return;
    if (status.isDirectory()) continue;
    const refusal = status.isSymbolicLink() ? agentFolderLinked : agentFolderOutside;
    throw new Failure(refusal.of({ agent: codingAgentNames[host], place }), 'Unsafe native marketplace directory.');
  }
}

/** Passes only if the folder holds the artifact's files, byte for byte, and nothing else. */
export async function verifyNativeMarketplace(folder: string, { host, files }: PreparedNativeArtifact): Promise<void> {
  const filesChanged = releaseChanged.of({ agent: codingAgentNames[host], folder: host });
  const awaited = new Map(files.map(({ relativePath, sha256 }) => [relativePath, sha256]));
  async function enter(path: string, prefix: string): Promise<void> {
    if (!(await linkStatus(path))?.isDirectory())
      throw new Failure(filesChanged, 'Unsafe native marketplace directory.');
    for (const entry of await readdir(path, { withFileTypes: true })) {
      const [entryPath, relativePath] = [join(path, entry.name), prefix + entry.name];
      if (entry.isSymbolicLink()) throw new Failure(filesChanged, 'Native marketplace contains a symbolic link.');
      if (entry.isDirectory()) {
        await enter(entryPath, `${relativePath}/`);
        continue;
      }
      const sha256 = entry.isFile() && awaited.get(relativePath);
      if (!sha256 || (await digestFile(entryPath)).sha256 !== sha256) {
        throw new Failure(filesChanged, 'Native marketplace contents changed.');
      }
      awaited.delete(relativePath);
    }
  }
  await enter(folder, '');
  if (awaited.size > 0) throw new Failure(filesChanged, 'Native marketplace is incomplete.');
}

/** Points the user's `vextal` command to a staged release. */
export async function activateNativeRelease(home: string, artifact: PreparedNativeArtifact): Promise<void> {
  const release = await nativeReleaseDirectory(home, artifact);
  await verifyNativeMarketplace(release, artifact);
  const root = dirname(release);
  await replaceFile(join(root, 'active.json'), JSON.stringify({ directory: basename(release) }), {
    temporary: join(root, `.active-${randomUUID()}.tmp`),
  });
}
