/** One row for each agent, and the preview that opens under it. */
import type { ItemScope, SkipReason } from '@tarrowind/shared/app-records/agent-files.ts';
import type {
  FerylPreferences,
  FerylView,
  MemorySyncHostRow,
  MemorySyncRow,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import type { HostPreview, PreviewItem } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { FERYL_HOST_ORDER, memoryHosts, type PreviewHost, type SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import { ferylDeliveryCopy, ferylStatusCopy } from './host-status.ts';
import { CLEAR_PICK, INCLUDE, LEAVE_OUT } from './picks.ts';
import { type BadgeModel, ferylFormatBytes, ferylHostLabel, ferylPlural, joinParts, waitsForInclude } from './words.ts';

/**
 * Partial, because a preview need not exist for each agent. A missing entry reads as undefined,
 * and the row is then built from the report alone.
 */
export type Previews = Partial<Record<SyncedHost, HostPreview>>;
export type HostRowModel = ReturnType<typeof ferylHostRowModel>;
export type PreviewModel = ReturnType<typeof ferylPreviewModel>;

/** Claude Code is included from the start and rarely leaves a choice. Cursor has no memory that could be read. */
const FERYL_PREVIEW_HOSTS = memoryHosts.filter((host) => host !== 'claude');
/**
 * These agents carry the experimental badge even when no report has a row for them. For the others
 * the report's own flag decides.
 */
const FERYL_EXPERIMENTAL_HOSTS: readonly SyncedHost[] = ['antigravity', 'windsurf'];

const FERYL_SCOPE_LABELS: Record<ItemScope, string> = {
  in_root: 'In this project',
  suggested: 'Mentions this project',
  unscoped: 'Not tied to a project',
};

/**
 * Shown after the file's path in the preview, so each wording must read well as "path · reason".
 * As a Record over SkipReason, a new reason doesn't compile until it has words here.
 */
const SKIP_LABELS: Record<SkipReason, string> = {
  unreadable: 'couldn’t be read',
  symlink: 'a link, which is never followed',
  too_large: 'too large',
  file_cap: 'too many files',
  host_byte_cap: 'too much text from this agent',
  too_deep: 'too deep in its folder',
  empty: 'empty',
  format_unsupported: 'format not recognised',
  other_root: 'belongs to another project',
  excluded: 'left out',
};

/** All five, whatever the report says. */
export function ferylHostRows({ mode, lastReport }: FerylView, previews: Previews): HostRowModel[] {
  // The order comes from FERYL_HOST_ORDER, not from the report, so the rows keep their places from
  // one sync to the next.
  return FERYL_HOST_ORDER.map((host) => {
    // If a report holds several rows for one agent, the last one counts. Without a report the
    // entry is undefined, and the row says that nothing was reported.
    const entry = lastReport?.hosts.findLast((row) => row.host === host);
    const previewHost = previewHostOf(host, entry, lastReport?.notes ?? []);
    return ferylHostRowModel(host, entry, mode, previews[host], previewHost);
  });
}

/** Of Claude Code's memories, what was left out or waits because it quotes such a text can be shared nowhere else. */
function previewHostOf(host: SyncedHost, entry: MemorySyncHostRow | undefined, notes: MemorySyncRow[]) {
  // The other agents can be previewed with or without a report. Cursor isn't in the list and gets
  // null, and so does Claude Code while it has no entry. Searching the list, rather than returning
  // the host itself, also narrows the type to PreviewHost.
  if (host !== 'claude' || !entry) return FERYL_PREVIEW_HOSTS.find((name) => name === host) ?? null;
  // Both places are asked because the reader can report another status, such as
  // "disabled_with_history", while the flag still says "unscoped".
  const needsPick = entry.reader_status === 'unscoped' || entry.flags.includes('unscoped');
  const waits = notes.some((note) => waitsForInclude(note) && note.hosts.includes(host));
  // One reason is enough: a single skipped item already opens the preview for Claude Code.
  return needsPick || waits || entry.items.skipped > 0 ? host : null;
}

function ferylHostRowModel(
  host: SyncedHost,
  entry: MemorySyncHostRow | undefined,
  mode: FerylView['mode'],
  preview: HostPreview | undefined,
  previewHost: PreviewHost | null,
) {
  const status = ferylStatusCopy(host, entry?.status, ferylHistoryGroups(entry, preview));
  // On a paid plan the reported delivery status is replaced, so the badge reads "Task-relevant
  // context" whatever the entry says. The report's own delivery sentence still joins the hints
  // below.
  const delivery = ferylDeliveryCopy(mode === 'paid' ? { status: 'paid_no_index' } : entry?.delivery);
  const included = entry?.included ?? false;
  const experimental: BadgeModel[] =
    entry?.experimental || FERYL_EXPERIMENTAL_HOSTS.includes(host)
      ? [{ label: host === 'windsurf' ? 'Experimental · coming' : 'Experimental', tone: 'info' }]
      : [];
  const notIncluded = previewHost ? 'Not included — preview first' : 'Not included';
  // The hints go from the status to the delivery to the report's sentence, which stays last. A
  // note that repeats the status label is dropped; the label has no full stop at its end, so the
  // note's is cut before the two are compared.
  return {
    host,
    label: ferylHostLabel(host),
    // "Search only" may be both the status and the delivery.
    badges: [...experimental, status, ...(delivery.label === status.label ? [] : [delivery])],
    hints: [status.hint, delivery.hint, entry?.delivery?.sentence].filter((hint) => hint !== undefined),
    nudge: status.nudge,
    line: host === 'cursor' ? '' : joinParts(entry ? ferylItemsLine(entry) : null, included ? 'Included' : notIncluded),
    notes: entry?.notes.filter((note) => note.replace(/\.$/, '') !== status.label) ?? [],
    previewHost,
    previewLabel: included ? 'Preview' : 'Preview and include',
    cursorImport: host === 'cursor',
  };
}

/**
 * The preview's count comes first, then a number found in the notes, then the items found, then 0.
 * With 1 in the preview, 2 in a note and 4 found, the answer is 1; without the preview it is 2,
 * and without the note too it is 4.
 */
function ferylHistoryGroups(entry: MemorySyncHostRow | undefined, preview: HostPreview | undefined): number {
  // Takes the first match over all notes. The pattern stops before the plural "s", so it fits "1
  // earlier memory group" as well as "2 earlier memory groups".
  const noted = /(\d+) earlier memory group/.exec(entry?.notes.join('\n') ?? '')?.[1];
  return preview?.counts.historyGroups ?? Number(noted ?? entry?.items.found ?? 0);
}

/**
 * Found and synced are told even at 0. The other counts appear only above 0, so a plain row stays
 * short.
 */
function ferylItemsLine({ items }: MemorySyncHostRow): string {
  return joinParts(
    `${items.found} found`,
    `${items.synced} synced`,
    items.over_cap > 0 && `${items.over_cap} over the cap`,
    items.skipped > 0 && `${items.skipped} skipped`,
    items.suppressed > 0 && `${items.suppressed} forgotten`,
  );
}

export function ferylPreviewModel(preview: HostPreview, prefs: FerylPreferences | null) {
  const { host, included, skipped } = preview;
  const label = ferylHostLabel(host);
  // No report entry is passed, because the preview brings its own count of earlier groups.
  const status = ferylStatusCopy(host, preview.status, ferylHistoryGroups(undefined, preview));
  const experimental: BadgeModel[] = preview.experimental ? [{ label: 'Experimental', tone: 'info' }] : [];
  // Here, "waiting" only means that there are memories. Whether those of an included agent are synced, its row says.
  const isToldByRow = included && preview.status === 'waiting';
  // Without preferences, Codex's includeGlobal is false rather than undefined, since undefined
  // means that the choice doesn't exist for this agent.
  return {
    host,
    title: `Preview: ${label}`,
    badges: isToldByRow ? experimental : [status, ...experimental],
    hint: status.hint,
    notes: preview.notes,
    included,
    includeLabel: `${included ? 'Stop including' : 'Include'} ${label}`,
    /** Undefined for an agent without a global memory. */
    includeGlobal: host === 'codex' ? prefs?.hosts.codex.includeGlobal === true : undefined,
    skippedLine: `${ferylPlural(skipped.length, 'file')} skipped (unsafe or unrecognised)`,
    skipped: skipped.map(({ displayPath, reason }) => joinParts(displayPath, SKIP_LABELS[reason])),
    items: preview.items.map((item) => previewRow(item, included)),
  };
}

function previewRow(item: PreviewItem, hostIncluded: boolean) {
  // An item from outside the project keeps the warning tone until it is picked with "include";
  // leaving it out doesn't clear the tone.
  const needsPick = item.scope !== 'in_root' && item.pick !== 'include';
  const badges: BadgeModel[] = [
    { label: FERYL_SCOPE_LABELS[item.scope], tone: needsPick ? 'warn' : 'muted' },
    { label: stateLine(item, hostIncluded), tone: 'muted' },
  ];
  // The action that matches the present pick gives its place to "Clear pick", so there are two
  // buttons either way. An item that was left out offers "Include" and "Clear pick".
  return {
    itemKey: item.item_key,
    title: item.title,
    displayPath: item.displayPath,
    excerpt: item.excerpt,
    badges,
    line: joinParts(
      ferylFormatBytes(item.bytes),
      item.redactions > 0 && `${ferylPlural(item.redactions, 'secret')} redacted`,
    ),
    actions: [INCLUDE, LEAVE_OUT].map((action) => (action.pick === item.pick ? CLEAR_PICK : action)),
  };
}

/**
 * The order of the checks is the order of precedence: likeness to a left-out text beats a pick, a
 * pick beats the scope, and only an unpicked item of this project depends on whether its agent is
 * included. An unscoped item picked with "include" therefore reads "Included".
 */
function stateLine({ pick, scope, reworded }: PreviewItem, hostIncluded: boolean): string {
  if (reworded) return 'Left out — much like a text you left out';
  if (pick) return pick === 'exclude' ? 'Left out' : 'Included';
  if (scope !== 'in_root') return 'Pick to include — not tied to this project';
  return hostIncluded ? 'Syncs' : 'Syncs once you include this agent';
}
