/** The files that a run made or changed in its coding folder: recorded, found again, and compared with the record. */
import { randomBytes } from 'node:crypto';
import { isAbsolute, join } from 'node:path';
import { isCount } from '@tarrowind/shared/agent/budget-view.ts';
import type { SavedFileCheck, SavedFileView } from '@tarrowind/shared/agent/views/run-status.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { digestOpened } from './digest-opened.ts';
import { FileRefusal } from './file-refusal.ts';
import { mediaTypeOf, UNKNOWN_MEDIA_TYPE } from './media-types.ts';
import { isCanonical, type OpenedFile, openInside, readOpened } from './open-inside.ts';
import { boundedRepoPath } from './repo-paths.ts';
import { isSensitivePath } from './visible-names.ts';

const MIB = 1024 * 1024;
const MAX_ENTRIES = 64;
const MAX_RECORDED_BYTES = 256 * MIB;
const MAX_CHECKED_FILE_BYTES = 16 * MIB;
const MAX_CHECKED_TOTAL_BYTES = 64 * MIB;
const ENTRY_NAME = /^file-[0-9a-f]{16}$/;

const LINKED = 'Linked or nonregular paths are not available.';
const NOT_AS_RECORDED = 'This saved file is no longer available as recorded.';
const NOT_AVAILABLE = 'This saved file is not available.';

export type SavedFileRecord = SavedFileView;
export type SavedFileDescription = Omit<SavedFileRecord, 'name'>;

/** The caller closes it: `await using`. */
export async function openTaskFile(root: string, path: string): Promise<OpenedFile> {
  if (!boundedRepoPath(path) || !(await isCanonical(root))) {
    throw new FileRefusal('This file is outside the task folder.');
  }
  return openInside(root, path, { linked: LINKED, irregular: LINKED, hardLinked: LINKED });
}

/** Never fails: a file that cannot be recorded has no record. */
export async function describeSavedFile(
  root: string,
  path: string,
  operation: SavedFileRecord['operation'],
): Promise<SavedFileDescription | undefined> {
  try {
    await using file = await openTaskFile(root, path);
    if (isSensitivePath(path)) {
      return { path, bytes: file.size, mediaType: UNKNOWN_MEDIA_TYPE, operation, withheld: true };
    }
    const digest = await digestOpened(file, MAX_RECORDED_BYTES);
    return digest && { path, ...digest, mediaType: mediaTypeOf(path), operation };
  } catch {
    return undefined;
  }
}

/** Newest last. A file that is recorded again keeps its name; `omitted` counts the oldest, which were dropped. */
export function mergeSavedFiles(
  existing: readonly SavedFileRecord[] | undefined,
  added: readonly SavedFileDescription[],
): { files: SavedFileRecord[]; omitted: number } {
  const files = [...(existing ?? [])];
  for (const record of added) {
    const at = files.findIndex(({ path }) => path === record.path);
    const [earlier] = at < 0 ? [] : files.splice(at, 1);
    files.push({ name: earlier?.name || unusedName(files), ...record });
  }
  return { files: files.slice(-MAX_ENTRIES), omitted: Math.max(0, files.length - MAX_ENTRIES) };
}

function unusedName(files: readonly SavedFileRecord[]): string {
  const name = `file-${randomBytes(8).toString('hex')}`;
  return files.some((file) => file.name === name) ? unusedName(files) : name;
}

/** The coding folder of a run's snapshot, and those of its saved files that have a name of their own. */
export function savedFileEntries(
  snapshot: unknown,
): { root: string; entries: { name: string; entry: Record<string, unknown> }[] } | undefined {
  if (!isRecord(snapshot) || !isRecord(snapshot.codingWorkspace) || !Array.isArray(snapshot.savedFiles)) return;
  const { root } = snapshot.codingWorkspace;
  if (typeof root !== 'string' || !isAbsolute(root)) return;
  const named = snapshot.savedFiles
    .slice(0, MAX_ENTRIES)
    .filter(isRecord)
    .flatMap((entry) =>
      typeof entry.name === 'string' && ENTRY_NAME.test(entry.name) ? { name: entry.name, entry } : [],
    );
  return { root, entries: named.filter((one) => !named.some((other) => other !== one && other.name === one.name)) };
}

/** The file's bytes, if they are still the recorded ones. */
export async function readSavedFile(
  root: string,
  path: unknown,
  expected: { bytes?: unknown; sha256?: unknown },
  maxBytes: number,
): Promise<Buffer> {
  if (typeof path !== 'string' || isSensitivePath(path) || !isComparable(expected, maxBytes)) {
    throw new FileRefusal(NOT_AS_RECORDED);
  }
  await using file = await openTaskFile(root, path);
  const bytes = file.size === expected.bytes ? await readOpened(file) : undefined;
  if (!bytes || sha256Hex(bytes) !== expected.sha256) throw new FileRefusal(NOT_AS_RECORDED);
  return bytes;
}

/** The absolute path of a saved file, to show it in the file manager. */
export async function locateSavedFile(snapshot: unknown, name: unknown): Promise<string> {
  const saved = savedFileEntries(snapshot);
  const entry = saved?.entries.find((one) => one.name === name)?.entry;
  const path = boundedRepoPath(entry?.path);
  if (!saved || !entry || !path || isWithheld(entry, path)) throw new FileRefusal(NOT_AVAILABLE);
  const file = await openTaskFile(saved.root, path).catch(() => Promise.reject(new FileRefusal(NOT_AVAILABLE)));
  await file.handle.close();
  return join(saved.root, path);
}

/** Never fails. What is withheld or beyond the limits stays "unchecked"; `limits` can only lower them. */
export async function checkSavedFiles(
  snapshot: unknown,
  limits: { maxFileBytes?: number; maxTotalBytes?: number } = {},
): Promise<SavedFileCheck[]> {
  const saved = savedFileEntries(snapshot);
  if (!saved) return [];
  const maxFileBytes = lowered(MAX_CHECKED_FILE_BYTES, limits.maxFileBytes);
  let budget = lowered(MAX_CHECKED_TOTAL_BYTES, limits.maxTotalBytes);

  const stateOf = async (entry: Record<string, unknown>): Promise<SavedFileCheck['state']> => {
    const path = boundedRepoPath(entry.path);
    if (!path) return 'changed';
    if (isWithheld(entry, path) || !isComparable(entry, Math.min(maxFileBytes, budget))) return 'unchecked';
    budget -= entry.bytes;
    try {
      await using file = await openTaskFile(saved.root, path);
      const now = await digestOpened(file, entry.bytes);
      return now?.bytes === entry.bytes && now.sha256 === entry.sha256 ? 'unchanged' : 'changed';
    } catch {
      return 'changed';
    }
  };

  const checks: SavedFileCheck[] = [];
  for (const { name, entry } of saved.entries) checks.push({ name, state: await stateOf(entry) });
  return checks;
}

function isWithheld(entry: Record<string, unknown>, path: string): boolean {
  return 'withheld' in entry || isSensitivePath(path);
}

function isComparable(
  record: { bytes?: unknown; sha256?: unknown },
  maxBytes: number,
): record is { bytes: number; sha256: string } {
  return isCount(record.bytes) && record.bytes <= maxBytes && isSha256Hex(record.sha256);
}

function lowered(limit: number, wish: number | undefined): number {
  return isCount(wish) ? Math.min(wish, limit) : limit;
}
