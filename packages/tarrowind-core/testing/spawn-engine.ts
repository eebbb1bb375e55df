import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

export interface EngineProcess {
  pid: number;
  /** "running" or "already-running". */
  outcome: string;
  /** All it printed: its outcome, and "open" for each request to show a window. */
  lines: string[];
  exited: Promise<unknown>;
  /** Resolves when the process is gone. SIGTERM stops the engine in order. */
  kill(signal?: NodeJS.Signals): Promise<void>;
}

/** Starts the engine with all its modules in a child process with this one's home, and waits for the outcome. */
export async function spawnEngine(version?: string): Promise<EngineProcess> {
  const program = join(import.meta.dirname, 'engine-program.ts');
  const child = spawn(process.execPath, version ? [program, version] : [program], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  const exited = once(child, 'close');
  const lines: string[] = [];
  const outcome = await new Promise<string>((resolve, reject) => {
    createInterface(child.stdout).on('line', (line) => {
      lines.push(line);
      if (line !== 'open') resolve(line);
    });
    exited.then(() => reject(new Error('The engine ended before it had started; its own message is above.')), reject);
  });
  const kill = async (signal: NodeJS.Signals = 'SIGTERM') => {
    child.kill(signal);
    await exited;
  };
  return { pid: child.pid!, outcome, lines, exited, kill };
}
