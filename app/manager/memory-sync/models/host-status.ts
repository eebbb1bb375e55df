/** The words for where one agent's memory stands, and for how shared memory reaches that agent. */
import type { HostDeliveryStatus, HostSyncStatus } from '@tarrowind/shared/app-records/memory-sync.ts';
import { type BadgeModel, ferylPlural } from './words.ts';

/**
 * Hint and nudge are left undefined when there is nothing to add, and the agent's row filters out
 * undefined hints.
 */
export interface StatusCopy extends BadgeModel {
  hint?: string;
  nudge?: string;
}

/**
 * The words for any agent that has none of its own in OWN_WORDS, so they speak of "this agent" or
 * "your agent" and name none. As a Record over HostSyncStatus, a new status doesn't compile until
 * it has copy here.
 */
const FERYL_STATUS_COPY: Record<HostSyncStatus, StatusCopy> = {
  no_memories_yet: { label: 'No memories yet', tone: 'muted' },
  disabled: { label: 'Memories are off', tone: 'warn', hint: 'Turn them on, or add a note.' },
  disabled_with_history: {
    label: 'Off · earlier memories found',
    tone: 'warn',
    hint: 'Include imports them read-only. Turn memories on to keep new ones coming.',
  },
  format_unsupported: {
    label: 'Format not recognised',
    tone: 'warn',
    hint: "Nothing was read. Vextal skips files it can't parse safely.",
  },
  unscoped: {
    label: 'Needs a pick',
    tone: 'warn',
    hint: "These memories aren't tied to this project. Preview them and pick which to include.",
  },
  shadowed_by_override: {
    label: 'Project instructions are overriding shared memory',
    tone: 'warn',
    hint: 'This project’s instructions prevent automatic memory sharing. Your agent can still search your memories.',
  },
  search_only: {
    label: 'Search only',
    tone: 'muted',
    hint: 'Automatic memory sharing is off. Your agent can still search your memories.',
  },
  waiting: { label: 'Waiting to sync', tone: 'muted' },
  quota_files: {
    label: 'Note limit reached',
    tone: 'warn',
    hint: 'New notes are paused. Search, export and delivery still work.',
  },
  quota_writes: {
    label: 'Monthly saves used',
    tone: 'warn',
    hint: 'Uploads are paused until the monthly reset. Search, export and delivery still work.',
  },
  needs_attention: { label: 'Needs attention', tone: 'danger', hint: 'This agent couldn’t sync. Try Sync now.' },
  delivered_next_session: {
    label: 'Ready next session',
    tone: 'info',
    hint: 'Start a new task to use your shared memories.',
  },
  synced: { label: 'Synced', tone: 'ok' },
};

/** By agent and status. */
const OWN_WORDS: Record<string, Partial<StatusCopy>> = {
  'cursor no_memories_yet': {
    label: 'No memories to read',
    hint: 'Cursor has no Memories. Add a note, or sync from Claude and Codex.',
  },
  'codex disabled': { hint: 'Turn Codex memories on, or add a note.' },
  'codex disabled_with_history': {
    hint: 'Include imports them read-only. Nothing new arrives while memories are off.',
    nudge: 'Turn Codex memories on to keep new ones coming',
  },
  'codex shadowed_by_override': {
    hint: 'This project’s instructions prevent automatic memory sharing with Codex. Codex can still search your memories.',
  },
  'codex search_only': { hint: 'Automatic memory sharing is off for Codex. It can still search your memories.' },
  'windsurf no_memories_yet': {
    hint: "No Cascade memories found. Devin Local doesn't keep memories — add a note instead.",
  },
  'claude disabled': { hint: 'Claude Code auto-memory is off. Turn it on, or add a note.' },
};

/** Never "ok": that an index arrived says nothing about the agent's own memory. */
const DELIVERY_COPY: Record<HostDeliveryStatus['status'], StatusCopy> = {
  delivered: { label: 'Memory shared', tone: 'info' },
  search_only: { label: 'Search only', tone: 'muted', hint: 'Your agent can search your memories when needed.' },
  shadowed_by_override: {
    label: 'Automatic sharing is blocked',
    tone: 'warn',
    hint: 'This project’s instructions prevent automatic memory sharing.',
  },
  paid_no_index: {
    label: 'Task-relevant context',
    tone: 'info',
    hint: 'Vextal selects the information each task needs.',
  },
  needs_attention: {
    label: 'Delivery needs attention',
    tone: 'danger',
    hint: 'Vextal couldn’t share memory with this agent. Try syncing again. If this continues, open Help.',
  },
};

/** @param historyGroups how many groups of memories Codex left from before they were turned off */
export function ferylStatusCopy(host: string, status: HostSyncStatus | undefined, historyGroups: number): StatusCopy {
  // The case of an agent without a row in the last report, or before any report exists.
  if (!status) return { label: 'Not reported yet', tone: 'muted' };
  // The agent's own words are spread last and win field by field. For "codex disabled" only the
  // hint changes, while the label "Memories are off" and the warning tone stay. A pair without an
  // entry spreads undefined, which adds nothing. The key must be the agent, one space and the
  // status, exactly as in OWN_WORDS; a misspelt key there goes unnoticed, because the table is
  // typed by plain strings.
  const copy = { ...FERYL_STATUS_COPY[status], ...OWN_WORDS[`${host} ${status}`] };
  // From here on the count matters, and only for Codex. Another agent with this status keeps the
  // general label, and historyGroups is ignored.
  if (host !== 'codex' || status !== 'disabled_with_history') return copy;
  // The agent's row compares the report's notes with this label to avoid saying the same thing
  // twice. With 2 groups it reads "Codex memories are off — 2 earlier memory groups found", which
  // matches such a note once its full stop is cut. If the wording changes here alone, that note
  // shows up beside the badge.
  return { ...copy, label: `Codex memories are off — ${ferylPlural(historyGroups, 'earlier memory group')} found` };
}

/**
 * Takes only the two fields it reads, so the row of a paid plan can pass a bare status without a
 * whole delivery record. Null and undefined both count as not shared yet.
 */
export function ferylDeliveryCopy(delivery?: Pick<HostDeliveryStatus, 'status' | 'fallbackOffer'> | null): StatusCopy {
  if (!delivery) return { label: 'Memory not shared yet', tone: 'muted' };
  // This is the table's own object, not a copy, so callers must not change it. The row compares
  // its label with that of the status and drops the delivery badge when they are equal, as with
  // "Search only".
  const copy = DELIVERY_COPY[delivery.status];
  // The offer counts only while the project's instructions block sharing; with any other status it
  // is ignored.
  if (delivery.status !== 'shadowed_by_override' || !delivery.fallbackOffer) return copy;
  // Only the hint is replaced. The label and the warning tone still say that sharing is blocked.
  return { ...copy, hint: 'Turn off shared project instructions to use this agent’s own memory connection.' };
}
