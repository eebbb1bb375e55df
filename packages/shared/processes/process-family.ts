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
import { sinceStart } from '../network/service-clock.ts';
import { readProcStat } from './process-start.ts';

/** A program is started with a value here that only its family has. */
export const FAMILY_VARIABLE = 'VEXTAL_PROCESS_FAMILY';

const KILL_AFTER_MS = 1000;
const GIVE_UP_AFTER_MS = 3000;

interface MarkedProcess {
  pid: number;
  parent: number;
  group: number;
  /** By `sinceStart`. */
  startedAt: number;
  isWindow: boolean;
}

export interface FamilyPart {
  /** What ran at this moment stays, with what it has started since. By `sinceStart`. */
  since?: number;
  /** The agent itself, if it is to stay, with all in its group. */
  agent?: number | undefined;
}

/** Ends the whole family, or that part of it. False when some of it would not go. */
export async function endFamily(family: string, { since = 0, agent }: FamilyPart = {}): Promise<boolean> {
  const began = performance.now();
  const asked = new Set<number>();
  // A look at all processes is work, and most members go at once.
  for (let pauseMs = 20; ; pauseMs = Math.min(2 * pauseMs, 200)) {
    const all = await membersOf(family, agent);
    const stays = isOrComesFrom(all, ({ startedAt }) => startedAt < since);
    const members = all.filter((one) => !stays(one));
    if (members.length === 0) return true;
    const afterMs = performance.now() - began;
    if (afterMs > GIVE_UP_AFTER_MS) return false;
    for (const { pid } of members) {
      if (afterMs > KILL_AFTER_MS) signal(pid, 'SIGKILL');
      else if (!asked.has(pid)) signal(pid, 'SIGTERM');
      asked.add(pid);
    }
    await sleep(pauseMs);
  }
}

/** Whether anything that ran at that moment still does, beside the agent. */
export async function hasOlderMembers(family: string, { since, agent }: Required<FamilyPart>): Promise<boolean> {
  return (await membersOf(family, agent)).some(({ startedAt }) => startedAt < since);
}

async function membersOf(family: string, agent: number | undefined): Promise<MarkedProcess[]> {
  const marked = (await markedWith(family)).filter(({ group }) => group !== agent);
  const isPersons = isOrComesFrom(marked, ({ isWindow }) => isWindow);
  return marked.filter((one) => !isPersons(one));
}

function isOrComesFrom(all: MarkedProcess[], one: (process: MarkedProcess) => boolean) {
  const byId = new Map(all.map((process) => [process.pid, process]));
  const test = (process?: MarkedProcess): boolean => !!process && (one(process) || test(byId.get(process.parent)));
  return test;
}

async function markedWith(family: string): Promise<MarkedProcess[]> {
  const mark = `${FAMILY_VARIABLE}=${family}`;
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
        const [stat, files, args] = await Promise.all([readProcStat(id), read('maps'), read('cmdline')]);
        // A browser under test has loaded what draws windows, too.
        const isWindow = /\/lib(X11|wayland-client)\.so/.test(files) && !/\0--?headless/.test(args);
        return [{ ...stat, pid: Number(id), startedAt: stat.start * 10, isWindow }];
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
  const columns = ['pid=', 'ppid=', 'pgid=', 'lstart=', 'command='].flatMap((name) => ['-o', name]);
  const options = { env: { TZ: 'UTC', LC_ALL: 'C' }, timeout: 5000, maxBuffer: 64 * 1024 * 1024 };
  const { stdout } = await promisify(execFile)('/bin/ps', ['-A', '-E', '-ww', ...columns], options);
  const startOfComputer = Date.now() - sinceStart();
  return stdout.split('\n').flatMap((line) => {
    const [, pid, parent, group, start, command = ''] = /^ *(\d+) +(\d+) +(\d+) +(.{24}) +(.*)/.exec(line) ?? [];
    if (!command.includes(mark)) return [];
    const isWindow = /^\/(Users\/[^/]+\/)?Applications\//.test(command) && !/ --?headless/.test(command);
    // Only the second is told. At its end: an agent's first programs are no older than the agent.
    const startedAt = Date.parse(`${start} UTC`) + 1000 - startOfComputer;
    return [{ pid: Number(pid), parent: Number(parent), group: Number(group), startedAt, isWindow }];
  });
}

function signal(pid: number, name: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended meanwhile.
  }
}
