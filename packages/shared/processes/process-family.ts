/**
 * All that a program has started, wherever it has gone. A coding agent gives each command a group of its own, and a
 * command can outlive its shell, its agent and the app. But all of them inherit their environment, and so a mark in it.
 */
import { execFile } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';

/** The program is started with a value here that no other has. */
export const FAMILY_VARIABLE = 'VEXTAL_PROCESS_FAMILY';

const KILL_AFTER_MS = 1000;
const GIVE_UP_AFTER_MS = 3000;

/** Ends the whole family. False when some of it would not go. */
export async function endFamily(family: string): Promise<boolean> {
  const began = performance.now();
  const asked = new Set<number>();
  for (;;) {
    const members = await membersOf(family);
    if (members.length === 0) return true;
    const afterMs = performance.now() - began;
    if (afterMs > GIVE_UP_AFTER_MS) return false;
    for (const pid of members) {
      if (afterMs > KILL_AFTER_MS) signal(pid, 'SIGKILL');
      else if (!asked.has(pid)) signal(pid, 'SIGTERM');
      asked.add(pid);
    }
    await sleep(20);
  }
}

async function membersOf(family: string): Promise<number[]> {
  const mark = `${FAMILY_VARIABLE}=${family}`;
  if (process.platform === 'linux') return membersInProc(mark);
  return process.platform === 'darwin' ? membersInPs(mark) : [];
}

async function membersInProc(mark: string): Promise<number[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const marked = await Promise.all(
    // Another user's processes cannot be read, nor can one that has just ended.
    ids.map((id) =>
      readFile(`/proc/${id}/environ`, 'latin1').then(
        (text) => text.includes(mark),
        () => false,
      ),
    ),
  );
  return ids.filter((_, index) => marked[index]).map(Number);
}

/** macOS tells no environment of its own programs, such as its shells. */
async function membersInPs(mark: string): Promise<number[]> {
  const args = ['-A', '-E', '-ww', '-o', 'pid=', '-o', 'command='];
  const { stdout } = await promisify(execFile)('/bin/ps', args, { timeout: 5000, maxBuffer: 64 * 1024 * 1024 });
  return stdout.split('\n').flatMap((line) => (line.includes(mark) ? Number.parseInt(line, 10) : []));
}

function signal(pid: number, name: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, name);
  } catch {
    // It has ended meanwhile.
  }
}
