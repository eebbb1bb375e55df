import { isAbsolute, normalize, relative, sep, win32 } from 'node:path';

const MAX_LENGTH = 4096;

/** Whether a value from outside can be the path of something on this computer. */
export function isAbsolutePath(value: unknown): value is string {
  return isPathText(value) && isAbsolute(value);
}

/** The same for a path of any system: the rules of Windows take a leading slash too. */
export function isAbsoluteAnywhere(value: unknown): value is string {
  return isPathText(value) && win32.isAbsolute(value);
}

function isPathText(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_LENGTH && !value.includes('\0');
}

/** Whether two paths are equal once normalised; on Windows without regard to case. Links are not followed. */
export function samePath(a: string, b: string): boolean {
  return comparable(a) === comparable(b);
}

function comparable(path: string): string {
  return process.platform === 'win32' ? normalize(path).toLowerCase() : normalize(path);
}

/**
 * Windows has a long form for each path, in which some programs note it.
 *
 * @example withoutLongForm('\\\\?\\C:\\work') // 'C:\\work'
 */
export function withoutLongForm(path: string): string {
  return path.replace(/^\\\\\?\\(UNC\\)?/, (_, isShared) => (isShared ? '\\\\' : ''));
}

/** The way from a folder to a path, with "/" between its names on every system. */
export function posixRelative(folder: string, path: string): string {
  return relative(folder, path).replaceAll(sep, '/');
}

/**
 * Whether `inner` is the folder `outer` or lies inside it, by the text of the paths alone.
 *
 * @example isSameOrInside('/work/app/src', '/work/app') // true
 */
export function isSameOrInside(inner: string, outer: string): boolean {
  const way = relative(outer, inner);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}
