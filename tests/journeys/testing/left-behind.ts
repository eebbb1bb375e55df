/** What an app that has quit may have left on the computer. */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';

/** The files below the folder that hold this text, by their paths in it. */
export function filesWith(folder: string, text: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => readFileSync(file).includes(text))
    .map((file) => relative(folder, file));
}

/** The commands of the processes that were started for this home folder, and of all that those started, by their ids. */
export function processesOf(home: string): Map<number, string> {
  const all = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .flatMap((line) => {
      const [, pid, parent, command = ''] = /^ *(\d+) +(\d+) (.*)$/.exec(line) ?? [];
      return pid ? [{ pid: Number(pid), parent: Number(parent), command }] : [];
    });
  const found = new Map<number, string>();
  const take = ({ pid, command }: (typeof all)[number]) => {
    if (found.has(pid)) return;
    found.set(pid, command);
    for (const child of all) if (child.parent === pid) take(child);
  };
  for (const each of all)
    if (each.pid !== process.pid && environmentOf(each.pid).includes(`HOME=${home}\0`)) take(each);
  return found;
}

/** As the process got it, which on Linux its owner may read. */
function environmentOf(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/environ`, 'utf8');
  } catch {
    return '';
  }
}
