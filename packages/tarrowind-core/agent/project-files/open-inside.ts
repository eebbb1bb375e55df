/**
 * The one way to open something below a root that others can change meanwhile. The root is canonical, and the path
 * has passed a rule of `repo-paths.ts` or a stricter one; the empty path is the root itself.
 *
 * Looks before and after the opening can all be fooled by swapping a folder for a link and back. So Linux is asked
 * where the open file really lies, and macOS is told to follow no link on the whole way.
 */
import { type BigIntStats, constants, type Dirent } from 'node:fs';
import { type FileHandle, lstat, open, readdir, readlink, realpath } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { isSameFile } from '@tarrowind/shared/files/link-status.ts';
import { FileRefusal } from './file-refusal.ts';

const MACOS_NOFOLLOW_ANY = 0x20000000;
const NO_LINKS = process.platform === 'darwin' ? MACOS_NOFOLLOW_ANY : constants.O_NOFOLLOW;
/** Without O_NONBLOCK, a pipe swapped in since the walk would hold the opening for ever. */
const READ_FLAGS = constants.O_RDONLY | constants.O_NONBLOCK | NO_LINKS;

/** The caller's sentences. */
export interface OpenRefusals {
  /** A symbolic link on the way, or a path that came to mean something else. */
  linked: string;
  /** A folder, pipe or device where a file is wanted. */
  irregular: string;
  /** A file with a second name, which may be a secret's. */
  hardLinked: string;
}

export interface OpenedFile extends AsyncDisposable {
  handle: FileHandle;
  size: number;
  status: BigIntStats;
}

export interface OpenedFolder extends AsyncDisposable {
  /** Until disposal. On Linux it leads to this very folder, whatever becomes of its name. */
  path: string;
}

export async function isCanonical(path: string): Promise<boolean> {
  return isAbsolute(path) && (await realpath(path)) === path;
}

/** Goes down a path without following links, and gives the status of its end. A missing part fails as not found. */
export async function walkInside(root: string, path: string, linked: string): Promise<BigIntStats> {
  let [place, status]: [string, BigIntStats?] = [root];
  for (const name of path.split('/')) {
    if (status && !status.isDirectory()) throw new FileRefusal(linked);
    place = join(place, name);
    status = await lstat(place, { bigint: true });
    if (status.isSymbolicLink()) throw new FileRefusal(linked);
  }
  return status as BigIntStats;
}

/** Opens a regular file with a single name for reading. */
export async function openInside(root: string, path: string, refusals: OpenRefusals): Promise<OpenedFile> {
  if (!(await walkInside(root, path, refusals.linked)).isFile()) throw new FileRefusal(refusals.irregular);
  const { handle, status } = await openExactly(join(root, path), refusals.linked);
  if (!status.isFile() || status.nlink !== 1n) {
    await handle.close();
    throw new FileRefusal(status.isFile() ? refusals.hardLinked : refusals.irregular);
  }
  return { handle, status, size: Number(status.size), [Symbol.asyncDispose]: () => handle.close() };
}

export async function openFolderInside(root: string, path: string, linked: string): Promise<OpenedFolder> {
  if (!(await walkInside(root, path, linked)).isDirectory()) throw new FileRefusal('This path is not a folder.');
  const place = join(root, path);
  const { handle } = await openExactly(place, linked);
  return {
    path: process.platform === 'linux' ? pathOfOpen(handle) : place,
    [Symbol.asyncDispose]: () => handle.close(),
  };
}

export async function listInside(root: string, path: string, linked: string): Promise<Dirent[]> {
  await using folder = await openFolderInside(root, path, linked);
  const entries = await readdir(folder.path, { withFileTypes: true });
  if (!(await isCanonical(join(root, path)))) throw new FileRefusal(linked);
  return entries;
}

/** The file's bytes, or undefined when there are more or fewer than at its opening. Check `size` first. */
export async function readOpened({ handle, size }: OpenedFile): Promise<Buffer | undefined> {
  const buffer = Buffer.alloc(size + 1);
  let filled = 0;
  while (filled < buffer.length) {
    const { bytesRead } = await handle.read(buffer, filled, buffer.length - filled, filled);
    if (bytesRead === 0) break;
    filled += bytesRead;
  }
  return filled === size ? buffer.subarray(0, size) : undefined;
}

async function openExactly(place: string, linked: string): Promise<{ handle: FileHandle; status: BigIntStats }> {
  const handle = await open(place, READ_FLAGS).catch((error) => {
    throw errorCode(error) === 'ELOOP' ? new FileRefusal(linked) : error;
  });
  try {
    const [status, named, real] = await Promise.all([
      handle.stat({ bigint: true }),
      lstat(place, { bigint: true }),
      process.platform === 'linux' ? readlink(pathOfOpen(handle)) : realpath(place),
    ]);
    if (real !== place || !isSameFile(status, named)) throw new FileRefusal(linked);
    return { handle, status };
  } catch (error) {
    await handle.close();
    throw error;
  }
}

function pathOfOpen(handle: FileHandle): string {
  return `/proc/self/fd/${handle.fd}`;
}
