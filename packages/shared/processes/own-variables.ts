/** The variables that are for this process alone. What a person works in must start without them. */
import { IS_TARROWIND_ENV } from '../control-socket/protocol.ts';

const ownVariables = (version: string) => ({
  VEXTAL_HOST: 'tarrowind',
  [IS_TARROWIND_ENV]: '1',
  VEXTAL_AGENT_VERSION: version,
});

/** What Node is started with, also by the launchers in `app/bin`. Windows knows only the second. */
export const NODE_VARIABLES = {
  // Each thread would have a heap of its own for what lies outside V8, and keep what it once needed: with one for all the
  // app is some 2 MB smaller. But it would slow down each editor, and each build in a terminal, that has threads.
  MALLOC_ARENA_MAX: '1',
  // Each network drive that is away holds a thread or two, and Node has only four for all files.
  UV_THREADPOOL_SIZE: '16',
};

export function setOwnVariables(version: string): void {
  Object.assign(process.env, ownVariables(version));
}

/**
 * The environment for a program that outlives the app or serves the person: an editor, a browser, a terminal, the app
 * itself when it starts again. With our variables, the hooks in an editor would take themselves for the app and stay silent.
 */
export function environmentForOthers(): NodeJS.ProcessEnv {
  const env = { ...process.env };
  // So launchd tells a program which of its jobs it is, and us that we were started at login.
  delete env.XPC_SERVICE_NAME;
  for (const name of Object.keys({ ...ownVariables(''), ...NODE_VARIABLES })) delete env[name];
  return env;
}
