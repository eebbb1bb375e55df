import { delimiter, dirname, join } from 'node:path';

/** The folder of the stand-in agents' programs. */
export const AGENTS_FOLDER = join(import.meta.dirname, 'bin');

/** What those programs start, for a Node that is given the agent's name first. */
export const AGENT_SCRIPT = join(import.meta.dirname, 'run-agent.js');

/** A `PATH` on which the stand-ins come first, and then this Node, which their first line asks for. */
export function withStandInAgents(path = ''): string {
  return [AGENTS_FOLDER, dirname(process.execPath), path].filter(Boolean).join(delimiter);
}
