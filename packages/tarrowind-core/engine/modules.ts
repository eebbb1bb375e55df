import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import type { TokenKeeper } from './account/token-keeper.ts';
import type { IdentifyFolder } from './identity/folder-identity.ts';
import type { InstanceLease } from './instance/owner-lock.ts';
import type { AgentServices } from './services/agent.ts';
import type { DeviceServices } from './services/devices.ts';
import type { IntegrationServices } from './services/integrations.ts';
import type { MemoryServices } from './services/memory.ts';
import type { FindFerylContext } from './services/memory-sync.ts';
import type { SourceServices } from './services/sources.ts';
import type { WorkspaceServices } from './services/workspaces.ts';
import type { EngineFeatures, EngineStartOptions } from './start-options.ts';

/** What the engine gives each module to build its services on. */
export interface EngineCore {
  log: Logger;
  notifier: Notifier;
  options: EngineStartOptions;
  features: EngineFeatures;
  singletonLease: InstanceLease;
  tokens: TokenKeeper;
  /** None of these is to be called before the services start. */
  resolveFerylContext: FindFerylContext;
  nativeIdentity: IdentifyFolder;
  registeredWorkspaces(): WorkspaceRecord[];
  /** To be told whenever these are others, or were used. */
  workspacesChanged(): void;
  /** These two are of the signed-in account. The second fails when the service cannot be asked. */
  signedInAccountIsFeryl(): Promise<boolean>;
  inPrivateMode(): Promise<boolean>;
}

/** The builders of everything that runs on the engine, which knows their services by interface only. */
export interface EngineModules {
  workspaces(core: EngineCore): WorkspaceServices;
  integrations(core: EngineCore): IntegrationServices;
  memory(core: EngineCore): MemoryServices;
  sources(core: EngineCore): SourceServices;
  agent(core: EngineCore): AgentServices;
  devices(core: EngineCore, agent?: AgentServices): DeviceServices;
}

/** What the modules built. */
export interface EngineServices {
  workspaces: WorkspaceServices;
  integrations: IntegrationServices;
  memory: MemoryServices;
  sources: SourceServices;
  /** Built only with `features.nativeAgent`. */
  agent: AgentServices | undefined;
  devices: DeviceServices;
}

export function buildServices(modules: EngineModules, core: EngineCore): EngineServices {
  const agent = core.features.nativeAgent ? modules.agent(core) : undefined;
  return {
    workspaces: modules.workspaces(core),
    integrations: modules.integrations(core),
    memory: modules.memory(core),
    sources: modules.sources(core),
    agent,
    devices: modules.devices(core, agent),
  };
}
