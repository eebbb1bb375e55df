/** Files and folders that earlier releases left in Cursor's home, pinned and read whole. */
import type { Dirent } from 'node:fs';
import { opendir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { compareCodeUnits } from '@tarrowind/shared/text/compare-texts.ts';
import { MAX_METADATA_BYTES } from '../../../files/bounded-reads.ts';
import { type FileIdentity, identityOf, permissionsOf } from '../../../files/entry-identity.ts';
import type { TreeSnapshotEntry } from '../../../files/file-trees.ts';
import { realPathOrNull, resolveCursorLegacyPath } from '../../../files/home-paths.ts';
import { PathFailure } from '../../../files/path-failure.ts';

const MAX_FOLDER_ENTRIES = 2048;

interface PinnedEntry {
  absolutePath: string;
  relativeHomePath: string;
  identity: FileIdentity;
}

export interface LegacyFile extends PinnedEntry {
  mode: number;
  original: Buffer;
}

export interface LegacyFileEntry extends LegacyFile {
  role: 'global' | 'launcher';
  /** What takes its place; null when it is only removed. */
  migrated: Buffer | null;
}

export interface LegacyDirectoryEntry extends PinnedEntry {
  files: readonly TreeSnapshotEntry[];
  /** An extension's version, or the revision of a retired import. */
  version: string;
}

export async function readCursorLegacyFile(
  realHome: string,
  relativeHomePath: string,
): Promise<LegacyFile | undefined> {
  const absolutePath = join(realHome, relativeHomePath);
  const seen = (await realPathOrNull(absolutePath)) && (await resolveCursorLegacyPath(realHome, relativeHomePath));
  if (!seen) return undefined;
  if (!seen.isFile() || seen.size > MAX_METADATA_BYTES)
    throw new PathFailure('Cursor legacy file is unsafe', absolutePath);
  const original = await readSeenFile(absolutePath, seen);
  if (!original) throw new PathFailure('Cursor legacy file changed while being inspected', absolutePath);
  return { absolutePath, relativeHomePath, identity: identityOf(seen), mode: permissionsOf(seen), original };
}

/** The entries of a folder in `.cursor`, by name; none when it is missing. It may be a link: only names are read here. */
export async function listCursorFolder(realHome: string, name: 'extensions' | 'commands'): Promise<Dirent[]> {
  const folder = join(realHome, '.cursor', name);
  if (!(await realPathOrNull(folder))) return [];
  if (!(await stat(folder)).isDirectory()) throw new PathFailure(`Cursor ${name} directory is unsafe`, folder);
  const entries: Dirent[] = [];
  for await (const entry of await opendir(folder)) {
    if (entries.push(entry) > MAX_FOLDER_ENTRIES)
      throw new PathFailure(`Cursor ${name} directory is unexpectedly large`, folder);
  }
  return entries.sort((a, b) => compareCodeUnits(a.name, b.name));
}
