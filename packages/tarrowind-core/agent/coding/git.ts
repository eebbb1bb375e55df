import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { type ProcessOutcome, runBoundedProcess } from './bounded-process.ts';

export const SYSTEM_GIT = '/usr/bin/git';
const QUESTION_TIMEOUT_MS = 10_000;

export function isCommitId(text: string): boolean {
  return /^[0-9a-f]{40,64}$/.test(text);
}

/** Git's answer to a question that changes nothing, asked with the user's own settings. Fails when git does. */
export async function readGitOutput(folder: string, args: readonly string[]): Promise<string> {
  const limits = { timeout: QUESTION_TIMEOUT_MS, maxBuffer: 1024 * 1024 };
  const { stdout } = await promisify(execFile)(SYSTEM_GIT, ['-C', folder, ...args], limits);
  return stdout.trim();
}

/** Runs git without the user's home, and so without the programs that their own settings name. */
export function runBareGit(
  git: string,
  cwd: string,
  args: readonly string[],
  timeoutMs = QUESTION_TIMEOUT_MS,
): Promise<ProcessOutcome> {
  return runBoundedProcess(git, args, { cwd, timeoutMs, maxOutputBytes: 65_536 });
}

/** The trimmed output of a git that succeeded. */
export function answerOf({ exitCode, timedOut, stdout }: ProcessOutcome): string | undefined {
  return exitCode === 0 && !timedOut ? stdout.trim() : undefined;
}
