/*
 * Builds the agent service out of an engine's sign-in identity, vault, ownership check and
 * included runtime. Command-line agents are found through a locator, which can ask for the
 * executable chosen in the saved integration locations. The caller's settings are spread last, so
 * a setting given there replaces the engine's own value.
 */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { creditFundingBuiltIn } from '@tarrowind/shared/build-settings.ts';
import type { EngineCore } from '../../engine/core.ts';
import { includedRuntime } from '../../engine/start-options.ts';
import { cliInsideAppBundle } from '../../integrations/hosts/desktop-apps.ts';
import { defaultIntegrationLocationsPath, readIntegrationLocations } from '../../integrations/hosts/saved-locations.ts';
import { AgentCliLocator } from '../cli/locator/locator.ts';
import { type AgentServiceOptions, createAgentService, type NativeAgentService } from './native-agent-service.ts';

/** The service with the engine's sign-in, vault and runtime. */
export function serviceOnEngine(
  { log, options, singletonLease, nativeIdentity }: EngineCore,
  directory: string,
  settings: Partial<AgentServiceOptions>,
): NativeAgentService {
  const { integrationDiscoveryHome: discoveryHome, integrationLocationsPath } = options;
  // The locations file is read at each call, so a choice saved while the engine runs counts from
  // the next call on.
  const selectedExecutable = async (provider: CodingCliId) => {
    const chosen = (
      await readIntegrationLocations(integrationLocationsPath ?? defaultIntegrationLocationsPath(discoveryHome), log)
    )[provider];
    return chosen && cliInsideAppBundle(provider, chosen);
  };
  return createAgentService({
    log,
    directory,
    vault: options.remoteControlSecrets,
    identity: nativeIdentity,
    assertProcessOwnership: singletonLease.assertOwned,
    // A function, so the runtime is looked up when the service asks for it and not while the
    // service is built.
    commandRuntime: () => includedRuntime(options, 'Included command runtime unavailable.'),
    cli: new AgentCliLocator({ ...(discoveryHome && { discoveryHome }), selectedExecutable }),
    creditFundingEnabled: creditFundingBuiltIn,
    ...settings,
  });
}
