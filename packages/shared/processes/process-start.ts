/** Process ids are given out again. Together with its start, an id names one process for good. Not on Windows. */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import { errorCode } from '../errors.ts';
import { isRecord } from '../json.ts';
import { isProcessAlive, isProcessId } from '../process-id.ts';

export interface NotedProcess {
  pid: number;
  start: string;
}

/** Whether a value, as read back from a file, is a `NotedProcess` that still runs. */
export async function isStillRunning(noted: unknown): Promise<boolean> {
  return isRecord(noted) && isProcessId(noted.pid) && !!noted.start && noted.start === (await processStart(noted.pid));
}

/** What tells a process from a later one with the same id; undefined once it has ended, even if nobody has reaped it. */
export async function processStart(pid: number): Promise<string | undefined> {
  try {
    const { state, start } = await (process.platform === 'linux' ? askProc(pid) : askPs(pid));
    return state?.startsWith('Z') ? undefined : start;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || !isProcessAlive(pid)) return undefined;
    throw error;
  }
}

async function askProc(pid: number) {
  const { state, start } = await readProcStat(pid);
  const boot = await readFile('/proc/sys/kernel/random/boot_id', 'utf8');
  return { state, start: `${boot.trim()} ${start}` };
}

/** On Linux. The start is in hundredths of a second since the computer's. */
export async function readProcStat(pid: number | string) {
  const text = await readFile(`/proc/${pid}/stat`, 'utf8');
  // The program's name stands in brackets, and may hold brackets and spaces itself.
  const fields = text.slice(text.lastIndexOf(')') + 2).split(' ');
  return { state: fields[0], parent: Number(fields[1]), group: Number(fields[2]), start: Number(fields[19]) };
}

async function askPs(pid: number) {
  const args = ['-o', 'stat=', '-o', 'lstart=', '-p', String(pid)];
  const { stdout } = await promisify(execFile)('/bin/ps', args, { env: { TZ: 'UTC', LC_ALL: 'C' }, timeout: 5_000 });
  const [state, ...start] = stdout.trim().split(/\s+/);
  return { state, start: start.join(' ') };
}
