/** The variables that are for this process alone. What a person works in must start without them. */
import { IS_TARROWIND_ENV } from '../control-socket/protocol.ts';

const ownVariables = (version: string) => ({
  VEXTAL_HOST: 'tarrowind',
  [IS_TARROWIND_ENV]: '1',
  VEXTAL_AGENT_VERSION: version,
});

/** The launcher sets it to save memory. It would slow down each editor, and each build in a terminal, that has threads. */
const OF_LAUNCHER = 'MALLOC_ARENA_MAX';

export function setOwnVariables(version: string): void {
  Object.assign(process.env, ownVariables(version));
}

/**
 * The environment for a program that outlives the app or serves the person: an editor, a browser, a terminal, the app
 * itself when it starts again. With our variables, the hooks in an editor would take themselves for the app and stay silent.
 */
export function environmentForOthers(): NodeJS.ProcessEnv {
  const env = { ...process.env };
  for (const name of [...Object.keys(ownVariables('')), OF_LAUNCHER]) delete env[name];
  return env;
}
