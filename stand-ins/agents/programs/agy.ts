/*
 * Puts together the command table of `agy`, its version and its plugin commands, and `run` passes
 * that with the agent's home to `runCommand`.
 */
import { AgentHome } from '../agent-home.ts';
import { AGENT_VERSIONS } from '../agent-versions.ts';
import { AgyPlugins } from '../plugins/agy-plugins.ts';
import { type Commands, runCommand } from '../run-command.ts';

const agyHome = () => AgentHome.at('.gemini/antigravity-cli');

export function run(args: string[]): Promise<void> {
  return runCommand(agyHome(), agyCommands(), args);
}

export function agyCommands(): Commands {
  return { '--version': () => `agy ${AGENT_VERSIONS.agy}`, ...new AgyPlugins(agyHome()).commands() };
}
