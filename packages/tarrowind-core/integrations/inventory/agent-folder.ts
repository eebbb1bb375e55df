/** The folder in which Claude Code or Codex keeps its files. We touch it only where it is one of its own in the home. */
import { isAbsolute, join, resolve } from 'node:path';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFolderOutside } from '@tarrowind/shared/failures/plugins.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isSameOrInside, posixRelative } from '@tarrowind/shared/files/paths.ts';
import { followAsFarAsMade, followInHome, isSafeRelativePath, realPathOrNull } from '../files/home-paths.ts';
import { agentFolders } from '../hosts/host-table.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';

const VARIABLES = { 'claude-code': 'CLAUDE_CONFIG_DIR', codex: 'CODEX_HOME' };

export interface AgentFolder {
  realHome: string;
  /** As the agent and its settings spell it, below the real home. A link may stand there. */
  named: string;
  /** What that led to when it was asked. All that we do below is confined to this, wherever the link leads by then. */
  folder: string;
  /** The way to `folder` from the real home, joined by "/" and free of links. */
  relative: string;
  /** The way to its cache of plugins, likewise: people link `plugins` too. */
  cache: string;
}

/** Null when the agent has no folder yet. Fails when its folder is a place that we may not change. */
export async function resolveAgentFolder(
  hostId: MarketplaceHostId,
  home: string,
  environment: NodeJS.ProcessEnv,
): Promise<AgentFolder | null> {
  const configured = environment[VARIABLES[hostId]]?.trim();
  const place = configured ? VARIABLES[hostId] : agentFolders[hostId];
  const refusal = (what: string, reason: string, cause?: unknown) =>
    new Failure(agentFolderOutside.of({ agent: codingAgentNames[hostId], place: what }), `${what} ${reason}`, {
      cause,
    });
  const outside = (what: string) => (cause: unknown) => {
    throw refusal(what, 'must stay inside the user home', cause);
  };

  const realHome = await realPathOrNull(home);
  if (!realHome) return null;
  if (configured && !isAbsolute(configured)) throw refusal(place, 'must be an absolute directory inside the user home');
  const way = wayFromHome(home, realHome, configured ? resolve(configured) : join(home, place));
  if (way === undefined) throw refusal(place, 'must stay inside the user home');
  const named = join(realHome, way);
  const folder = await followInHome(realHome, named, place).catch(outside(place));
  const relative = posixRelative(realHome, folder ?? named);
  // Claude Code's folder may be the home itself: there we only read its plugin.
  if (hostId === 'codex' && !isSafeRelativePath(relative)) {
    throw refusal(place, 'must be a dedicated directory inside the user home');
  }
  if (!folder) return null;
  if (!(await linkStatus(folder))?.isDirectory()) throw refusal(place, 'is not a safe regular directory');
  const plugins = `${place}/plugins`;
  const cache = await followAsFarAsMade(realHome, join(folder, 'plugins', 'cache'), plugins).catch(outside(plugins));
  return { realHome, named, folder, relative, cache: posixRelative(realHome, cache) };
}

/** The way to a path that may be spelled with the home's name or with its real one; undefined if it lies outside. */
export function wayFromHome(home: string, realHome: string, path: string): string | undefined {
  const base = [home, realHome].find((folder) => isSameOrInside(path, folder));
  return base === undefined ? undefined : posixRelative(base, path);
}
