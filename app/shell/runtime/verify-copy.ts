import { type FileHandle, open } from 'node:fs/promises';
import { checkProgram, executableName, type RuntimeBundleManifest } from './bundle.ts';
import { regularFileIn } from './install-root.ts';

/**
 * Checks the bundle's program, failing when it is not the manifest's, and tells whether a folder holds the same bytes.
 * Every start waits for this, and comparing the copy on the way is much quicker than digesting it as well.
 */
export async function checkBundleAndCopy(
  bundledProgram: string,
  manifest: RuntimeBundleManifest,
  copyFolder: string,
): Promise<boolean> {
  await using copy = await openProgram(copyFolder, manifest).catch(() => undefined);
  let same = copy !== undefined && (await copy.stat()).size === manifest.size;
  let buffer = Buffer.alloc(0);
  await checkProgram(bundledProgram, manifest, async (piece) => {
    if (!copy || !same) return;
    if (buffer.length < piece.length) buffer = Buffer.allocUnsafe(piece.length);
    const { bytesRead } = await copy.read(buffer, 0, piece.length);
    same = buffer.subarray(0, bytesRead).equals(piece);
  });
  return same;
}

async function openProgram(folder: string, manifest: RuntimeBundleManifest): Promise<FileHandle | undefined> {
  const path = await regularFileIn(folder, executableName(manifest.platform));
  return path === undefined ? undefined : open(path);
}
