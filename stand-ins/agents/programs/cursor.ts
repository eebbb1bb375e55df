/*
 * Answers a command line as Cursor's editor would: with a version text of three lines, or with the
 * commands of `CursorExtensions`, run on the `.cursor` folder.
 */
import { AgentHome } from '../agent-home.ts';
import { AGENT_VERSIONS } from '../agent-versions.ts';
import { CursorExtensions } from '../plugins/cursor-extensions.ts';
import { type Commands, runCommand } from '../run-command.ts';

export function run(args: string[]): Promise<void> {
  return runCommand(AgentHome.at('.cursor'), cursorCommands(), args);
}

export function cursorCommands(): Commands {
  const version = () => [AGENT_VERSIONS.cursor, '0'.repeat(40), 'x64'].join('\n');
  return { '--version': version, ...new CursorExtensions(AgentHome.at('.cursor')).commands() };
}
