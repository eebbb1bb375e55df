/** Lists, reads and proves whole folders. Paths are relative, joined by "/" and sorted by code unit. */
import { opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { type ContentDescriptor, verifyFileDescriptor } from './file-contents.ts';
import { isSafeRelativePath } from './home-paths.ts';
import { PathFailure } from './path-failure.ts';

export interface ManifestFileEntry extends ContentDescriptor {
  relativePath: string;
}

export interface TreeSnapshotEntry {
  relativePath: string;
  original: Buffer;
  sha256: string;
}

export interface WalkLimits {
  maxFiles: number;
  /** Files and folders together; unless given, generous for that many files. */
  maxEntries?: number;
  maxDepth?: number;
}

export interface TreeLimits extends WalkLimits {
  maxTotalBytes: number;
}

/** Of small files, whose reading is nearly all waiting for one call after another. */
const READS_AT_ONCE = 8;

export const DEFAULT_TREE_LIMITS: TreeLimits = { maxFiles: 128, maxTotalBytes: 8 * 1024 * 1024 };

/** The files below a folder. Fails on anything but files and folders, and as soon as a limit is passed. */
export async function walkTree(root: string, label: string, limits: WalkLimits): Promise<string[]> {
  const { maxFiles, maxEntries = Math.max(4 * maxFiles, maxFiles + 64), maxDepth = 32 } = limits;
  const files: string[] = [];
  let entries = 0;
  async function enter(prefix: string, depth: number): Promise<void> {
    const refuse = (what: string, name = '') => new PathFailure(`${label} ${what}`, join(root, prefix, name));
    if (depth > maxDepth) throw refuse('tree is too deep');
    for await (const entry of await opendir(join(root, prefix))) {
      if (++entries > maxEntries) throw refuse('tree contains too many entries');
      if (entry.isSymbolicLink()) throw refuse('tree contains a symlink', entry.name);
      if (entry.isDirectory()) await enter(`${prefix}${entry.name}/`, depth + 1);
      else if (!entry.isFile()) throw refuse('tree contains an unsupported entry', entry.name);
      else if (files.push(prefix + entry.name) > maxFiles) {
        throw new PathFailure(`${label} contains too many files`, join(root, fullestIn(files)));
      }
    }
  }
  await enter('', 0);
  return files.sort();
}

/** What of a folder's own entries has the most files. */
function fullestIn(files: string[]): string {
  const byEntry = Map.groupBy(files, (path) => path.replace(/\/.*/, ''));
  return [...byEntry].reduce((a, b) => (b[1].length > a[1].length ? b : a))[0];
}

/** For trees that we wrote ourselves, so without limits. */
export function listManagedTreeFiles(root: string): Promise<string[]> {
  return walkTree(root, 'Managed plugin', { maxFiles: Infinity, maxDepth: Infinity });
}

/** Reads every file below a folder into memory. */
export async function snapshotTree(
  root: string,
  label: string,
  limits = DEFAULT_TREE_LIMITS,
): Promise<TreeSnapshotEntry[]> {
  const snapshot: TreeSnapshotEntry[] = [];
  let total = 0;
  for (const relativePath of await walkTree(root, label, limits)) {
    const path = join(root, relativePath);
    // Not every name can be noted: one that is no UTF-8 even leads nowhere.
    const seen = isSafeRelativePath(relativePath) ? await linkStatus(path) : undefined;
    if (!seen?.isFile()) throw new PathFailure(`${label} is unsafe`, path);
    total += Number(seen.size);
    if (total > limits.maxTotalBytes) throw new PathFailure(`${label} is too large`, path);
    const original = await readSeenFile(path, seen);
    if (!original) throw new Error(`${label} changed while being inspected`);
    snapshot.push({ relativePath, original, sha256: sha256Hex(original) });
  }
  return snapshot;
}

export function manifestEntries(snapshot: readonly TreeSnapshotEntry[]): ManifestFileEntry[] {
  return snapshot.map(({ relativePath, original, sha256 }) => ({ relativePath, size: original.length, sha256 }));
}

/** Passes only if the folder holds these files with these bytes, and no other. */
export async function assertTreeMatches(
  root: string,
  snapshot: readonly TreeSnapshotEntry[],
  label: string,
): Promise<void> {
  const found = await walkTree(root, label, { maxFiles: Math.max(snapshot.length, 1) }).catch((cause) => {
    throw new Error(`${label} tree changed: ${errorMessage(cause)}`, { cause });
  });
  await verifyListedFiles(root, found, manifestEntries(snapshot), label);
}

export async function verifyArchivedTree(
  root: string,
  entries: readonly ManifestFileEntry[],
  label: string,
): Promise<void> {
  await verifyListedFiles(root, await listManagedTreeFiles(root), entries, label);
}

async function verifyListedFiles(root: string, found: string[], entries: readonly ManifestFileEntry[], label: string) {
  const expected = entries.map(({ relativePath }) => relativePath).sort();
  if (found.length !== expected.length || found.some((path, index) => path !== expected[index])) {
    throw new Error(`${label} tree changed`);
  }
  await verifyFiles(root, entries, label);
}

/** Passes if each of these files has its bytes, whatever else the folder holds. */
export async function verifyFiles(root: string, entries: readonly ManifestFileEntry[], label: string): Promise<void> {
  for (let first = 0; first < entries.length; first += READS_AT_ONCE) {
    const some = entries.slice(first, first + READS_AT_ONCE);
    const checks = some.map((entry) => verifyFileDescriptor(join(root, entry.relativePath), entry, label));
    // After a failure the folder may have to move, which Windows refuses while a file in it is being read.
    await Promise.allSettled(checks);
    await Promise.all(checks);
  }
}
