/** The few changes that a transaction makes, forwards and backwards. Paths are from the real home unless absolute. */

import { randomUUID } from 'node:crypto';
import { basename, dirname, join, posix } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { flushFolder, link, unlink } from '@tarrowind/shared/files/disk.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import {
  assertDirectoryIdentity,
  assertPathAbsent,
  type EntryKind,
  type FileIdentity,
  readDirectoryIdentity,
} from '../../../files/entry-identity.ts';
import { type ManifestFileEntry, verifyArchivedTree } from '../../../files/file-trees.ts';
import { resolveCursorLegacyPath, resolveHomeDirectory } from '../../../files/home-paths.ts';
import { namePath, PathFailure } from '../../../files/path-failure.ts';
import { isRetiredImportPath } from '../owners/retired-import-paths.ts';
import { verifyHomePluginDirectory } from '../publication/plugin-identity.ts';
import { movePinnedFolder } from '../publication/set-aside.ts';
import { backupFolderOf, type DirectoryMutation } from './journal.ts';
import type { CursorTransactionHandle } from './journal-file.ts';

export async function exists(realHome: string, path: string): Promise<boolean> {
  return (await resolveCursorLegacyPath(realHome, path)) !== null;
}

/** Whether there is an entry of this kind. Fails on one of another. */
export async function has(realHome: string, path: string, kind: EntryKind, label: string): Promise<boolean> {
  const status = await resolveCursorLegacyPath(realHome, path);
  if (!status) return false;
  if (kind === 'file' ? status.isFile() : status.isDirectory()) return true;
  throw new PathFailure(`${label} is unsafe`, join(realHome, path));
}

export function cursorArchivePath(id: string, { sourceRelativeHome: source }: DirectoryMutation): string {
  const place = isRetiredImportPath(source)
    ? `imported/${posix.relative('.cursor/plugins', source)}`
    : `extensions/${posix.basename(source)}`;
  return `${backupFolderOf(id)}/archives/${place}`;
}

/** Passes only if a path leads, by no link, to a folder of exactly these files. */
export async function verifyHomeTree(
  realHome: string,
  path: string,
  files: readonly ManifestFileEntry[],
  label: string,
): Promise<void> {
  const folder = join(realHome, path);
  if (!(await has(realHome, path, 'directory', label))) throw new PathFailure(`${label} is missing`, folder);
  const identity = await readDirectoryIdentity(folder, label);
  await verifyArchivedTree(folder, files, label);
  await assertDirectoryIdentity(folder, identity, label);
}

/** Whether a path leads to such a folder. A disk that fails to answer is no proof that it does not. */
export function isHomeTree(...tree: Parameters<typeof verifyHomeTree>): Promise<boolean> {
  return verifyHomeTree(...tree).then(
    () => true,
    (error) => (errorCode(error) === undefined ? false : Promise.reject(error)),
  );
}

/** Passes only if Cursor's plugin is exactly the one that this transaction installs. */
export async function verifyNewPlugin({ realHome, journal }: CursorTransactionHandle, label: string): Promise<void> {
  const { nativeDestinationRelativeHome: path, installedNativeFiles } = journal.record;
  await verifyHomePluginDirectory(realHome, path, installedNativeFiles, label).catch(namePath(join(realHome, path)));
}

interface Move {
  from: string;
  to: string;
  label: string;
}

/** Renames that very folder to a name that is free, making the folders that it needs. */
export async function moveHomeFolder(realHome: string, { from, to, label }: Move, pinned: FileIdentity) {
  const root = join(realHome, from);
  await resolveHomeDirectory(realHome, posix.dirname(to).split('/'), true, 'Cursor archive');
  await movePinnedFolder({ root, identity: pinned }, join(realHome, to), label, `${label} destination`);
  await assertPathAbsent(root, `${label} source`);
}

/** Whatever it holds: had Cursor written there just as we moved it, or even later, that would have to come along. */
export async function moveLegacyFolder(realHome: string, move: Move): Promise<void> {
  await moveHomeFolder(realHome, move, await readDirectoryIdentity(join(realHome, move.from), move.label));
}

/** A plugin is proven before and after. */
export async function movePlugin(
  realHome: string,
  move: Move & { files: readonly ManifestFileEntry[] },
): Promise<void> {
  await moveHomeFolder(realHome, move, await verifyHomePluginDirectory(realHome, move.from, move.files, move.label));
  await verifyHomePluginDirectory(realHome, move.to, move.files, move.label);
}

/** The file appears whole or not at all, and never in place of one that Cursor has just written. */
export async function publishNewFileByLink(target: string, bytes: Uint8Array, mode: number): Promise<void> {
  const folder = dirname(target);
  const temporary = join(folder, `.${basename(target)}.${randomUUID()}.publish`);
  try {
    await writeFlushedFile(temporary, bytes, mode || 0o600);
    await link(temporary, target);
    await flushFolder(folder);
    await unlink(temporary);
    await flushFolder(folder);
  } catch (error) {
    await unlink(temporary).catch(() => {});
    throw error;
  }
}
