/**
 * Runs one program without a shell, for a bounded time and with bounded output. Unlike the agent's `runBoundedProcess`
 * it can hold the program back until it is noted, and a failure to start is a result as well.
 */
import { spawn } from 'node:child_process';
import { access } from 'node:fs/promises';
import { delimiter, isAbsolute, resolve } from 'node:path';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { IN_OWN_GROUP, signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { searchPathName } from '@tarrowind/shared/processes/search-path.ts';

const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;
/** Waits for a line, then becomes the program; ends if we die first. The arguments are passed on, never interpreted. */
const GATE = 'read -r line && exec "$0" "$@" </dev/null';

/** What a command or a step of our own came to. */
export interface CommandResult {
  /** 1 for a program that was killed or did not start. */
  exitCode: number;
  stdout: string;
  stderr: string;
  errorCode?: string;
  /** Why a step of ours failed. */
  sentence?: Sentence;
  /** The file or folder that a step of ours failed for. */
  path?: string;
}

export interface CommandOptions {
  env: NodeJS.ProcessEnv;
  /** The working folder. */
  home: string;
  platform: NodeJS.Platform;
  timeoutMs: number;
  /**
   * Is told the process id, and the program starts only once this has succeeded. Not asked on Windows, where a
   * program ends with the process that started it.
   */
  beforeStart?: ((pid: number) => Promise<void>) | undefined;
}

export type CommandRunner = (
  executable: string,
  args: readonly string[],
  options: CommandOptions,
) => Promise<CommandResult>;

export function succeeded(result: CommandResult): boolean {
  return result.exitCode === 0 && result.errorCode === undefined;
}

export function successResult(stdout = ''): CommandResult {
  return { exitCode: 0, stdout, stderr: '' };
}

export function failureResult(stderr: string, code?: string): CommandResult {
  return { exitCode: 1, stdout: '', stderr, ...(code && { errorCode: code }) };
}

export const defaultCommandRunner: CommandRunner = async (executable, args, options) => {
  if (await isNowhere(executable, options)) return failureResult('', 'ENOENT');
  return runProgram(executable, args, options).catch((error) => failureResult(errorMessage(error), errorCode(error)));
};

/** An inspection tries dozens of places, and a start stalls the event loop even when there is nothing to start. */
async function isNowhere(executable: string, options: CommandOptions): Promise<boolean> {
  const places = placesOf(executable, options);
  if (process.platform === 'win32' || places.length === 0) return false;
  const isMissing = (path: string) =>
    access(path).then(
      () => false,
      (error) => errorCode(error) === 'ENOENT',
    );
  return (await Promise.all(places.map(isMissing))).every(Boolean);
}

/** The paths at which a program is looked for when it is started by this name; none if only the system knows them. */
export function placesOf(executable: string, { env, home }: Pick<CommandOptions, 'env' | 'home'>): string[] {
  if (isAbsolute(executable) || executable.includes('/')) return [resolve(home, executable)];
  const folders = env[searchPathName(env)]?.split(delimiter) ?? [];
  return folders.map((folder) => resolve(home, folder, executable));
}

function runProgram(executable: string, args: readonly string[], options: CommandOptions): Promise<CommandResult> {
  return new Promise((settle) => {
    // A group of its own, because an agent is often a script that starts the real program, and both must end.
    const how = { cwd: options.home, env: options.env, windowsHide: true, detached: IN_OWN_GROUP };
    const beforeStart = IN_OWN_GROUP && options.beforeStart;
    const child = beforeStart
      ? spawn('/bin/sh', ['-c', GATE, executable, ...args], how)
      : spawn(executable, args, { ...how, stdio: ['ignore', 'pipe', 'pipe'] });
    let failure: string | undefined;
    const end = (code: string) => {
      // A program that has answered has not failed because something that it left running holds its output open.
      if (code !== 'ETIMEDOUT' || child.exitCode === null) {
        failure ??= code;
        signalGroup(child.pid, 'SIGKILL');
      }
      child.stdout.destroy();
      child.stderr.destroy();
    };
    const timer = setTimeout(end, options.timeoutMs, 'ETIMEDOUT');
    child.on('error', (error) => {
      failure ??= errorCode(error);
    });
    if (beforeStart && child.pid) {
      // A gate that is gone already is reported by how it ended.
      child.stdin?.on('error', () => {});
      beforeStart(child.pid).then(
        () => child.stdin?.end('\n'),
        (error) => end(errorCode(error) ?? 'ECANCELED'),
      );
    }
    const stdout = collect(child.stdout, () => end('ENOBUFS'));
    const stderr = collect(child.stderr, () => end('ENOBUFS'));
    child.on('close', (exitCode) => {
      clearTimeout(timer);
      const output = { stdout: stdout(), stderr: stderr() };
      settle(failure ? { exitCode: 1, ...output, errorCode: failure } : { exitCode: exitCode ?? 1, ...output });
    });
  });
}

/** The stream is missing when the system had no file descriptors left for it. */
function collect(stream: NodeJS.ReadableStream | undefined, onOverflow: () => void): () => string {
  const chunks: Buffer[] = [];
  let size = 0;
  stream?.on('data', (chunk: Buffer) => {
    chunks.push(chunk);
    size += chunk.length;
    if (size > MAX_OUTPUT_BYTES) onOverflow();
  });
  return () => Buffer.concat(chunks, Math.min(size, MAX_OUTPUT_BYTES)).toString();
}
