import { homedir } from 'node:os';
import { join } from 'node:path';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';

const KINDS = [...codingAgentIds, 'windsurf', 'vscode', 'tarrowind'] as const;

/** One agent product on this computer. */
export interface AgentHost {
  kind: (typeof KINDS)[number];
  /** Its configuration folder. */
  home: string;
  homeDir(): string;
  plansDir(): string;
}

/** The product that this process runs for, as its environment says. */
export function currentAgentHost(): AgentHost {
  const named = process.env.VEXTAL_HOST ?? (process.env.CURSOR_AGENT ? 'cursor' : undefined);
  return agentHost(KINDS.find((known) => known === named) ?? 'claude-code');
}

export function agentHost(kind: AgentHost['kind']): AgentHost {
  const home = kind === 'claude-code' ? join(homedir(), '.claude') : userConfigPath();
  return { kind, home, homeDir: () => home, plansDir: () => join(home, 'plans') };
}
