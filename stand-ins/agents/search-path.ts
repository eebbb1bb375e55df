import { delimiter, dirname, join } from 'node:path';
import { searchPathName } from '@tarrowind/shared/processes/search-path.ts';

/** The folder of the stand-in agents' programs. */
export const AGENTS_FOLDER = join(import.meta.dirname, 'bin');

/** What those programs start, for a Node that is given the agent's name first. */
export const AGENT_SCRIPT = join(import.meta.dirname, 'run-agent.js');

/** An environment on whose search path the stand-ins come first, and then this Node, which their first line asks for. */
export function withStandInAgents(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const name = searchPathName(env);
  return { ...env, [name]: [AGENTS_FOLDER, dirname(process.execPath), env[name]].filter(Boolean).join(delimiter) };
}
