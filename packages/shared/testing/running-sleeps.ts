import { execFileSync } from 'node:child_process';
import { randomInt } from 'node:crypto';

/** A command that no other test has, to stand for a server. */
export function uniqueSleep(): string {
  return `sleep 600.${randomInt(1e9)}`;
}

/** Those of the commands that run now, on the whole computer. */
export function stillRunning(...commands: string[]): string[] {
  const all = execFileSync('ps', ['-A', '-ww', '-o', 'args='], { encoding: 'utf8' }).split('\n');
  return commands.filter((command) => all.includes(command));
}
