/** Asks each coding CLI, without any effect, whether it is signed in. No probe fails: it answers "unavailable". */
import { lstat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { refusedVariables } from '../sessions/claude/refused-variables.ts';
import type { SpawnProcess } from '../sessions/contract.ts';
import { withCodexReader } from './codex-reader.ts';
import { commandOutput, type ProgramOptions } from './command-output.ts';

const TIME_LIMIT_MS = 5000;
const MAX_OUTPUT_BYTES = 64 * 1024;

export type SignInState = 'ready' | 'sign-in-required' | 'unavailable';

export interface ProbeOptions {
  home?: string;
  spawnProcess?: SpawnProcess;
  timeoutMs?: number;
}

/** Runs a status command and reads one boolean of its JSON, which has to agree with the exit status. */
export async function probeCliAuthStatus(
  args: string[],
  field: string,
  { timeoutMs = TIME_LIMIT_MS, ...program }: Omit<ProgramOptions, 'timeoutMs'> & ProbeOptions,
): Promise<SignInState> {
  const output = await commandOutput(args, { ...program, timeoutMs, maxBytes: MAX_OUTPUT_BYTES });
  const report = output && parseJson(output.lines.join('\n'));
  if (!output || !isRecord(report)) return 'unavailable';
  if (report[field] === true && output.status === 0) return 'ready';
  return report[field] === false && (output.status === 0 || output.status === 1) ? 'sign-in-required' : 'unavailable';
}

export async function claudeAuthStatus(executable: string, options: ProbeOptions = {}): Promise<SignInState> {
  const cwd = options.home ?? homedir();
  const program = { ...options, executable, cwd, withoutVariables: await refusedVariables() };
  return probeCliAuthStatus(['auth', 'status', '--json'], 'loggedIn', program);
}

export async function cursorAuthStatus(executable: string, options: ProbeOptions = {}): Promise<SignInState> {
  const cwd = await neutralCursorFolder().catch(() => undefined);
  if (!cwd) return 'unavailable';
  const program = { ...options, executable, cwd, variables: { NO_OPEN_BROWSER: '1' } };
  return probeCliAuthStatus(['status', '--format', 'json'], 'isAuthenticated', program);
}

/** Cursor reads settings from the folder that it runs in, so one that another user has laid out there will not do. */
export async function neutralCursorFolder(): Promise<string> {
  const user = process.getuid?.();
  for (const name of ['vextal-cursor', `vextal-cursor-${user}`]) {
    const folder = join(tmpdir(), name);
    await ensureFolder(folder);
    const status = await lstat(folder);
    if (status.isDirectory() && (user === undefined || status.uid === user)) return folder;
  }
  throw new Error("The temporary folder for Cursor is not this user's own.");
}

export function codexAuthStatus(executable: string, options: ProbeOptions = {}): Promise<SignInState> {
  const { home: cwd, spawnProcess, timeoutMs = TIME_LIMIT_MS } = options;
  return withCodexReader<SignInState>({ executable, cwd, spawnProcess, timeoutMs }, async (reader) => {
    const { account, requiresOpenaiAuth } = await reader.request('account/read', { refreshToken: false });
    // With a model provider of the user's own, Codex works without an account.
    if (account === null) return requiresOpenaiAuth === false ? 'ready' : 'sign-in-required';
    return isRecord(account) ? 'ready' : 'unavailable';
  }).catch(() => 'unavailable');
}
