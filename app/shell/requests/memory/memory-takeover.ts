/*
 * Passes the manager's requests about native memory on to the engine's `nativeMemory`. Two shared
 * bases hold the sender rule and the `changes` mark, and each handler adds its own call. Restoring
 * is the one request that takes a value, a folder that is checked before the engine gets it.
 */
import { memoryTakeover } from '../../../windows/bridge/areas/memory.ts';
import { requireMemoryDirectory } from '../../gate/argument-checks.ts';
import { type Route, routes } from '../../gate/handler.ts';
import { requireEngine, type Shell } from '../../shell.ts';

const READ = { from: 'manager' } as const;
const CHANGE = { from: 'manager', changes: true } as const;

export function answerMemoryTakeover(shell: Shell): Route[] {
  const memory = () => requireEngine(shell).nativeMemory;
  return routes(memoryTakeover, {
    getMemoryState: { ...READ, run: () => memory().getNativeMemoryState() },
    getMemoryReport: { ...READ, run: () => memory().getMemoryReport() },
    restoreMemory: {
      ...CHANGE,
      takes: 1,
      run: ([dir]) => memory().restoreNativeMemoryDir(requireMemoryDirectory(dir)),
    },
    takeoverMemory: { ...CHANGE, run: () => memory().takeoverNativeMemory() },
    disableMemoryOnly: { ...CHANGE, run: () => memory().disableNativeMemoryOnly() },
    enableMemoryOnly: { ...CHANGE, run: () => memory().enableNativeMemoryOnly() },
  });
}
