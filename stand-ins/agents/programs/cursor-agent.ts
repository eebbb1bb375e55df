/** Cursor's agent is a program apart from its editor, with the same folder. */
import { AgentHome } from '../agent-home.ts';
import { runCommand } from '../run-command.ts';
import { cursorSessionCommands } from '../sessions/commands.ts';

export function run(args: string[]): Promise<void> {
  const home = AgentHome.at('.cursor');
  return runCommand(home, { '--version': () => '2026.09.18-0000000', ...cursorSessionCommands(home) }, args);
}
