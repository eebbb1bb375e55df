/** Codex's folder and its cache of our plugin. */
import { resolveAgentFolder } from './agent-folder.ts';

export interface CodexHomePaths {
  realHome: string;
  /** The real folder, whatever link leads there. */
  codexHome: string;
  /** From the real home, joined by "/". */
  codexHomeRelative: string;
  /** As Codex's own files and early installers spell it. */
  codexHomeNamed: string;
  /** Its cache of all plugins, from the real home. A link may lead there from Codex's home. */
  codexCacheRelative: string;
}

/** Below Codex's home: the folder with one folder for each cached version of our plugin. */
export const CODEX_CACHE_SEGMENTS = ['plugins', 'cache', 'vextal', 'vextal'] as const;

/** The names that lead from the real home to that cache. */
export function codexCacheSegments({ codexCacheRelative }: Pick<CodexHomePaths, 'codexCacheRelative'>): string[] {
  return [...codexCacheRelative.split('/'), 'vextal', 'vextal'];
}

/** Null when Codex has no home yet. Fails when `CODEX_HOME` names a place that we may not change. */
export async function resolveCodexHome(home: string, environment: NodeJS.ProcessEnv): Promise<CodexHomePaths | null> {
  const found = await resolveAgentFolder('codex', home, environment);
  if (!found) return null;
  const { realHome, folder, relative, named, cache } = found;
  return {
    realHome,
    codexHome: folder,
    codexHomeRelative: relative,
    codexHomeNamed: named,
    codexCacheRelative: cache,
  };
}
