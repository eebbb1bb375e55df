import type { EngineCore } from '../engine/core.ts';
import { createResolveContextProvider } from './resolve-runs/context-provider.ts';
import { ResolveCoordinator } from './resolve-runs/coordinator.ts';
import { SyncEngine } from './sync/sync-engine.ts';
import { WorkspaceRegistry } from './workspaces/registry.ts';

/** The user's folders, their sync with the service, and the context for each prompt. */
export function buildWorkspaceServices({ log, notifier, tokens, workspacesChanged }: EngineCore) {
  const registry = new WorkspaceRegistry(log, notifier, workspacesChanged);
  return {
    registry,
    sync: new SyncEngine(log, registry, notifier),
    resolver: new ResolveCoordinator({ log, resolveContext: createResolveContextProvider(tokens) }),
  };
}
