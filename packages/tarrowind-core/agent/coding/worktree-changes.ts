/** Tells which files a command made or changed, by their status alone. */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithRests } from '@tarrowind/shared/async/rest.ts';
import { isCanonical } from '../project-files/open-inside.ts';
import { isWalked, MAX_FOLDER_DEPTH } from './walk-rules.ts';

const MAX_ENTRIES = 20_000;
const FILES_AT_ONCE = 16;

/** The paths that are new or changed since the snapshot; deleted files are not among them. */
export type WorktreeComparison = () => Promise<string[] | undefined>;

/** Neither it nor the comparison fails: a tree that is too large or cannot be read gives nothing. */
export async function snapshotWorktree(root: string): Promise<WorktreeComparison | undefined> {
  const look = () => signaturesBelow(root).catch(() => undefined);
  const before = await look();
  if (!before) return undefined;
  return async () => {
    const after = await look();
    return after && (await mapWithRests(after, ([path, now]) => (before.get(path) === now ? [] : path))).flat();
  };
}

async function signaturesBelow(root: string): Promise<Map<string, string> | undefined> {
  const files = (await isCanonical(root)) && (await filesBelow(root));
  if (!files) return undefined;
  const signatures = new Map<string, string>();
  for (let at = 0; at < files.length; at += FILES_AT_ONCE) {
    const some = files.slice(at, at + FILES_AT_ONCE);
    const statuses = await Promise.all(some.map((path) => lstat(join(root, path)).catch(() => undefined)));
    some.forEach((path, index) => {
      const status = statuses[index];
      if (!status?.isFile() || status.nlink !== 1) return;
      signatures.set(path, [status.size, status.mtimeMs, status.ctimeMs, status.ino].join(':'));
    });
  }
  return signatures;
}

async function filesBelow(root: string): Promise<string[] | undefined> {
  const files: string[] = [];
  const waiting = [''];
  let seen = 0;
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    const entries = await readdir(join(root, folder), { withFileTypes: true });
    seen += entries.length;
    if (seen > MAX_ENTRIES) return undefined;
    for (const entry of entries.filter(isWalked)) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isFile()) files.push(path);
      else if (path.split('/').length <= MAX_FOLDER_DEPTH) waiting.push(path);
    }
  }
  return files;
}
