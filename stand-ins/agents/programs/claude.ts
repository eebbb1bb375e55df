/*
 * Joins the version, plugin and session commands of `claude` into one table, which `run` passes to
 * `runCommand`.
 */
import { AgentHome } from '../agent-home.ts';
import { AGENT_VERSIONS } from '../agent-versions.ts';
import { ClaudePlugins } from '../plugins/claude-plugins.ts';
import { pluginCommands } from '../plugins/plugin-commands.ts';
import { type Commands, runCommand } from '../run-command.ts';
import { claudeSessionCommands } from '../sessions/commands.ts';

const claudeHome = () => AgentHome.at('.claude', 'CLAUDE_CONFIG_DIR');

export function run(args: string[]): Promise<void> {
  return runCommand(claudeHome(), claudeCommands(), args);
}

/**
 * Plugins and sessions share one home. On equal command names, the part spread last would win.
 */
export function claudeCommands(): Commands {
  const home = claudeHome();
  const version = () => `${AGENT_VERSIONS.claude} (Claude Code)`;
  return { '--version': version, ...pluginCommands(new ClaudePlugins(home)), ...claudeSessionCommands(home) };
}
