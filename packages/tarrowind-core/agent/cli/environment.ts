/** What a coding CLI gets to see of the app's environment: no address of the service, no token, no proxy. */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, isAbsolute, join } from 'node:path';
import { fieldsOf, parseJson } from '@tarrowind/shared/json.ts';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import type { SpawnProcess } from './sessions/contract.ts';

const ALLOWED = [
  'HOME',
  'USER',
  'LOGNAME',
  'PATH',
  'SHELL',
  'TMPDIR',
  'TEMP',
  'TMP',
  'LANG',
  'LC_ALL',
  'LC_CTYPE',
  'SystemRoot',
  'WINDIR',
  'XDG_CONFIG_HOME',
  'CODEX_HOME',
  'CLAUDE_CONFIG_DIR',
];

/** Through these, Cursor reaches the keyring of a Linux desktop. */
const KEYRING = ['DBUS_SESSION_BUS_ADDRESS', 'XDG_RUNTIME_DIR', 'DISPLAY', 'WAYLAND_DISPLAY'];

const FIXED = {
  VEXTAL_REMOTE_CONTROL_MANAGED: '1',
  NO_OPEN_BROWSER: '1',
  // With sub-agents or a workflow in the background, Claude Code reports a turn's success before the work is done.
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1',
  CLAUDE_CODE_DISABLE_WORKFLOWS: '1',
};

export function cliEnvironment(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const kept = pick(env, ALLOWED);
  if (env.AGENT_CLI_CREDENTIAL_STORE === 'file') kept.AGENT_CLI_CREDENTIAL_STORE = 'file';
  return { ...kept, ...FIXED };
}

function pick(env: NodeJS.ProcessEnv, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (env[name] === undefined ? [] : [[name, env[name]]])));
}

/** A CLI that npm installed is a script for the Node beside it, which therefore goes first on `PATH`. */
export function cliSpawnEnvironment(program: string, env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const allowed = { ...cliEnvironment(env), ...(needsKeyring(program, env) && pick(env, KEYRING)) };
  const folder = dirname(program);
  const fitsOnPath = process.platform !== 'win32' && isAbsolute(folder) && !folder.includes(delimiter);
  if (!fitsOnPath || !existsSync(join(folder, 'node'))) return allowed;
  const others = (allowed.PATH ?? '').split(delimiter).filter((entry) => entry && entry !== folder);
  return { ...allowed, PATH: [folder, ...others].join(delimiter) };
}

/** With a display, Cursor would also move a sign-in from its file into the keyring. So the file has to name that first. */
function needsKeyring(program: string, { XDG_CONFIG_HOME: named = '' }: NodeJS.ProcessEnv): boolean {
  if (process.platform !== 'linux' || !/^(cursor-)?agent$/.test(basename(program))) return false;
  const folder = isAbsolute(named) ? named : join(homedir(), '.config');
  try {
    return Boolean(fieldsOf(parseJson(readFileSync(join(folder, 'cursor', 'auth.json'), 'utf8'))).storedIn);
  } catch {
    return false;
  }
}

/** A process starter that gives every program the allowed environment and, of what its caller asks for, only the mark. */
export function withCliEnvironment(spawnProcess: SpawnProcess = spawn): SpawnProcess {
  return (program, args, options) => {
    const mark = { [FAMILY_VARIABLE]: options.env?.[FAMILY_VARIABLE] };
    return spawnProcess(program, args, { ...options, env: { ...cliSpawnEnvironment(program), ...mark } });
  };
}
