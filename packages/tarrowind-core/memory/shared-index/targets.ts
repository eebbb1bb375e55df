/** The forms in which the agents read the index. They go by these markers and headers, so each character counts. */
import type { SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { END_MARKER, START_MARKER } from '@tarrowind/shared/memory-section/managed-section.ts';

export const OWNED_MARKER = '<!-- vextal:shared-memory:owned v1 -->';

export type IndexTarget = 'agents_md' | SyncedHost;

export interface IndexBudget {
  /** Of the whole wrapped text, in UTF-8. */
  maxBytes: number;
  maxNotes: number;
}

const CURSOR_HEADER = ['---', 'description: Vextal shared memory (generated, hints only)', 'alwaysApply: true', '---'];
const ALWAYS_ON_HEADER = ['---', 'trigger: always_on', '---'];

/** Keeps a rule file out of npm's packages. As a `.gitignore`, it also hides both from Git. */
const IGNORE_LINES = [`# ${OWNED_MARKER}`, 'vextal-shared-memory.*', '.gitignore'];
export const IGNORE_FILE_TEXT = `${IGNORE_LINES.join('\n')}\n`;

/** Every line but the index in a file that is wholly ours. */
export const OWNED_FILE_LINES = new Set([...CURSOR_HEADER, ...ALWAYS_ON_HEADER, OWNED_MARKER, ...IGNORE_LINES]);

export function indexBudget(target: IndexTarget): IndexBudget {
  return target === 'claude' ? { maxBytes: 8192, maxNotes: 80 } : { maxBytes: 4096, maxNotes: 40 };
}

export function wrapIndexForTarget(target: IndexTarget, body: string): string {
  switch (target) {
    case 'agents_md':
    case 'codex':
      return `${START_MARKER}\n${body}${END_MARKER}`;
    case 'cursor':
      return [...CURSOR_HEADER, OWNED_MARKER, body].join('\n');
    case 'windsurf':
    case 'antigravity':
      return [...ALWAYS_ON_HEADER, OWNED_MARKER, body].join('\n');
    case 'claude':
      return `${OWNED_MARKER}\n${body}`;
  }
}
