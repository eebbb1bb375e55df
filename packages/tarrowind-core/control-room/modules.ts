import { buildAgentServices, type LocalAgentServices } from '../agent/service/services.ts';
import { buildWorkspaceServices } from '../context/services.ts';
import { buildDeviceServices } from '../devices/services.ts';
import type { EngineCore } from '../engine/core.ts';
import type { AgentServices } from '../engine/services/agent.ts';
import type { DeviceServices } from '../engine/services/devices.ts';
import type { IntegrationServices } from '../engine/services/integrations.ts';
import type { MemoryServices } from '../engine/services/memory.ts';
import type { SourceServices } from '../engine/services/sources.ts';
import type { WorkspaceServices } from '../engine/services/workspaces.ts';
import { buildIntegrationServices } from '../integrations/services.ts';
import { buildMemoryServices } from '../memory/services.ts';
import { buildSourceServices } from '../sources/services.ts';
import { loadRoles } from '../workflows/load-roles.ts';

/** Everything that runs on the engine in the app. A new module adds its builder here. */
export const modules: EngineModules = {
  workspaces: buildWorkspaceServices,
  memory: buildMemoryServices,
  integrations: buildIntegrationServices,
  sources: buildSourceServices,
  agent: buildAgentServices,
  devices: (core, agent) => buildDeviceServices(core, agent as LocalAgentServices | undefined, { loadRoles }),
};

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
