import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const PROBE_TIMEOUT_MS = 10_000;
/** Each of these makes a program load code that is not its own. */
const CODE_LOADING_VARIABLES = new Set(['NODE_OPTIONS', 'NODE_PATH', 'LD_PRELOAD', 'DYLD_INSERT_LIBRARIES']);

export function runtimeProbeEnvironment(): NodeJS.ProcessEnv {
  // Windows honours a variable in whatever case it is spelled.
  const kept = Object.entries(process.env).filter(([name]) => !CODE_LOADING_VARIABLES.has(name.toUpperCase()));
  return Object.fromEntries(kept);
}

/** Fails unless the program starts and says that it is this version. */
export async function probeRuntime(executable: string, version: string): Promise<void> {
  const { stdout } = await promisify(execFile)(executable, ['--version'], {
    env: runtimeProbeEnvironment(),
    timeout: PROBE_TIMEOUT_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  if (stdout.trim() !== `v${version}`) throw new Error(`The runtime is not version ${version}.`);
}
