/*
 * Drives the agents through their command lines, as a user would. One test takes a plugin from
 * absent to installed to running in a session, and checks at each stage what the session reports.
 * The other puts faults on a command and checks its exit code, its effect and its logged calls
 * apart from each other.
 */
import { homedir } from 'node:os';
import { catalogAddresses, managedCatalogBase } from '@tarrowind/core/integrations/releases/catalog-download.ts';
import { stageNativeMarketplace } from '@tarrowind/core/integrations/releases/native-marketplace.ts';
import { prepareNativeArtifact } from '@tarrowind/core/integrations/releases/prepare-artifact.ts';
import { expect, test } from 'vitest';
import { startStandIn } from '../../service/testing/start-stand-in.ts';
import { layOutRuntime, standInAgents } from '../testing/stand-in-agents.ts';

test.each([
  ['claude-code', 'claude', ['install', 'vextal@vextal-ai']],
  ['codex', 'codex', ['add', 'vextal@vextal']],
] as const)(
  "a session of %s runs the published plugin's server and hooks through its launcher",
  async (host, name, install) => {
    await startStandIn();
    const agent = standInAgents()[name];
    await expect(agent.session('Hello', homedir())).rejects.toThrow('No plugin is installed');
    const artifact = await prepareNativeArtifact(host, { catalogUrl: catalogAddresses(managedCatalogBase()).native });
    await artifact.cleanup();
    await agent.run(['plugin', 'marketplace', 'add', await stageNativeMarketplace(homedir(), artifact)]);
    await agent.run(['plugin', ...install]);

    // The plugin is installed by now, but its launcher finds no runtime until `layOutRuntime` has
    // run.
    await expect(agent.session('Hello', homedir())).rejects.toThrow('runtimes/current');
    layOutRuntime();
    // Only Codex holds hooks back until they are approved; until then the session points to
    // `/hooks`.
    if (name === 'codex') {
      const { context, problem } = await agent.session('Hello', homedir());
      expect([context, problem]).toEqual(['', expect.stringContaining('/hooks')]);
      await agent.approveHooks();
    }
    expect(await agent.session('Hello', homedir())).toMatchObject({
      tools: ['vextal_status'],
      context: '',
      problem: 'Tarrowind is not running. Start it and try again.',
    });
  },
);

// A fault with an exit code suppresses the effect unless `effect` is true, and `effect: false`
// alone still ends with 0.
test.each([
  [{ exitCode: 3 }, 3, false],
  [{ exitCode: 3, effect: true }, 3, true],
  [{ effect: false }, 0, false],
  [{ delayBeforeMs: 1, delayAfterMs: 1 }, 0, true],
])('with the fault %j a command ends with %i, and its effect is %s', async (fault, exitCode, effect) => {
  const { codex } = standInAgents();
  // The folder needn't exist, as removal looks only at the registry.
  codex.home.change({ marketplaces: { mine: '/gone' } });
  codex.fault('plugin marketplace remove', fault);
  expect(await codex.run(['plugin', 'marketplace', 'remove', 'mine'])).toMatchObject({ exitCode });
  expect(codex.home.settings()).toEqual({ marketplaces: effect ? {} : { mine: '/gone' } });
  expect(codex.calls()).toEqual(['plugin marketplace remove mine']);
  expect(codex.calls('effect')).toHaveLength(effect ? 1 : 0);
});
