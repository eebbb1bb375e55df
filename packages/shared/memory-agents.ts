import { codingAgentNames } from './coding-agents.ts';

interface MemoryAgent {
  name: string;
  /** Its own memories are read, so the person can preview and include them. */
  isRead: boolean;
  /** It is given the shared memories, and has a row of its own on the screen. */
  isServed: boolean;
  isExperimental?: true;
}

/**
 * The agents whose memories the service knows, in the order in which they are always listed. How an agent's files are
 * read and written stands in `memory`; the type check names what a new one needs there.
 */
export const memoryAgents = {
  claude: { name: codingAgentNames['claude-code'], isRead: true, isServed: true },
  codex: { name: codingAgentNames.codex, isRead: true, isServed: true },
  cursor: { name: codingAgentNames.cursor, isRead: false, isServed: true },
  antigravity: { name: codingAgentNames.antigravity, isRead: true, isServed: true, isExperimental: true },
  windsurf: { name: 'Devin Desktop (Windsurf)', isRead: true, isServed: true, isExperimental: true },
  devin: { name: 'Devin Desktop', isRead: false, isServed: false },
} as const satisfies Record<string, MemoryAgent>;

type Those<Trait extends Partial<MemoryAgent>> = {
  [Host in MemoryHost]: (typeof memoryAgents)[Host] extends Trait ? Host : never;
}[MemoryHost];

export type MemoryHost = keyof typeof memoryAgents;
export type PreviewHost = Those<{ isRead: true }>;
export type SyncedHost = Those<{ isServed: true }>;

/** The names that the service accepts on notes and suppressions. */
export const syncHostNames = Object.keys(memoryAgents) as readonly MemoryHost[];
/** Only these can be previewed, included and watched. */
export const memoryHosts = syncHostNames.filter((host): host is PreviewHost => memoryAgents[host].isRead);
export const syncedHosts = syncHostNames.filter((host): host is SyncedHost => memoryAgents[host].isServed);

/** The agents that load skills: two more, of whose memories nothing is known. */
export const skillHosts = [...syncedHosts, 'copilot', 'gemini_cli'] as const;
export type SkillHost = (typeof skillHosts)[number];
