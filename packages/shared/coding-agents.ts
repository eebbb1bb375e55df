/**
 * The coding agents that the app installs its plugin in, by name and in the order in which they are always listed.
 * What only one part of the app knows of them, such as a program's arguments or folders, stays with that part.
 */
export const codingAgentNames = {
  'claude-code': 'Claude Code',
  codex: 'Codex',
  cursor: 'Cursor',
  antigravity: 'Antigravity',
} as const;

export const codingAgentIds = Object.keys(codingAgentNames) as readonly (keyof typeof codingAgentNames)[];

/** Those whose command line can run a task, in the order in which they are offered for one. */
export const codingCliIds = ['codex', 'claude-code', 'cursor'] as const satisfies typeof codingAgentIds;

/** The program of each that runs a task, as a person calls it in a terminal. */
export const codingCliPrograms = {
  codex: 'codex',
  'claude-code': 'claude',
  cursor: 'cursor-agent',
} as const satisfies Record<(typeof codingCliIds)[number], string>;
