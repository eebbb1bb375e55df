/** How the modules' services are built, and in which orders they start and stop. The step of an absent one succeeds at once. */
import type { EngineCore } from '../engine/core.ts';
import type { EngineModules } from './modules.ts';

export type EngineServices = ReturnType<typeof buildServices>;
export type NamedStep = readonly [name: string, run: () => unknown];

export function buildServices(modules: EngineModules, core: EngineCore) {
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

/** The folders come first, since the first token starts a pass over them. */
export function startSteps(
  { tokens, features }: EngineCore,
  { workspaces, integrations, memory, sources, devices }: EngineServices,
  armDeviceTick: () => void,
): NamedStep[] {
  return [
    ['workspace registry', () => workspaces.registry.start()],
    ['encrypted native devices', armDeviceTick],
    ['token keeper', () => tokens.start()],
    ['sync engine', () => workspaces.sync.start()],
    ['local source coordinator', () => sources.coordinator.start()],
    ['plugin auto-update coordinator', () => features.pluginAutoUpdates && integrations.autoUpdates.start()],
    ['native memory watcher', () => memory.watcher.start()],
    ['remote control', () => devices.remoteControl?.start()],
    ['feryl coordinator', () => memory.ferylCoordinator?.start()],
  ];
}

/**
 * Whoever uses another stops before it, as the devices' workflow stages before the agent that runs them. The sync engine
 * comes last, for it may take ten seconds. Also those are stopped that never started.
 */
export function stopSteps(
  { tokens }: EngineCore,
  { workspaces, integrations, memory, sources, agent, devices }: EngineServices,
  discardPendingPlans: () => Promise<void>,
): NamedStep[] {
  return [
    ['encrypted native devices', () => devices.paired?.shutdown()],
    ['native agent', () => agent?.stop()],
    ['token keeper', () => tokens.stop()],
    ['remote control', () => devices.remoteControl?.stop()],
    ['workspace registry', () => workspaces.registry.stop()],
    ['local source coordinator', () => sources.coordinator.stop()],
    ['plugin auto-update coordinator', () => integrations.autoUpdates.stop()],
    ['native memory watcher', () => memory.watcher.stop()],
    ['feryl coordinator', () => memory.ferylCoordinator?.stop()],
    ['resolve coordinator', () => workspaces.resolver.stop()],
    ['integration manager', () => integrations.manager.stop()],
    ['pending integration plans', discardPendingPlans],
    ['sync engine', () => workspaces.sync.stop()],
  ];
}
