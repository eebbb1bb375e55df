/** The variables by which this process knows itself for the app. What a person works in must start without them. */
import { IS_TARROWIND_ENV } from '../control-socket/protocol.ts';

const ownVariables = (version: string) => ({
  VEXTAL_HOST: 'tarrowind',
  [IS_TARROWIND_ENV]: '1',
  VEXTAL_AGENT_VERSION: version,
});

export function setOwnVariables(version: string): void {
  Object.assign(process.env, ownVariables(version));
}

/**
 * The environment for a program that outlives the app or serves the person: an editor, a browser, a terminal, the app
 * itself when it starts again. With our variables, the hooks in an editor would take themselves for the app and stay silent.
 */
export function environmentForOthers(): NodeJS.ProcessEnv {
  const env = { ...process.env };
  for (const name of Object.keys(ownVariables(''))) delete env[name];
  return env;
}
