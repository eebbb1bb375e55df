/** All that the app ever tells the plugin manager of Claude Code or Codex to change. */
import type { IntegrationPlanStep } from '@tarrowind/shared/app-records/integrations.ts';
import type { AgentProgram } from '../hosts/integration-session.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';

/**
 * `args` holds neither the executable nor its prefix; `commandStep` adds both.
 */
export interface PluginCommand {
  args: readonly string[];
  description: string;
}

const ACTIVATE = 'Activate Vextal through the agent plugin manager';
const UNREGISTER = 'Replace the verified Vextal marketplace registration; preserve the previous release';
/**
 * Spread into the commands of Claude Code alone; those of Codex take no scope.
 */
const USER_SCOPE = ['--scope', 'user'];

/**
 * The marketplace is `vextal-ai` in Claude Code but `vextal` in Codex, and the part after the `@`
 * must match it. Codex installs and updates by the same arguments, so the two can't be told apart
 * by a step's command. `satisfies` demands an entry for each host, yet keeps the literal types.
 */
export const NATIVE_COMMANDS = {
  'claude-code': {
    unregister: { args: ['plugin', 'marketplace', 'remove', 'vextal-ai', ...USER_SCOPE], description: UNREGISTER },
    install: { args: ['plugin', 'install', 'vextal@vextal-ai', ...USER_SCOPE], description: ACTIVATE },
    update: { args: ['plugin', 'update', 'vextal@vextal-ai', ...USER_SCOPE], description: ACTIVATE },
    uninstall: {
      args: ['plugin', 'uninstall', 'vextal@vextal-ai', ...USER_SCOPE, '--keep-data'],
      description:
        'Archive the exact Vextal plugin tree, then remove it from Claude Code while preserving its host data and shared Vextal state',
    },
  },
  codex: {
    unregister: { args: ['plugin', 'marketplace', 'remove', 'vextal'], description: UNREGISTER },
    install: { args: ['plugin', 'add', 'vextal@vextal'], description: ACTIVATE },
    update: { args: ['plugin', 'add', 'vextal@vextal'], description: ACTIVATE },
    uninstall: {
      args: ['plugin', 'remove', 'vextal@vextal', '--json'],
      description:
        'Archive the exact Vextal plugin tree, then remove it from Codex while preserving its marketplace and shared Vextal state',
    },
  },
} as const satisfies Record<MarketplaceHostId, Record<string, PluginCommand>>;

/**
 * For a release at `/r`, Claude Code gets `plugin marketplace add /r --scope user`, and Codex the
 * same up to the path. The path stays a single argument, even with spaces in it.
 */
export function registerCommand(hostId: MarketplaceHostId, release: string): PluginCommand {
  return {
    args: ['plugin', 'marketplace', 'add', release, ...(hostId === 'claude-code' ? USER_SCOPE : [])],
    description: 'Register the verified local Vextal marketplace',
  };
}

/**
 * The prefix has to come before the arguments, as it belongs to how the program is started. The
 * step gets no `kind`, which is how `perform` comes to run it as a command. `mayFail` builds its
 * step here too, so that the two can be compared.
 */
export function commandStep(program: AgentProgram, { args, description }: PluginCommand): IntegrationPlanStep {
  return { executable: program.executable, args: [...program.commandPrefix, ...args], description };
}
