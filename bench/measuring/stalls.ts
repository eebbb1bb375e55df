/** How long this process's event loop stands still. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

/** In milliseconds, and never under one. */
export async function longestStall(work: () => unknown): Promise<number> {
  const stop = await watchStalls();
  await work();
  return stop();
}

/** For work that another process sets off. The function that it answers ends the watch and gives the longest stall. */
export async function watchStalls(): Promise<() => Promise<number>> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  // The monitor records the time between two of its ticks: it misses a stall before its first or after its last.
  const nextTick = async () => {
    for (const seen = delays.count; delays.count === seen; ) await sleep(1);
  };
  delays.enable();
  await nextTick();
  return async () => {
    await nextTick();
    delays.disable();
    return delays.max / 1e6;
  };
}
