import type { ForgetReason, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { SuppressionRow } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { rowOf } from '../../../windows/copy/row-of.ts';
import { ferylHostLabel, ferylHostsLine, ferylRowBadges, isOverCap, joinParts } from './words.ts';

export interface NoteAction {
  label: string;
  /** Null shares a note again that the user archived. */
  reason: ForgetReason | null;
  deleteDocument?: true;
  /** What the user must confirm first. */
  confirm?: { title: string; detail: string };
}

const REASON_LABELS = { forget: 'Forgotten', stop_sharing: 'Not shared', archive: 'Archived', delete: 'Deleted' };

/** Without those over the cap, which have a card of their own. */
export function ferylNoteRows(notes: readonly MemorySyncRow[]) {
  return notes.filter((note) => !isOverCap(note)).map(ferylNoteRowModel);
}

function ferylNoteRowModel(row: MemorySyncRow) {
  const named = `"${row.title || 'this note'}"`;
  const actions: NoteAction[] = [
    {
      label: 'Forget',
      reason: 'forget',
      confirm: {
        title: `Forget ${named}?`,
        detail: "It is archived in Vextal, leaves the index, and won't be imported again unless its source changes.",
      },
    },
    { label: 'Stop sharing', reason: 'stop_sharing' },
    row.reason === 'archived_in_vextal'
      ? { label: 'Include again', reason: null }
      : { label: 'Archive', reason: 'archive' },
    {
      label: 'Delete',
      reason: 'delete',
      deleteDocument: true,
      confirm: {
        title: `Delete ${named} and its history in Vextal?`,
        detail: "Your agents' own files are not touched.",
      },
    },
  ];
  return {
    key: row.key,
    title: row.title || 'Untitled',
    line: joinParts(ferylHostsLine(row.hosts), row.sources_total > 1 && `${row.sources_total} sources`),
    badges: ferylRowBadges(row),
    actions,
  };
}

/** One row for each text, since "Remove" shares it again wherever it was forgotten. */
export function ferylSuppressionRows(suppressions: readonly SuppressionRow[]) {
  const texts = Map.groupBy(suppressions, ({ project_id, content_hash }) => `${project_id} ${content_hash}`);
  return [...texts.values()].flatMap((sources) => {
    const [first] = sources;
    if (!first) return [];
    const hosts = new Set(sources.map(({ host }) => ferylHostLabel(host)));
    const line = joinParts(rowOf(REASON_LABELS, first.reason) ?? 'Forgotten', [...hosts].join(', '));
    return [{ id: first.id, line, name: titleIn(sources) ?? pathIn(sources) ?? first.item_key }];
  });
}

/** The key has the words of the title, as far as they are in Latin letters. */
function titleIn(sources: readonly SuppressionRow[]): string | undefined {
  const slugs = sources.map(({ note_key }) => note_key?.replace(/-[0-9a-f]{8}$/, ''));
  return slugs.find((slug) => slug && !/\buntitled\b/.test(slug))?.replaceAll('-', ' ');
}

/** The service knows a source by its path, not by its key. */
function pathIn(sources: readonly SuppressionRow[]): string | undefined {
  return sources.map(({ item_key }) => /^web:\w+:(.+)$/.exec(item_key)?.[1]).find(Boolean);
}
