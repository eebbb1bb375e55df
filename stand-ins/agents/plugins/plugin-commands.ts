import type { Commands } from '../run-command.ts';
import type { PluginManager } from './plugin-manager.ts';

/** Those of the agent's own plugin manager, and the one that starts a session with what is installed. */
export function pluginCommands(plugins: PluginManager): Commands {
  const session = async (args: string[]) => (await import('./session.ts')).runSession(plugins, args);
  return { ...plugins.commands(), 'stand-in-session': session };
}
