/*
 * Lets the manager see, switch and run the automatic updates of plugins through the engine's
 * `integrations`. Hosts and settings are checked before the engine is called.
 */
import { pluginAutoUpdates } from '../../windows/bridge/areas/integrations.ts';
import { optional, requireAutoUpdateHost, requireOnOff } from '../gate/argument-checks.ts';
import { type Route, routes } from '../gate/handler.ts';
import { requireEngine, type Shell } from '../shell.ts';

export function answerPluginAutoUpdates(shell: Shell): Route[] {
  const agents = () => requireEngine(shell).integrations;
  return routes(pluginAutoUpdates, {
    getAutoUpdateState: { from: 'manager', run: () => agents().getPluginAutoUpdateState() },
    setAutoUpdate: {
      from: 'manager',
      changes: true,
      takes: 2,
      run: ([host, enabled]) =>
        agents().setPluginAutoUpdateEnabled(
          requireAutoUpdateHost(host),
          requireOnOff(enabled, 'Invalid auto-update setting.'),
        ),
    },
    checkAutoUpdates: {
      from: 'manager',
      changes: true,
      takes: 1,
      async run([host]) {
        // The fallback turns a null from `optional` into undefined, so the engine sees one form of
        // "no host".
        const report = await agents().checkPluginAutoUpdates(optional(requireAutoUpdateHost)(host) ?? undefined);
        // Runs after the updates are done and before the page gets its report. A failed check
        // skips it, and without a tray there is nothing to refresh.
        await shell.tray?.refreshIntegrations();
        return report;
      },
    },
  });
}
