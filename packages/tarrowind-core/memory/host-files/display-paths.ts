/** Paths as the agents' files write them, and as we show and send them: never with the user's home folder. */
import { basename, isAbsolute, join, normalize } from 'node:path';
import { isSameOrInside, posixRelative } from '@tarrowind/shared/files/paths.ts';

export function toDisplayPath(abs: string, home: string, root?: string | null): string {
  if (isSameOrInside(abs, home)) return below('~', posixRelative(home, abs));
  if (root && isSameOrInside(abs, root)) return below('<feryl-root>', posixRelative(root, abs));
  return `<outside-home>/${basename(abs)}`;
}

function below(folder: string, path: string): string {
  return path ? `${folder}/${path}` : folder;
}

/** What follows the last "/" or "\", whichever system wrote the path. */
export function lastComponent(path: string): string {
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1);
}

/** Whether a text begins like an absolute path of any system. */
export function looksAbsolutePath(text: string): boolean {
  return /^(\/|~\/|[a-z]:[\\/]|\\\\)/i.test(text);
}

/** The absolute path that a setting names, or null when it is relative or no path at all. */
export function expandHomePath(value: unknown, home: string): string | null {
  const path = typeof value === 'string' ? value.trim() : '';
  if (path === '~') return home;
  if (/^~[\\/]/.test(path)) return join(home, path.slice(2));
  return isAbsolute(path) ? normalize(path) : null;
}
