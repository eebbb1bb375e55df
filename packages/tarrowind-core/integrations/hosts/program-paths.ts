/** Paths of programs, compared by the rules of the system that they are for. */
import { posix, win32 } from 'node:path';

const foldCase = (path: string, platform: NodeJS.Platform) => (platform === 'win32' ? path.toLowerCase() : path);

/** Trimmed, and each once, in the form and place in which it came first. */
export function uniquePaths(paths: readonly (string | undefined)[], platform: NodeJS.Platform): string[] {
  const kept = new Map<string, string>();
  for (const path of paths.map((entry) => entry?.trim())) {
    if (path && !kept.has(foldCase(path, platform))) kept.set(foldCase(path, platform), path);
  }
  return [...kept.values()];
}

export function samePath(a: string, b: string, platform: NodeJS.Platform): boolean {
  const { normalize } = platform === 'win32' ? win32 : posix;
  return foldCase(normalize(a), platform) === foldCase(normalize(b), platform);
}
