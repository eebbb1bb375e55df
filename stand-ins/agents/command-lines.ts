/** The programs in `bin`. Where one answers otherwise than the real program of that version, it is wrong. */
import { AgentHome } from './agent-home.ts';
import { ClaudePlugins } from './plugins/claude-plugins.ts';
import { CodexPlugins } from './plugins/codex-plugins.ts';
import { CursorExtensions } from './plugins/cursor-extensions.ts';
import type { PluginManager } from './plugins/plugin-manager.ts';
import { runCommand } from './run-command.ts';

export const AGENT_VERSIONS = { claude: '2.1.358', codex: '0.177.3', cursor: '2.4.21' };

export function runClaude(args: string[]): Promise<void> {
  const home = AgentHome.at('.claude', 'CLAUDE_CONFIG_DIR');
  const version = () => `${AGENT_VERSIONS.claude} (Claude Code)`;
  return runCommand(home, { '--version': version, ...pluginCommands(new ClaudePlugins(home)) }, args);
}

export function runCodex(args: string[]): Promise<void> {
  const home = AgentHome.at('.codex', 'CODEX_HOME');
  const version = () => `codex-cli ${AGENT_VERSIONS.codex}`;
  return runCommand(home, { '--version': version, ...pluginCommands(new CodexPlugins(home)) }, args);
}

export function runCursor(args: string[]): Promise<void> {
  const home = AgentHome.at('.cursor');
  const version = () => [AGENT_VERSIONS.cursor, '0'.repeat(40), process.arch].join('\n');
  return runCommand(home, { '--version': version, ...new CursorExtensions(home).commands() }, args);
}

function pluginCommands(plugins: PluginManager) {
  const session = async (args: string[]) => (await import('./plugins/session.ts')).runSession(plugins.atWork(), args);
  return { ...plugins.commands(), 'stand-in-session': session };
}
