/*
 * Builds the integration manager from the engine's log and options and gives it to the auto-update
 * coordinator, so that both returned services share one manager.
 */
import type { EngineCore } from '../engine/core.ts';
import { PluginAutoUpdateCoordinator } from './auto-update/coordinator.ts';
import { IntegrationManager } from './integration-manager.ts';

/** The service's plugins in the coding agents. */
export function buildIntegrationServices({ log, options }: EngineCore) {
  const manager = new IntegrationManager({
    log,
    locationsPath: options.integrationLocationsPath,
    executableOverrides: options.integrationExecutableOverrides,
    discoveryHome: options.integrationDiscoveryHome,
    managedRuntime: options.managedRuntime,
    managedCatalogBase: options.managedCatalogBase,
  });
  // Reads the handler at each call, so one set on `options` later is still reached.
  const autoUpdates = new PluginAutoUpdateCoordinator(manager, log, () => options.onPluginsUpdated?.());
  return { manager, autoUpdates };
}
