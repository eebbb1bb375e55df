/*
 * Checks a finished download against its manifest entry before its path is handed on. Cheap checks
 * of name, type and size come first, and hashing runs only on a file that passed them. The file's
 * identity ties the inspection to the opened handle, so the bytes hashed belong to the file that
 * was inspected.
 */
import { createHash } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { type FileHandle, lstat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isSameFile } from '@tarrowind/shared/files/link-status.ts';
import type { UpdateArtifact } from './artifacts.ts';
import { AppUpdateManifestError, invalidManifest } from './manifest-error.ts';

/** Of the downloaded paths, the one that holds the artifact exactly as the manifest signs it. */
export async function verifyDownloadedArtifact(paths: readonly string[], artifact: UpdateArtifact): Promise<string> {
  // Matches are counted, not merged, so the same path given twice is refused as well.
  const [path, ...others] = paths.filter((candidate) => isAbsolute(candidate) && basename(candidate) === artifact.file);
  if (!path || others.length > 0) {
    throw invalidManifest(`Downloaded update did not contain exactly one ${artifact.file}`);
  }
  // Unlike stat, lstat describes a link itself, so a link to a good file fails the isFile check
  // below.
  const seen = await lstat(path, { bigint: true }).catch((cause) => {
    throw invalidManifest('Downloaded update could not be inspected safely for verification', { cause });
  });
  if (!seen.isFile() || seen.size !== BigInt(artifact.size)) {
    throw invalidManifest('Downloaded update size or file type did not match the signed manifest');
  }
  const { sha256, sha512 } = await digestsOfSameFile(path, seen);
  if (sha256 !== artifact.sha256 || sha512 !== artifact.sha512) {
    throw invalidManifest('Downloaded update digest did not match the signed manifest');
  }
  return path;
}

async function digestsOfSameFile(path: string, seen: BigIntStats): Promise<{ sha256: string; sha512: string }> {
  let file: FileHandle | undefined;
  try {
    file = await openNoFollow(path);
    const opened = await file.stat({ bigint: true });
    // The path may have been given another file between lstat and opening.
    if (!opened.isFile() || opened.size !== seen.size || !isSameFile(opened, seen)) {
      throw invalidManifest('Downloaded update changed before it could be verified');
    }
    const sha256 = createHash('sha256');
    const sha512 = createHash('sha512');
    // One pass feeds both hashes without holding the whole file in memory. The handle is left open
    // for the finally block to close.
    for await (const piece of file.createReadStream({ autoClose: false })) {
      sha256.update(piece);
      sha512.update(piece);
    }
    return { sha256: sha256.digest('hex'), sha512: sha512.digest('base64') };
  } catch (cause) {
    // The refusal thrown above keeps its own message; only other failures are wrapped.
    if (cause instanceof AppUpdateManifestError) throw cause;
    throw invalidManifest('Downloaded update could not be opened safely for verification', { cause });
  } finally {
    // A failed close must not replace the result or the error already on its way.
    await file?.close().catch(() => {});
  }
}
