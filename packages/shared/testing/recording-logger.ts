import type { Logger, LogLevel } from '../logging/logger.ts';

export interface RecordingLogger extends Logger {
  /** Everything logged so far, each as the level, a space and the message. */
  readonly lines: string[];
}

/**
 * A logger that keeps its lines in memory.
 *
 * @example expect(log.lines).toContain('warn notify sink failed: no display')
 */
export function recordingLogger(): RecordingLogger {
  const lines: string[] = [];
  const record = (level: LogLevel) => (message: string) => {
    lines.push(`${level} ${message}`);
  };
  return {
    file: '/nowhere/tarrowind.log',
    lines,
    debug: record('debug'),
    info: record('info'),
    warn: record('warn'),
    error: record('error'),
    fatal: record('fatal'),
    settled: async () => {},
  };
}
