/** Runs one program without a shell and without our environment. Nothing of its group outlives it. */
import { spawn } from 'node:child_process';
import { delimiter, dirname } from 'node:path';
import type { Readable } from 'node:stream';
import { IN_OWN_GROUP, signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { forgetProcess, noteProcess } from '@tarrowind/shared/processes/process-notes.ts';

const KILL_AFTER_MS = 100;
const KILL_CHECK_AFTER_MS = 1000;
/** A child that has left the group can hold the pipes open for ever. */
const PIPES_GRACE_MS = 500;

export interface ProcessBounds {
  cwd: string;
  timeoutMs: number;
  /** For both streams together. What comes after these is dropped, and the program runs on. */
  maxOutputBytes: number;
  signal?: AbortSignal | undefined;
  /** Besides the few variables that every program gets. */
  env?: NodeJS.ProcessEnv;
  /** Where the program is noted while it runs, so that `endOrphanedProcesses` finds it if the app is killed. */
  notesFolder?: string | undefined;
  /** For a workflow's check: no system programs on its path, and a second to end by itself when it is stopped. */
  strict?: { onEnd(signal: NodeJS.Signals | null): void };
}

/** The order of the members enters the digest that the edit broker gets. */
export interface ProcessOutcome {
  durationMs: number;
  stdout: string;
  stderr: string;
  /** Null when a signal ended it. */
  exitCode: number | null;
  timedOut: boolean;
  truncated: boolean;
}

/** A time-out is an outcome. It fails when the program cannot start, and when it was cancelled. */
export async function runBoundedProcess(
  executable: string,
  args: readonly string[],
  { cwd, timeoutMs, maxOutputBytes, signal, env, notesFolder, strict }: ProcessBounds,
): Promise<ProcessOutcome> {
  if (signal?.aborted) throw new Error('The operation was cancelled.');
  const startedAt = performance.now();
  const child = start(executable, args, cwd, strict ? [] : ['/usr/bin', '/bin'], env);
  const { pid } = child;
  const output = new SharedOutput(maxOutputBytes);
  const [stdout, stderr] = [output.collect(child.stdout), output.collect(child.stderr)];
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve));
  const closed = new Promise((resolve) => child.once('close', resolve));

  let timedOut = false;
  let killTimer: NodeJS.Timeout | undefined;
  const stop = () => {
    signalGroup(pid, 'SIGTERM');
    killTimer ??= setTimeout(signalGroup, strict ? KILL_CHECK_AFTER_MS : KILL_AFTER_MS, pid, 'SIGKILL');
  };
  const timeLimit = setTimeout(() => {
    timedOut = true;
    stop();
  }, timeoutMs);
  signal?.addEventListener('abort', stop);
  // A program that could not be found again after a kill must not run on.
  const noting = notesFolder ? noteProcess(notesFolder, pid) : undefined;
  noting?.catch(() => child.exitCode === null && signalGroup(pid, 'SIGKILL'));

  const exitCode = await exited;
  strict?.onEnd(child.signalCode);
  clearTimeout(timeLimit);
  clearTimeout(killTimer);
  signal?.removeEventListener('abort', stop);
  if (IN_OWN_GROUP) signalGroup(pid, 'SIGKILL');
  // One more turn of the event loop after the grace, so that a stall of our own loses nothing that lies in the pipes.
  const grace = setTimeout(setImmediate, PIPES_GRACE_MS, () => {
    child.stdout.destroy();
    child.stderr.destroy();
  });
  await closed;
  clearTimeout(grace);
  const durationMs = Math.round(performance.now() - startedAt);
  if (notesFolder) await noting?.finally(() => forgetProcess(notesFolder, pid));

  if (signal?.aborted) throw new Error('The command was cancelled; reconcile any effects before retrying.');
  return { durationMs, stdout: stdout(), stderr: stderr(), exitCode, timedOut, truncated: output.truncated };
}

function start(executable: string, args: readonly string[], cwd: string, systemPath: string[], more = {}) {
  const { SystemRoot } = process.env;
  const env = {
    PATH: [dirname(executable), ...systemPath].join(delimiter),
    LANG: 'C.UTF-8',
    ...(process.platform === 'win32' && SystemRoot && { SystemRoot }),
    ...more,
  };
  try {
    const child = spawn(executable, args, {
      cwd,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      detached: IN_OWN_GROUP,
    });
    child.on('error', () => {});
    if (child.pid) return child as typeof child & { pid: number };
  } catch {
    // Node throws some failures to start, and reports others by leaving the id out.
  }
  throw new Error('The command could not start.');
}

/** Streams that draw on one budget, in the order of arrival. */
class SharedOutput {
  truncated = false;
  #room: number;

  constructor(maxBytes: number) {
    this.#room = maxBytes;
  }

  collect(stream: Readable): () => string {
    const chunks: Buffer[] = [];
    stream.on('data', (chunk: Buffer) => {
      const kept = chunk.subarray(0, this.#room);
      this.truncated ||= kept.length < chunk.length;
      if (kept.length > 0) chunks.push(kept);
      this.#room -= kept.length;
    });
    return () => Buffer.concat(chunks).toString('utf8');
  }
}
