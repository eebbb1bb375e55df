/**
 * All that a program has started, wherever it has gone. A coding agent gives each command a group of its own, and a
 * command can outlive its shell, its agent and the app. But all of them inherit their environment, and so a mark in it.
 *
 * So does an editor or a browser that a command has opened, with the terminals in it. But a window belongs to the person
 * in front of it, who may have typed into it what is saved nowhere. It is no member, and neither is what it has started.
 */
import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';

/** The program is started with a value here that no other has. */
export const FAMILY_VARIABLE = 'VEXTAL_PROCESS_FAMILY';

const KILL_AFTER_MS = 1000;
const GIVE_UP_AFTER_MS = 3000;

interface MarkedProcess {
  pid: number;
  parent: number;
  isWindow: boolean;
}

/** Ends the whole family. False when some of it would not go. */
export async function endFamily(family: string): Promise<boolean> {
  const began = performance.now();
  const asked = new Set<number>();
  // A look at all processes is work, and most members go at once.
  for (let pauseMs = 20; ; pauseMs = Math.min(2 * pauseMs, 200)) {
    const members = await membersOf(family);
    if (members.length === 0) return true;
    const afterMs = performance.now() - began;
    if (afterMs > GIVE_UP_AFTER_MS) return false;
    for (const pid of members) {
      if (afterMs > KILL_AFTER_MS) signal(pid, 'SIGKILL');
      else if (!asked.has(pid)) signal(pid, 'SIGTERM');
      asked.add(pid);
    }
    await sleep(pauseMs);
  }
}

async function membersOf(family: string): Promise<number[]> {
  const mark = `${FAMILY_VARIABLE}=${family}`;
  const marked = await markedWith(mark);
  const byId = new Map(marked.map((one) => [one.pid, one]));
  const isPersons = (one?: MarkedProcess): boolean => !!one && (one.isWindow || isPersons(byId.get(one.parent)));
  return marked.filter((one) => !isPersons(one)).map(({ pid }) => pid);
}

async function markedWith(mark: string): Promise<MarkedProcess[]> {
  if (process.platform === 'linux') return markedInProc(mark);
  return process.platform === 'darwin' ? markedInPs(mark) : [];
}

async function markedInProc(mark: string): Promise<MarkedProcess[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(
    ids.map(async (id) => {
      const read = (name: string) => readFile(`/proc/${id}/${name}`, 'latin1');
      try {
        if (!(await read('environ')).includes(mark)) return [];
        const [status, files, args] = await Promise.all([read('status'), read('maps'), read('cmdline')]);
        // A browser under test has loaded what draws windows, too.
        const isWindow = /\/lib(X11|wayland-client)\.so/.test(files) && !/\0--?headless/.test(args);
        return [{ pid: Number(id), parent: Number(/^PPid:\s*(\d+)/m.exec(status)?.[1]), isWindow }];
      } catch {
        // Another user's, or it has just ended.
        return [];
      }
    }),
  );
  return found.flat();
}

/** macOS tells no environment of its own programs, such as its shells. */
async function markedInPs(mark: string): Promise<MarkedProcess[]> {
  const args = ['-A', '-E', '-ww', '-o', 'pid=', '-o', 'ppid=', '-o', 'command='];
  const { stdout } = await promisify(execFile)('/bin/ps', args, { timeout: 5000, maxBuffer: 64 * 1024 * 1024 });
  return stdout.split('\n').flatMap((line) => {
    const [, pid, parent, command = ''] = /^ *(\d+) +(\d+) (.*)/.exec(line) ?? [];
    if (!command.includes(mark)) return [];
    const isWindow = /^\/(Users\/[^/]+\/)?Applications\//.test(command) && !/ --?headless/.test(command);
    return [{ pid: Number(pid), parent: Number(parent), isWindow }];
  });
}

function signal(pid: number, name: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended meanwhile.
  }
}
