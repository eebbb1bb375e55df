import { isAbsolute, normalize, relative, sep } from 'node:path';

/** Whether two paths are equal once normalised; on Windows without regard to case. Links are not followed. */
export function samePath(a: string, b: string): boolean {
  return comparable(a) === comparable(b);
}

function comparable(path: string): string {
  return process.platform === 'win32' ? normalize(path).toLowerCase() : normalize(path);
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
