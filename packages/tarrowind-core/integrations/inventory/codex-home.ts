/** Codex's folder and its cache of our plugin. We touch them only where they are real folders inside the user's home. */
import { realpath } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { isSameOrInside, posixRelative } from '@tarrowind/shared/files/paths.ts';
import { isSafeRelativePath, realHomeOrNull, resolveStoredPath } from '../files/home-paths.ts';

export interface CodexHomePaths {
  realHome: string;
  codexHome: string;
  /** From the real home, joined by "/". */
  codexHomeRelative: string;
}

/** Below Codex's home: the folder with one folder for each cached version of our plugin. */
export const CODEX_CACHE_SEGMENTS = ['plugins', 'cache', 'vextal', 'vextal'] as const;

/** The names that lead from the real home to that cache. */
export function codexCacheSegments({ codexHomeRelative }: CodexHomePaths): string[] {
  return [...codexHomeRelative.split('/'), ...CODEX_CACHE_SEGMENTS];
}

/** Null when Codex has no home yet. Fails when `CODEX_HOME` names a place that we may not change. */
export async function resolveCodexHome(home: string, environment: NodeJS.ProcessEnv): Promise<CodexHomePaths | null> {
  const realHome = await realHomeOrNull(home);
  if (!realHome) return null;
  const configured = environment.CODEX_HOME?.trim();
  if (configured && !isAbsolute(configured)) {
    throw new Error('CODEX_HOME must be an absolute directory inside the user home');
  }
  const codexHomeRelative = wayFromHome(home, realHome, configured ? resolve(configured) : join(home, '.codex'));
  if (codexHomeRelative === undefined)
    throw new Error('CODEX_HOME must stay inside the user home for a safe migration');
  if (!isSafeRelativePath(codexHomeRelative)) {
    throw new Error('CODEX_HOME must be a dedicated directory inside the user home');
  }
  const status = await resolveStoredPath(realHome, codexHomeRelative, 'Codex');
  if (!status) return null;
  if (!status.isDirectory()) throw new Error('CODEX_HOME is not a safe regular directory');
  const codexHome = join(realHome, codexHomeRelative);
  if ((await realpath(codexHome)) !== codexHome) throw new Error('CODEX_HOME changed while it was inspected');
  return { realHome, codexHome, codexHomeRelative };
}

/** The way to a path that may be spelled with the home's name or with its real one; undefined if it lies outside. */
export function wayFromHome(home: string, realHome: string, path: string): string | undefined {
  const base = [home, realHome].find((folder) => isSameOrInside(path, folder));
  return base === undefined ? undefined : posixRelative(base, path);
}
