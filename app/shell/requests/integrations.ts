import { agentPages } from '@tarrowind/shared/build-settings.ts';
import { integrations } from '../../windows/bridge/areas/integrations.ts';
import { requireIntegrationHost } from '../gate/argument-checks.ts';
import { type Route, routes } from '../gate/handler.ts';
import type { Shell } from '../shell.ts';
import { openLink } from './links.ts';

const { openAgentInstall, repairRuntime } = integrations;

/** What comes before a plugin: getting the agent, and the runtime that plugins run on. */
export function answerIntegrations(shell: Shell): Route[] {
  return routes(
    { openAgentInstall, repairRuntime },
    {
      openAgentInstall: {
        from: 'setupOrManager',
        takes: 2,
        run([host, kind]) {
          const { download, cliInstall = download } = agentPages[requireIntegrationHost(host)];
          return openLink(shell, kind === 'cli' ? cliInstall : download);
        },
      },
      repairRuntime: { from: 'setupOrManager', changes: true, run: () => shell.runtime.ensure() },
    },
  );
}
