/*
 * Builds the command table of `codex` from its version, plugin and session commands, and `run`
 * carries out the given arguments with it.
 */
import { AgentHome } from '../agent-home.ts';
import { AGENT_VERSIONS } from '../agent-versions.ts';
import { CodexPlugins } from '../plugins/codex-plugins.ts';
import { pluginCommands } from '../plugins/plugin-commands.ts';
import { type Commands, runCommand } from '../run-command.ts';
import { codexSessionCommands } from '../sessions/commands.ts';

const codexHome = () => AgentHome.at('.codex', 'CODEX_HOME');

export function run(args: string[]): Promise<void> {
  return runCommand(codexHome(), codexCommands(), args);
}

/**
 * Both groups of commands get the same home object, so they work on one folder.
 */
export function codexCommands(): Commands {
  const home = codexHome();
  const version = () => `codex-cli ${AGENT_VERSIONS.codex}`;
  return { '--version': version, ...pluginCommands(new CodexPlugins(home)), ...codexSessionCommands(home) };
}
