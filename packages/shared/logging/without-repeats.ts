import type { Logger } from './logger.ts';

const INTERVAL_MS = 10 * 60_000;

/** For what an open window asks again and again: the log gets the same warning once in ten minutes, and another at once. */
export function withoutRepeats(log: Logger): Logger {
  const toldAt = new Map<string, number>();
  return {
    ...log,
    warn(message) {
      const now = performance.now();
      for (const [told, at] of toldAt) if (now - at >= INTERVAL_MS) toldAt.delete(told);
      if (toldAt.has(message)) return;
      toldAt.set(message, now);
      log.warn(message);
    },
  };
}
