import { homedir } from 'node:os';
import { appVersion } from '@tarrowind/shared/build-settings.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { EngineCore } from '../engine/core.ts';
import type { MemoryServices, MemoryTakeover } from '../engine/services/memory.ts';
import { MemorySyncCoordinator } from './coordinator/coordinator.ts';
import { scanClaudeMemoryDirs } from './takeover/claude-folders.ts';
import { setNativeAutoMemory } from './takeover/claude-switch.ts';
import { NativeMemoryWatcher } from './takeover/watcher.ts';

export function buildMemoryServices(core: EngineCore): MemoryServices {
  const { log, notifier, tokens, options, features, signedInAccountIsFeryl } = core;
  return {
    watcher: new NativeMemoryWatcher({
      log,
      notifier,
      onState: (state) => options.onNativeMemoryState?.(state),
      readSignedIn: async () => (await tokens.accountStatus()).ready,
      readFeryl: signedInAccountIsFeryl,
    }),
    takeover: memoryTakeover(log),
    ...(features.memorySync && { ferylCoordinator: memorySyncCoordinator(core) }),
  };
}

function memorySyncCoordinator(core: EngineCore): MemorySyncCoordinator {
  const { log, options, resolveFerylContext, registeredWorkspaces } = core;
  return new MemorySyncCoordinator({
    log,
    home: homedir(),
    clientVersion: options.version ?? appVersion,
    context: resolveFerylContext,
    workspaces: () => registeredWorkspaces().flatMap(({ root, binding_root }) => [root, binding_root ?? root]),
    onReport: (report) => options.onFerylReport?.(report),
  });
}

/** Most people never take over or restore, so that code loads when they do. */
function memoryTakeover(log: Logger): MemoryTakeover {
  return {
    scanClaudeMemoryDirs,
    setNativeAutoMemory,
    restoreClaudeMemoryArchive: async (dir) => (await import('./takeover/archive.ts')).restoreClaudeMemoryArchive(dir),
    async takeOverNativeMemoryDirs(dirs, to) {
      const { createNativeMemoryIngest } = await import('./takeover/ingest.ts');
      const { takeOverNativeMemoryDirs } = await import('./takeover/takeover.ts');
      const ingest = createNativeMemoryIngest({ ...to, cwd: homedir() });
      return takeOverNativeMemoryDirs({ dirs, ingest, log });
    },
  };
}
