import type { EngineCore } from '../engine/core.ts';
import type { WorkspaceServices } from '../engine/services/workspaces.ts';
import { syncedDocuments } from './local-documents/synced-documents.ts';
import { createResolveContextProvider } from './resolve-runs/context-provider.ts';
import { ResolveCoordinator } from './resolve-runs/coordinator.ts';
import { SyncEngine } from './sync/sync-engine.ts';
import { WorkspaceRegistry } from './workspaces/registry.ts';
import { isMatchedByClonesInside, workspaceRowOf, workspaceTopologyOf } from './workspaces/topology.ts';

export function buildWorkspaceServices({ log, notifier, tokens, workspacesChanged }: EngineCore): WorkspaceServices {
  const registry = new WorkspaceRegistry(log, notifier, workspacesChanged);
  return {
    registry,
    topology: { workspaceTopologyOf, workspaceRowOf, isMatchedByClonesInside },
    sync: new SyncEngine(log, registry, notifier),
    resolver: new ResolveCoordinator({ log, resolveContext: createResolveContextProvider(tokens) }),
    documents: syncedDocuments,
  };
}
