/**
 * The one door through which files of lasting worth are changed: a function for each effect, none recursive.
 * Because every change passes here, a test can let the process die before any one of them (`watchEffects`).
 */
import * as fs from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorCode } from '../errors.ts';
import { isSameFile, linkStatus } from './link-status.ts';

export interface Effect {
  kind: 'create' | 'write' | 'flush' | 'truncate' | 'rename' | 'link' | 'unlink' | 'mkdir' | 'rmdir' | 'chmod';
  path: string;
}

/** A file that is open for writing until `close`. */
export interface OpenFile {
  readonly path: string;
  readonly handle: fs.FileHandle;
}

/** Asked before each further attempt. */
export type MayRetry = () => boolean | Promise<boolean>;

/** A large file whose pieces exist already is given as those pieces, so that they need not be copied into one. */
export type Contents = string | Uint8Array | Uint8Array[];

const MAX_ATTEMPTS = 10;
const HELD_CODES = new Set<string | undefined>(['EPERM', 'EACCES', 'EBUSY']);

let watcher: ((effect: Effect) => void | Promise<void>) | undefined;

/**
 * For tests alone: `before` is asked before each effect. If it never answers, the work is as dead as after a kill,
 * since no `catch` or `finally` runs; if it throws, the effect fails with that error. Without argument, stops watching.
 */
export function watchEffects(before?: typeof watcher): void {
  watcher = before;
}

/** Whether a change may have been refused because a program has something open. */
export const isHeld = (error: unknown) => HELD_CODES.has(errorCode(error));

async function announce(kind: Effect['kind'], path: string): Promise<void> {
  await watcher?.({ kind, path });
}

/**
 * Windows neither replaces, moves nor removes what is open anywhere, nor a folder around it, and a virus scanner opens
 * each new file for a moment. So this tries again for up to half a second, unless `mayRetry` calls it off, and tells
 * whether it was done. Without `mayRetry` it fails as soon as somebody saves the file at `path`.
 */
async function whenFree(path: string, change: () => Promise<void>, mayRetry?: MayRetry): Promise<boolean> {
  let mayGoOn = mayRetry;
  for (let attempt = 1; ; attempt++) {
    try {
      await change();
      return true;
    } catch (error) {
      if (attempt === MAX_ATTEMPTS || !isHeld(error)) throw error;
      mayGoOn ??= await failingOnceSaved(path, error);
      const delay = Math.min(10 * 2 ** (attempt - 1), 100);
      await sleep((delay * (1 + Math.random())) / 2);
      if (!(await mayGoOn())) return false;
    }
  }
}

/** Many callers look first whether a file is what they take it for, and what is saved later is not. */
async function failingOnceSaved(path: string, refusal: unknown): Promise<MayRetry> {
  const before = await linkStatus(path);
  return async () => {
    const now = await linkStatus(path);
    if (!now || (before && isSameFile(now, before) && now.size === before.size && now.mtimeNs === before.mtimeNs)) {
      return true;
    }
    throw refusal;
  };
}

/** Creates a file that must not exist yet; a symbolic link in its place counts as existing. */
export async function createExclusive(path: string, mode = 0o600): Promise<OpenFile> {
  await announce('create', path);
  return { path, handle: await fs.open(path, 'wx', mode) };
}

/** Opens a file that exists for writing at its start, and changes nothing yet. A symbolic link is refused. */
export async function openExisting(path: string): Promise<OpenFile> {
  return { path, handle: await fs.open(path, fs.constants.O_RDWR | fs.constants.O_NOFOLLOW) };
}

/** Appends to an open file. While watched it is two effects, so that a death can leave half of the bytes. */
export async function write(file: OpenFile, contents: Contents): Promise<void> {
  if (!watcher) return Array.isArray(contents) ? writePieces(file, contents) : file.handle.writeFile(contents);
  const bytes = Array.isArray(contents) ? Buffer.concat(contents) : Buffer.from(contents);
  const middle = bytes.length >> 1;
  for (const half of [bytes.subarray(0, middle), bytes.subarray(middle)]) {
    await announce('write', file.path);
    await file.handle.writeFile(half);
  }
}

async function writePieces({ handle }: OpenFile, pieces: Uint8Array[]): Promise<void> {
  const { bytesWritten } = await handle.writev(pieces);
  const size = pieces.reduce((sum, piece) => sum + piece.length, 0);
  // A disk that fills up midway ends the call short but without an error; writing the rest brings that out.
  if (bytesWritten < size) await handle.writeFile(Buffer.concat(pieces).subarray(bytesWritten));
}

export async function flush(file: OpenFile): Promise<void> {
  await announce('flush', file.path);
  await file.handle.sync();
}

/** Makes a folder's list of names last. Does nothing where folders cannot be flushed. */
export async function flushFolder(path: string): Promise<void> {
  try {
    await announce('flush', path);
    await using folder = await fs.open(path, 'r');
    await folder.sync();
  } catch (error) {
    if (!isIgnorableSyncError(error)) throw error;
  }
}

function isIgnorableSyncError(error: unknown): boolean {
  const codes = [
    'EACCES',
    'EINVAL',
    'ENOTSUP',
    'ENOSYS',
    'EISDIR',
    ...(process.platform === 'win32' ? ['EPERM', 'EBADF'] : []),
  ];
  return codes.includes(errorCode(error) ?? '');
}

/** Cuts an open file to nothing, whatever its name has come to stand for since it was opened. */
export async function emptyFile(file: OpenFile): Promise<void> {
  await announce('truncate', file.path);
  await file.handle.truncate(0);
}

/** Gives an open file exactly these permissions; those asked for at its creation were cut by the umask. */
export async function setModeOfOpenFile(file: OpenFile, mode: number): Promise<void> {
  await announce('chmod', file.path);
  await file.handle.chmod(mode);
}

export async function close(file: OpenFile): Promise<void> {
  await file.handle.close();
}

/** Replaces a file that is at `to`. */
export function rename(from: string, to: string, mayRetry?: MayRetry): Promise<boolean> {
  const change = async () => {
    await announce('rename', to);
    await fs.rename(from, to);
  };
  return whenFree(to, change, mayRetry);
}

/** Copies a file with its permissions to a path where nothing is yet. */
export async function copyFile(from: string, to: string): Promise<void> {
  await announce('create', to);
  await fs.copyFile(from, to, fs.constants.COPYFILE_EXCL);
}

/** Gives an existing file a second name, which must not exist yet. */
export async function link(existing: string, path: string): Promise<void> {
  await announce('link', path);
  await fs.link(existing, path);
}

/** Makes a symbolic link at a path where nothing is yet. */
export async function symlink(target: string, path: string): Promise<void> {
  await announce('link', path);
  await fs.symlink(target, path);
}

export function unlink(path: string, mayRetry?: MayRetry): Promise<boolean> {
  const change = async () => {
    await announce('unlink', path);
    await fs.unlink(path);
  };
  return whenFree(path, change, mayRetry);
}

export async function makeFolder(path: string, mode = 0o700): Promise<void> {
  await announce('mkdir', path);
  await fs.mkdir(path, { mode });
}

/** Removes a folder that is empty. */
export async function removeFolder(path: string): Promise<void> {
  const change = async () => {
    await announce('rmdir', path);
    await fs.rmdir(path);
  };
  await whenFree(path, change, () => true);
}

export async function setMode(path: string, mode: number): Promise<void> {
  await announce('chmod', path);
  await fs.chmod(path, mode);
}
