/*
 * Computes a fingerprint of Cursor's installed plugin folder from the path and digest of each
 * file. It walks the tree within fixed limits, and a failure on the way, a missing folder
 * included, ends as null just like a refused tree.
 */
import { lstat, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { digestFile } from '@tarrowind/shared/files/digest-file.ts';
import { type ManifestFileEntry, walkTree } from '../files/file-trees.ts';
import { cursorTreeFingerprint } from '../files/tree-fingerprint.ts';

const LIMITS = { maxFiles: 4096, maxEntries: 8192, maxDepth: 32 };
const MAX_TOTAL_BYTES = 256 * 1024 * 1024;
const SIGNS_OF_CHANGE = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;

/** The fingerprint of the plugin as it lies in Cursor's folder; null for a tree that is odd, too large or changing. */
export function cursorInstalledTreeFingerprint(): Promise<string | null> {
  return fingerprint().catch(() => null);
}

async function fingerprint(): Promise<string | null> {
  let root = await realpath(homedir());
  // `lstat` does not follow links, so a symbolic link at any of these four steps gives null. The
  // home folder itself may be a link, as it was resolved before.
  for (const name of ['.cursor', 'plugins', 'local', 'vextal']) {
    root = join(root, name);
    if (!(await lstat(root)).isDirectory()) return null;
  }
  const files: ManifestFileEntry[] = [];
  let total = 0n;
  for (const relativePath of await walkTree(root, 'Cursor plugin', LIMITS)) {
    const path = join(root, relativePath);
    // Compared with a second look after the digest, so a file altered while it was being read does
    // not enter the fingerprint. Nanosecond times need `bigint`.
    const before = await lstat(path, { bigint: true });
    total += before.size;
    if (!before.isFile() || total > MAX_TOTAL_BYTES) return null;
    files.push({ relativePath, ...(await digestFile(path)) });
    const after = await lstat(path, { bigint: true });
    if (SIGNS_OF_CHANGE.some((sign) => before[sign] !== after[sign])) return null;
  }
  return cursorTreeFingerprint(files);
}
