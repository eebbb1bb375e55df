/**
 * Paths built from stored data stay below the real home: they are walked name by name, and no link is followed. One that
 * a person may have put in the place of an agent's folder is followed before, by `followInHome`.
 */
import type { BigIntStats } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, posix, sep } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { flushFolder, makeFolder } from '@tarrowind/shared/files/disk.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isSameOrInside, posixRelative } from '@tarrowind/shared/files/paths.ts';
import { assertSameIdentity, type FileIdentity, identityOf } from './entry-identity.ts';
import { PathFailure } from './path-failure.ts';

/** The pattern of a transaction's id, as it stands in names. */
export const UUID_V4 = '[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}';

const isPlainName = (name: string) => name !== '' && name !== '.' && name !== '..';

/** Whether a text is a path with "/" between its names that can only lead downwards. */
export function isSafeRelativePath(path: unknown): path is string {
  if (typeof path !== 'string' || path.length > 512 || path.includes('\\') || isAbsolute(path)) return false;
  return path.split('/').every(isPlainName);
}

/** A path as journals keep it. `owner` is the agent's name, with which a refusal begins. */
export function homeRelativePath(realHome: string, path: string, owner: string): string {
  const way = posixRelative(realHome, path);
  if (!isSafeRelativePath(way)) throw new PathFailure(`${owner} transaction path escaped the user home`, path);
  return way;
}

/** Null when the path leads to nothing. */
export async function realPathOrNull(path: string): Promise<string | null> {
  try {
    return await realpath(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return null;
    throw error;
  }
}

/**
 * What a folder of the user's own leads to: people keep an agent's folder elsewhere in their home, with a link in its
 * place. That is asked once, and all that follows is confined to what it led to. Null when it leads to nothing.
 */
export async function followInHome(realHome: string, path: string, label: string): Promise<string | null> {
  const real = await realPathOrNull(path);
  if (real && !isSameOrInside(real, realHome)) throw new PathFailure(`${label} leads out of the user home`, path);
  return real;
}

/** `followInHome` for a folder that is yet to be made, or a part of the way to it. */
export async function followAsFarAsMade(realHome: string, path: string, label: string): Promise<string> {
  const real = await followInHome(realHome, path, label);
  return real ?? join(await followAsFarAsMade(realHome, dirname(path), label), basename(path));
}

/** The status of what a stored path names, of whatever kind but a link; null when it or a folder above is missing. */
export async function resolveStoredPath(root: string, path: string, owner: string): Promise<BigIntStats | null> {
  if (!isSafeRelativePath(path)) throw new Error(`Unsafe ${owner} legacy path: ${path}`);
  let reached = root;
  let status: BigIntStats | undefined;
  for (const name of path.split('/')) {
    if (status && !status.isDirectory()) throw new PathFailure(`${owner} legacy path has an unsafe ancestor`, reached);
    reached = join(reached, name);
    status = await linkStatus(reached);
    if (!status) break;
    if (status.isSymbolicLink()) throw new PathFailure(`${owner} legacy path contains a symlink`, reached);
  }
  return status ?? null;
}

export const resolveCursorLegacyPath = (root: string, path: string) => resolveStoredPath(root, path, 'Cursor');
export const resolveAntigravityLegacyPath = (root: string, path: string) =>
  resolveStoredPath(root, path, 'Antigravity');

/**
 * The real path of a folder below the home. What is missing of it is made with `create`, and else only named.
 *
 * @example await resolveHomeDirectory(home, ['.cursor', 'vextal-tarrowind-backups'], true, 'Cursor backup')
 */
export async function resolveHomeDirectory(
  home: string,
  segments: readonly string[],
  create: boolean,
  label: string,
): Promise<string> {
  if (!segments.every((name) => isPlainName(name) && !name.includes(sep) && !name.includes('/'))) {
    throw new Error(`${label} path is invalid`);
  }
  const realHome = await realpath(home);
  let reached = realHome;
  for (const [index, name] of segments.entries()) {
    const path = join(reached, name);
    let status = await linkStatus(path);
    if (!status) {
      if (!create) return join(reached, ...segments.slice(index));
      await makeFolder(path);
      await flushFolder(path);
      await flushFolder(reached);
      status = await linkStatus(path);
    }
    if (!status?.isDirectory()) throw new PathFailure(`${label} ancestor is unsafe`, path);
    reached = await realpath(path);
    if (!isSameOrInside(reached, realHome)) throw new Error(`${label} escaped the user home`);
  }
  return reached;
}

export async function assertHomeDirectoryIdentity(
  home: string,
  path: string,
  pinned: FileIdentity,
  label: string,
): Promise<void> {
  const status = await resolveCursorLegacyPath(home, path);
  if (!status?.isDirectory()) throw new Error(`${label} is missing or unsafe`);
  assertSameIdentity(identityOf(status), pinned, label);
}

export async function readOptionalHomeDirectoryIdentity(
  home: string,
  path: string,
  label: string,
): Promise<FileIdentity | null> {
  const status = await resolveCursorLegacyPath(home, path);
  if (status && !status.isDirectory()) throw new PathFailure(`${label} is unsafe`, join(home, path));
  return status && identityOf(status);
}

/** The name under which a migration holds an entry that it has moved aside. Paths as journals keep them. */
export function holdingSiblingPath(path: string, id: string, index: number): string {
  return `${posix.dirname(path)}/.${posix.basename(path)}.vextal-tarrowind-hold-${id}-${index}`;
}
