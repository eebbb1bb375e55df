/*
 * Builds the two memory services from the engine core: a watcher over the agents' native memory,
 * and a sync coordinator that exists only when the memorySync feature is on, so callers must
 * expect undefined there. Account and workspace state is reached through callbacks, so it is read
 * when needed and not frozen at construction.
 */
import { homedir } from 'node:os';
import { appVersion } from '@tarrowind/shared/build-settings.ts';
import type { EngineCore } from '../engine/core.ts';
import { MemorySyncCoordinator } from './coordinator/coordinator.ts';
import { NativeMemoryWatcher } from './takeover/watcher.ts';

/** The coding agents' own memory, and its sync with the service. */
export function buildMemoryServices(core: EngineCore) {
  const { log, notifier, tokens, options, features, signedInAccountIsFeryl } = core;
  return {
    watcher: new NativeMemoryWatcher({
      log,
      notifier,
      onState: (state) => options.onNativeMemoryState?.(state),
      readSignedIn: async () => (await tokens.accountStatus()).ready,
      readFeryl: signedInAccountIsFeryl,
    }),
    ferylCoordinator: features.memorySync ? memorySyncCoordinator(core) : undefined,
  };
}

function memorySyncCoordinator(core: EngineCore): MemorySyncCoordinator {
  const { log, options, resolveFerylContext, registeredWorkspaces } = core;
  return new MemorySyncCoordinator({
    log,
    home: homedir(),
    clientVersion: options.version ?? appVersion,
    context: resolveFerylContext,
    // A workspace without a binding_root gives its root twice, so the list can hold doubles.
    workspaces: () => registeredWorkspaces().flatMap(({ root, binding_root }) => [root, binding_root ?? root]),
    onReport: (report) => options.onFerylReport?.(report),
  });
}
