/*
 * Maps each module's name to the function that builds its services, the table from which
 * `buildServices` creates them.
 */
import { buildAgentServices, type LocalAgentServices } from '../agent/service/services.ts';
import { buildWorkspaceServices } from '../context/services.ts';
import { buildDeviceServices } from '../devices/services.ts';
import type { EngineCore } from '../engine/core.ts';
import { buildIntegrationServices } from '../integrations/services.ts';
import { buildMemoryServices } from '../memory/services.ts';
import { buildSourceServices } from '../sources/services.ts';
import { loadRoles } from '../workflows/load-roles.ts';

/** Everything that runs on the engine in the app. A new module adds its builder here. */
export const modules = {
  workspaces: buildWorkspaceServices,
  integrations: buildIntegrationServices,
  memory: buildMemoryServices,
  sources: buildSourceServices,
  agent: buildAgentServices,
  // Wrapped to hand in `loadRoles`. The agent is optional because it is not built when its feature
  // is off.
  devices: (core: EngineCore, agent?: LocalAgentServices) => buildDeviceServices(core, agent, { loadRoles }),
};

export type EngineModules = typeof modules;
