/** The agents' programs. Where one answers otherwise than the real program of that version, it is wrong. */
import { AgentHome } from './agent-home.ts';
import { AgyPlugins } from './plugins/agy-plugins.ts';
import { ClaudePlugins } from './plugins/claude-plugins.ts';
import { CodexPlugins } from './plugins/codex-plugins.ts';
import { CursorExtensions } from './plugins/cursor-extensions.ts';
import type { PluginManager } from './plugins/plugin-manager.ts';
import { type Commands, runCommand } from './run-command.ts';
import { claudeSessionCommands, codexSessionCommands, cursorSessionCommands } from './sessions/commands.ts';

export const AGENT_VERSIONS = { claude: '2.1.358', codex: '0.177.3', cursor: '2.4.21', agy: '1.2.0' };

/**
 * The folder is worked out at each call, so a variable that is set later in the same process still
 * counts. An empty variable counts as none.
 */
const claudeHome = () => AgentHome.at('.claude', 'CLAUDE_CONFIG_DIR');
const codexHome = () => AgentHome.at('.codex', 'CODEX_HOME');

function runClaude(args: string[]): Promise<void> {
  return runCommand(claudeHome(), claudeCommands(), args);
}

/**
 * Builds the table without running anything. Where two parts share a command's name, the one
 * spread later wins.
 */
export function claudeCommands(): Commands {
  const home = claudeHome();
  const version = () => `${AGENT_VERSIONS.claude} (Claude Code)`;
  return { '--version': version, ...pluginCommands(new ClaudePlugins(home)), ...claudeSessionCommands(home) };
}

function runCodex(args: string[]): Promise<void> {
  return runCommand(codexHome(), codexCommands(), args);
}

export function codexCommands(): Commands {
  const home = codexHome();
  const version = () => `codex-cli ${AGENT_VERSIONS.codex}`;
  return { '--version': version, ...pluginCommands(new CodexPlugins(home)), ...codexSessionCommands(home) };
}

function runCursor(args: string[]): Promise<void> {
  return runCommand(AgentHome.at('.cursor'), cursorCommands(), args);
}

/** Cursor's agent is a program apart from its editor, with the same folder. */
function runCursorAgent(args: string[]): Promise<void> {
  const home = AgentHome.at('.cursor');
  // The version is a fixed text of its own and does not follow the editor's entry in
  // `AGENT_VERSIONS`.
  return runCommand(home, { '--version': () => '2026.09.18-0000000', ...cursorSessionCommands(home) }, args);
}

export function cursorCommands(): Commands {
  // Answers three lines: the version, forty zeros and the architecture, which is `x64` whatever
  // the computer is.
  const version = () => [AGENT_VERSIONS.cursor, '0'.repeat(40), 'x64'].join('\n');
  return { '--version': version, ...new CursorExtensions(AgentHome.at('.cursor')).commands() };
}

/**
 * No variable moves this folder, only another home: for `/home/me` it is
 * `/home/me/.gemini/antigravity-cli`.
 */
const agyHome = () => AgentHome.at('.gemini/antigravity-cli');

function runAgy(args: string[]): Promise<void> {
  return runCommand(agyHome(), agyCommands(), args);
}

export function agyCommands(): Commands {
  return { '--version': () => `agy ${AGENT_VERSIONS.agy}`, ...new AgyPlugins(agyHome()).commands() };
}

/** By their names in `bin`. */
export const AGENTS: Record<string, (args: string[]) => Promise<void>> = {
  claude: runClaude,
  codex: runCodex,
  cursor: runCursor,
  'cursor-agent': runCursorAgent,
  agy: runAgy,
};

/**
 * Adds the session command to a manager's own commands. It comes last, so it would replace one of
 * the same name.
 */
function pluginCommands(plugins: PluginManager) {
  // The session's module is imported when the command runs, so building the table does not itself
  // load it.
  const session = async (args: string[]) => (await import('./plugins/session.ts')).runSession(plugins, args);
  return { ...plugins.commands(), 'stand-in-session': session };
}
