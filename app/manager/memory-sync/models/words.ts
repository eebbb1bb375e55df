/** The vocabulary that all cards share: agents' names, counts, sizes, times and badges. */
import type { MemorySyncRow, MemorySyncSkillRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import type { MemoryHost, SkillHost } from '@tarrowind/shared/memory-agents.ts';
import { rowOf } from '../../../windows/copy/row-of.ts';
import type { Tone } from '../../../windows/look/tone.ts';

/** The tone "ok" is only for what is synced. */
export interface BadgeModel {
  label: string;
  tone: Tone;
}

/**
 * The Record type makes a host without a label a compile error. "agents" is a folder that several
 * agents share, not an agent.
 */
const FERYL_HOST_LABELS: Record<MemoryHost | SkillHost | 'agents', string> = {
  claude: codingAgentNames['claude-code'],
  codex: codingAgentNames.codex,
  cursor: codingAgentNames.cursor,
  antigravity: codingAgentNames.antigravity,
  windsurf: 'Devin Desktop (Windsurf)',
  devin: 'Devin Desktop',
  copilot: 'Copilot / VS Code',
  gemini_cli: 'Gemini CLI',
  agents: 'Shared .agents folder',
};

/**
 * Serves notes, plans and skills alike. "frozen" is null because ferylRowBadges adds its own badge
 * for it; a skill in that state shows none.
 */
const FERYL_ROW_BADGES: Record<MemorySyncSkillRow['state'], BadgeModel | null> = {
  synced: { label: 'Synced', tone: 'ok' },
  created: { label: 'Added', tone: 'ok' },
  updated: { label: 'Updated', tone: 'ok' },
  provenance: { label: 'Synced', tone: 'ok' },
  frozen: null,
  waiting: { label: 'Waiting', tone: 'muted' },
  settling: { label: 'Settling', tone: 'info' },
  quota_files: { label: 'Note limit reached', tone: 'warn' },
  quota_writes: { label: 'Monthly saves used', tone: 'warn' },
  too_large: { label: 'Too large', tone: 'warn' },
  conflict: { label: 'Changed elsewhere', tone: 'warn' },
  error: { label: 'Error', tone: 'danger' },
  archived: { label: 'Archived', tone: 'muted' },
  excluded: { label: 'Left out', tone: 'muted' },
};

/**
 * The frozen flag and the state are separate, so a row that is frozen and "synced" gets both
 * badges. stateBadge comes last and may give null, which the filter removes.
 */
export function ferylRowBadges(row: MemorySyncRow): BadgeModel[] {
  const badges: (BadgeModel | null)[] = [
    row.frozen || row.state === 'frozen' ? { label: 'Frozen · your edit', tone: 'info' } : null,
    row.agents_disagree ? { label: 'Agents disagree', tone: 'warn' } : null,
    stateBadge(row),
  ];
  return badges.filter((badge) => badge !== null);
}

/**
 * The order matters. A row over the cap is also in state quota_files, so the table alone would
 * call it "Note limit reached"; likewise a row that waits for the user would show its plain state.
 */
export function stateBadge(row: MemorySyncRow | MemorySyncSkillRow): BadgeModel | null {
  if (isOverCap(row)) return { label: 'Over the cap', tone: 'warn' };
  if (waitsForInclude(row)) return { label: 'Waiting · has text you left out or forgot', tone: 'warn' };
  return FERYL_ROW_BADGES[row.state];
}

/**
 * Both fields are needed: quota_files with another reason is an ordinary row and stays in
 * ferylNoteRows.
 */
export function isOverCap({ state, reason }: MemorySyncRow | MemorySyncSkillRow): boolean {
  return state === 'quota_files' && reason === 'over_cap';
}

/** It has a text in it that was left out or forgotten, so only the user can say whether it is shared. */
export function waitsForInclude({ reason }: MemorySyncRow | MemorySyncSkillRow): boolean {
  return reason === 'quotes_held_back';
}

export function ferylHostLabel(host: string): string {
  // A host that is not in the table shows its own id. The parentheses are required, since
  // JavaScript does not allow ?? and || to be mixed without them.
  return rowOf(FERYL_HOST_LABELS, host) ?? (host || 'Unknown agent');
}

export function ferylHostsLine(hosts: readonly string[]): string {
  // A row without hosts has no agent as its source, so it is described as added in Vextal.
  return hosts.length > 0 ? `Synced from ${hosts.map(ferylHostLabel).join(', ')}` : 'Added in Vextal';
}

/** The parts that are there, as one line. */
export function joinParts(...parts: (string | false | null)[]): string {
  // Drops false, null and empty parts, which lets callers write `count > 1 && text` without
  // leaving a stray separator.
  return parts.filter(Boolean).join(' · ');
}

export function ferylPlural(count: number, one: string, many = `${one}s`): string {
  return `${count} ${count === 1 ? one : many}`;
}

export function ferylUtf8Bytes(text: string): number {
  // The limits are in bytes, and a string's length counts UTF-16 units: "é" has length 1 but takes
  // 2 bytes.
  return new TextEncoder().encode(text).length;
}

export function ferylFormatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const kib = bytes / 1024;
  // One decimal below 10 KiB and none from there on: 1,536 bytes gives "1.5 KiB", 16,384 gives "16
  // KiB".
  return `${kib >= 10 ? Math.round(kib) : Math.round(kib * 10) / 10} KiB`;
}

export function ferylRelativeTime(time: string, now: number): string {
  // A time ahead of this clock counts as zero seconds and reads "just now". Math.max passes NaN
  // on, so a time that can't be parsed reaches the check below.
  const seconds = Math.round(Math.max(0, now - Date.parse(time)) / 1000);
  if (Number.isNaN(seconds)) return 'never';
  if (seconds < 60) return 'just now';
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes} min ago`;
  // Each unit is rounded from the rounded one before it, so 59.5 minutes becomes 60 and reads "1 h
  // ago", and 23.5 hours reads "1 day ago".
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours} h ago` : `${ferylPlural(Math.round(hours / 24), 'day')} ago`;
}
