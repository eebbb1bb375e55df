import { execFileSync } from 'node:child_process';

/** The ids of the processes of the browser that has this profile, the main one first. */
export function browserProcesses(profile: string): number[] {
  const lines = execFileSync('ps', ['-ww', '-eo', 'pid=,args='], { encoding: 'utf8', maxBuffer: 1 << 26 }).split('\n');
  const isHelper = (line: string) => Number(line.includes('--type=') || !line.includes('--no-startup-window'));
  return lines
    .filter((line) => line.includes(profile))
    .toSorted((a, b) => isHelper(a) - isHelper(b))
    .map((line) => Number.parseInt(line, 10));
}
