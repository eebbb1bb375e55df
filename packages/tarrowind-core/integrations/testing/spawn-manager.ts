import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';

export interface ManagerProcess {
  /** What it printed, once it is gone; undefined if it was killed first. */
  outcome: Promise<unknown>;
  /** With SIGKILL. An agent's command that it has started runs on, as it would in life. */
  kill(): Promise<void>;
}

/** Starts `manager-program.ts` with these arguments, in this process's home and environment. */
export function spawnManager(...args: string[]): ManagerProcess {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'manager-program.ts'), ...args], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const closed = once(child, 'close');
  const outcome = Promise.all([text(child.stdout), closed]).then(([printed]) => {
    if (child.exitCode) throw new Error('The manager failed; its own message is above.');
    return printed ? JSON.parse(printed) : undefined;
  });
  const kill = async () => {
    child.kill('SIGKILL');
    await closed;
  };
  onTestFinished(kill);
  return { outcome, kill };
}
