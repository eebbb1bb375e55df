/**
 * An agent's command outlives our own death. So a note beside the journal names it while it runs, and no recovery
 * works on the agent's folders until it has ended.
 */
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/remove-file.ts';
import { writeNewFile } from '@tarrowind/shared/files/write-new-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { isProcessAlive, isProcessId } from '@tarrowind/shared/process-id.ts';
import { readTextWithIdentity } from '../files/bounded-reads.ts';
import type { AgentProgram, HostSession } from '../hosts/host-session.ts';
import type { CommandResult } from '../runtime/command-runner.ts';

const NOTE_NAME = '.vextal.tarrowind-command.json';
const MAX_NOTE_BYTES = 1024;

/** Runs a command that changes something. It starts only once its note lies in `folder`. */
export async function runNotedCommand(
  session: HostSession,
  { executable, commandPrefix, env }: AgentProgram,
  args: readonly string[],
  folder: string,
): Promise<CommandResult> {
  const path = join(folder, NOTE_NAME);
  let noting: Promise<void> | undefined;
  const result = await session.run(executable, [...commandPrefix, ...args], session.applyTimeoutMs, env, (pid) => {
    // Not flushed: a power cut ends the command as well.
    noting = processStart(pid).then((start) => writeNewFile(path, JSON.stringify({ pid, start })));
    return noting;
  });
  // What the command did counts for more than its note, which the next recovery would remove.
  await noting?.then(() => removeFile(path)).catch(() => {});
  return result;
}

/** Fails while a command noted in `folder` lives, and removes the note of one that has ended. */
export async function assertNoCommandRunning(folder: string, agentName: string): Promise<void> {
  const path = join(folder, NOTE_NAME);
  if (!(await linkStatus(path))) return;
  const file = await readTextWithIdentity(path, MAX_NOTE_BYTES);
  if (!file) throw new Error(`${agentName} command note is unsafe: ${path}`);
  // Half a note, or one without a start, names a command that never began.
  const note = parseJson(file.text);
  if (isRecord(note) && isProcessId(note.pid) && note.start && note.start === (await processStart(note.pid))) {
    throw new Error(
      `An earlier ${agentName} command (process ${note.pid}) is still running; Tarrowind will go on once it has ended`,
    );
  }
  await removeFile(path);
}

/** What tells a process from a later one with the same id; undefined once it has ended, even if nobody has reaped it. */
async function processStart(pid: number): Promise<string | undefined> {
  try {
    const { state, start } = await (process.platform === 'linux' ? askProc(pid) : askPs(pid));
    return state?.startsWith('Z') ? undefined : start;
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || !isProcessAlive(pid)) return undefined;
    throw error;
  }
}

async function askProc(pid: number) {
  const status = await readFile(`/proc/${pid}/stat`, 'utf8');
  // The program's name stands in brackets, and may hold brackets and spaces itself.
  const fields = status.slice(status.lastIndexOf(')') + 2).split(' ');
  const boot = await readFile('/proc/sys/kernel/random/boot_id', 'utf8');
  return { state: fields[0], start: `${boot.trim()} ${fields[19]}` };
}

async function askPs(pid: number) {
  const args = ['-o', 'stat=', '-o', 'lstart=', '-p', String(pid)];
  const { stdout } = await promisify(execFile)('/bin/ps', args, { env: { TZ: 'UTC', LC_ALL: 'C' }, timeout: 5_000 });
  const [state, ...start] = stdout.trim().split(/\s+/);
  return { state, start: start.join(' ') };
}
