/** A conversation's recent activity, cut to what the phone shows. */
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { DetailEntry } from './entries/entry.ts';
import type { Activity } from './read-activity.ts';

const LEVELS = { compact: { count: 12, length: 200 }, full: { count: 50, length: 1000 } };
const MAX_STEP_LENGTH = 200;

export type DetailLevel = keyof typeof LEVELS;

export interface TaskDetail {
  level: DetailLevel;
  entries: Pick<DetailEntry, 'at' | 'kind' | 'text'>[];
  /** Counted over all entries that were read, not only those that are sent. */
  rollup: { turns: number; files: number; commands: number; last_step: string | null };
  summary: string | null;
  generated_at: string;
}

export function composeTaskDetail(
  { entries, working }: Activity,
  level: DetailLevel,
  summary: string | null,
  now: number,
): TaskDetail {
  const { count, length } = LEVELS[level];
  const lastStep = working ? entries.findLast(({ kind }) => kind === 'tool') : undefined;
  return {
    level,
    entries: entries.slice(-count).map(({ at, kind, text }) => ({ at, kind, text: firstUnits(text, length) })),
    rollup: {
      turns: entries.filter(({ kind }) => kind === 'you').length,
      files: new Set(entries.flatMap(({ file }) => file ?? [])).size,
      commands: entries.filter(({ command }) => command).length,
      last_step: lastStep ? firstUnits(lastStep.text, MAX_STEP_LENGTH) : null,
    },
    summary,
    generated_at: new Date(now).toISOString(),
  };
}

/** Stays the same while the conversation does. */
export function fingerprintOf(entries: DetailEntry[]): string {
  const ends = entries.slice(-6).map(({ kind, text, at }) => `${kind}:${text.length}:${at ?? ''}`);
  return [entries.length, ...ends].join('|');
}
