/*
 * Tells beforehand whether a launcher would find a tool to start. It looks in the release that the
 * agent's marketplace points to, then in the agent's plugin cache, and stops at the first
 * `main.js` that is a file.
 */
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import type { IntegrationSession } from '../hosts/integration-session.ts';
import { type MarketplaceHostId, nativeMarketplaceRoot } from '../releases/release-folders.ts';
import { isStrictVersion } from '../versions.ts';
import { nativeCliCacheRoot } from './legacy-launchers.ts';

/** Whether the plugin in Claude Code or Codex has the tool that the launcher would start. */
export async function hasNativeCliDispatcher(session: IntegrationSession, hostId: MarketplaceHostId): Promise<boolean> {
  const holdsOne = async (plugin: string) => (await linkStatus(join(plugin, 'dist', 'cli', 'main.js')))?.isFile();
  try {
    const source = session.marketplaceStates.get(hostId)?.source;
    // Only a source that lies directly in our releases folder counts; a marketplace from elsewhere
    // is passed over and the cache decides.
    const isRelease = source && dirname(source) === (await nativeMarketplaceRoot(session.home, hostId));
    if (isRelease && (await holdsOne(join(source, 'vextal')))) return true;

    const cache = nativeCliCacheRoot(session, hostId);
    if (!(await linkStatus(cache))?.isDirectory()) return false;
    for (const entry of await readdir(cache, { withFileTypes: true })) {
      if (entry.isDirectory() && isStrictVersion(entry.name) && (await holdsOne(join(cache, entry.name)))) return true;
    }
    return false;
  } catch {
    // A folder that can't be read counts as having no tool, so callers get false and never an
    // exception.
    return false;
  }
}
