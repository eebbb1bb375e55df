import { appendFileSync, mkdirSync, statSync } from 'node:fs';
import { appendFile, rename } from 'node:fs/promises';
import { resolve } from 'node:path';
import { SerialQueue } from '../async/serial-queue.ts';
import { userConfigPath } from '../files/user-config.ts';

const ROTATE_ABOVE_BYTES = 5 * 1024 * 1024;
const OLDER_FILES = 3;
const OWNER_ONLY = { mode: 0o600 };

export type LogLevel = 'debug' | 'info' | 'warn' | 'error' | 'fatal';

/**
 * Messages are written as given: pass what may hold private details through `redactForLog` first. Of a failure that may
 * quote a task, or that has the same words as others, write only its `traceForLog`.
 */
export interface Logger {
  /** The absolute path of the log file. */
  readonly file: string;
  debug(message: string): void;
  info(message: string): void;
  warn(message: string): void;
  error(message: string): void;
  /** Last words: in the file when the call returns, ahead of lines that are still queued. */
  fatal(message: string): void;
  /** Resolves when every line logged so far is written. Wait for it before the process exits. */
  settled(): Promise<void>;
}

/** Opens a rotating log that keeps its lines in order without making callers wait. Only the opening can fail. */
export function createLogger(options: { directory?: string; name?: string } = {}): Logger {
  const { directory = userConfigPath('logs'), name = 'tarrowind' } = options;
  // Usually the first to make the configuration directory, which must be closed to other users.
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const file = resolve(directory, `${name}.log`);
  const queue = new SerialQueue();
  let size = sizeOf(file);

  async function append(line: string): Promise<void> {
    if (size > ROTATE_ABOVE_BYTES) {
      await rotate(file);
      size = 0;
    }
    await appendFile(file, line, OWNER_ONLY);
    size += Buffer.byteLength(line);
  }

  const queued = (level: LogLevel) => (message: string) => {
    const line = formatAndEcho(level, message);
    queue.run(() => append(line)).catch(() => {});
  };

  return {
    file,
    debug: queued('debug'),
    info: queued('info'),
    warn: queued('warn'),
    error: queued('error'),
    fatal(message) {
      try {
        appendFileSync(file, formatAndEcho('fatal', message), OWNER_ONLY);
      } catch {
        // There is nowhere left to report it.
      }
    },
    settled: () => queue.settled(),
  };
}

function formatAndEcho(level: LogLevel, message: string): string {
  const line = `${new Date().toISOString()} ${level.padEnd(5)} ${message}\n`;
  if (process.env.VEXTAL_DEBUG) process.stderr.write(`[tarrowind] ${line}`);
  return line;
}

function sizeOf(file: string): number {
  try {
    return statSync(file).size;
  } catch {
    return 0;
  }
}

async function rotate(file: string): Promise<void> {
  for (let age = OLDER_FILES; age >= 1; age--) {
    const newer = age === 1 ? file : `${file}.${age - 1}`;
    await rename(newer, `${file}.${age}`).catch(() => {});
  }
}
