/**
 * The agents with memories, in the order in which they are always listed. Each list names only whom it lacks: so a new
 * agent is in all of them, and the type check names the tables that lack it.
 */

/** The names that the service accepts on notes and suppressions. */
export const syncHostNames = ['claude', 'codex', 'cursor', 'antigravity', 'windsurf', 'devin'] as const;
export type MemoryHost = (typeof syncHostNames)[number];

/** They are given the shared memories, and have a row on the screen. Devin Desktop has that of "windsurf", its older name. */
export const FERYL_HOST_ORDER = syncHostNames.filter((host) => host !== 'devin');
export type SyncedHost = (typeof FERYL_HOST_ORDER)[number];

/** Their own memories are read: only these can be previewed, included and watched. Cursor has none that could be read. */
export const memoryHosts = FERYL_HOST_ORDER.filter((host) => host !== 'cursor');
export type PreviewHost = (typeof memoryHosts)[number];

/** They load skills: two more, of whose memories nothing is known. */
export const FERYL_SKILL_HOSTS = [...FERYL_HOST_ORDER, 'copilot', 'gemini_cli'] as const;
export type SkillHost = (typeof FERYL_SKILL_HOSTS)[number];
