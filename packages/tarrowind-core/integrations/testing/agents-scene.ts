import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { layOutRuntime, standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect } from 'vitest';
import type { IntegrationManagerOptions } from '../integration-manager.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';
import { carryOut, testManager } from './test-manager.ts';

/** The test's home with both stand-in agents and the included runtime, a service that has published 1.0.0, and a manager. */
export async function agentsScene(options: IntegrationManagerOptions = {}) {
  const home = homedir();
  const { claude, codex } = standInAgents();
  layOutRuntime();
  const standIn = await startStandIn();
  const downloads = temporaryFolder();
  process.env.TMPDIR = downloads;
  const manager = testManager(options);
  const agents = { 'claude-code': claude, codex };
  const releaseRoot = (hostId: MarketplaceHostId) => join(home, '.config/vextal/native-marketplaces', hostId);
  return {
    home,
    standIn,
    manager,
    claude,
    codex,
    agents,
    releaseRoot,
    temporaryFiles: () => readdirSync(downloads),
    /** The folder that the user's `vextal` command is led to. */
    activeRelease(hostId: MarketplaceHostId): string {
      const { directory } = JSON.parse(readFileSync(join(releaseRoot(hostId), 'active.json'), 'utf8'));
      return join(releaseRoot(hostId), directory);
    },
    /** The commands that were no questions, since the agent's log was last cleared. */
    changes: (hostId: MarketplaceHostId) =>
      agents[hostId].calls().filter((call) => !/--version|list --json/.test(call)),
    async install(hostId: MarketplaceHostId): Promise<void> {
      expect((await carryOut(manager, 'install', hostId)).error).toBeUndefined();
      agents[hostId].clearCalls();
    },
  };
}
