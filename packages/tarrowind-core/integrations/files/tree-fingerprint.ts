/*
 * Reduces a list of file descriptors to one SHA-256 digest, after refusing an empty list, invalid
 * descriptors and repeated paths. The checks come first, so a list that fails them gets no digest.
 */
import { isAbsolute, posix } from 'node:path';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
import type { ManifestFileEntry } from './file-trees.ts';

/** One digest for the paths, sizes and contents of a plugin's files, in whatever order they are listed. */
export function cursorTreeFingerprint(files: readonly ManifestFileEntry[]): string {
  if (files.length === 0) throw new Error('Cursor artifact tree fingerprint requires at least one file');
  if (!files.every(isValid)) throw new Error('Cursor artifact tree contains an invalid file descriptor');
  if (new Set(files.map(({ relativePath }) => relativePath)).size < files.length) {
    throw new Error('Cursor artifact tree contains a duplicate file path');
  }
  // Picks three fields in a fixed order, because `JSON.stringify` would otherwise carry extra
  // fields and another key order into the digest.
  const sorted = files
    .map(({ relativePath, size, sha256 }) => ({ relativePath, size, sha256 }))
    .sort((a, b) => compareCodeUnits(a.relativePath, b.relativePath));
  return sha256Hex(`vextal-cursor-artifact-tree-v1\0${JSON.stringify(sorted)}`);
}

function isValid({ relativePath: path, size, sha256 }: ManifestFileEntry): boolean {
  const leadsDown = !/[\\\0]/.test(path) && !isAbsolute(path) && !path.startsWith('../');
  // A path must already be in its normal spelling: `./a` would become `a`, and so could slip past
  // the duplicate check.
  return leadsDown && posix.normalize(path) === path && Number.isInteger(size) && size >= 0 && isSha256Hex(sha256);
}
