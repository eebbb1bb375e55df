/** The agents' memories, freed of doubles and in the order in which they get room. */
import type { OverCapEntry, OverCapReport } from '@tarrowind/shared/app-records/agent-files.ts';
import { mapWithRests, sortWithRests } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { fnv1aHex, slugify } from '../host-files/text-identity.ts';
import { type ClusterSummary, compareNewestFirst, keyClusters, summarizeCluster } from './clusters.ts';
import { memorySyncQuotas } from './edition-limits.ts';
import { groupAlikeNotes } from './near-pairs.ts';
import { matchSuppressions, type Suppression, type SuppressionMatch } from './suppressions.ts';

export interface ConsolidatedNote extends ClusterSummary {
  note_key: string;
  path: string;
}

export interface NoteOptions {
  cap?: number;
  /** The note key that earlier passes gave each item key. */
  previousKeys?: Readonly<Record<string, string>>;
  suppressions?: readonly Suppression[];
  /** The items that the user picked to include. */
  includedItemKeys?: Iterable<string>;
  /**
   * Note keys, unlike the item keys above.
   */
  frozenKeys?: Iterable<string>;
}

export interface NoteConsolidation extends Omit<SuppressionMatch, 'kept'> {
  notes: ConsolidatedNote[];
  /** Those beyond the cap. */
  overflow: ConsolidatedNote[];
  /**
   * Null unless there are more notes than the cap.
   */
  overCap: OverCapReport | null;
  /** How many items were folded into another. */
  merged: number;
}

interface RankedNote {
  note: ConsolidatedNote;
  picked: boolean;
  frozen: boolean;
  stored: boolean;
}

/** Takes the items of the kind memory, and passes over the others. */
export async function consolidateNotes(
  items: readonly HostItem[],
  options: NoteOptions = {},
): Promise<NoteConsolidation> {
  const { cap = memorySyncQuotas.files, previousKeys = {}, suppressions = [] } = options;
  const included = new Set(options.includedItemKeys);
  const frozenKeys = new Set(options.frozenKeys);
  const memories = items.filter(({ kind }) => kind === 'memory');
  // Forgotten texts go before the grouping, so that none can join a note, stand for it or count as
  // merged.
  const { kept, suppressed, suggestions } = matchSuppressions(memories, suppressions);

  // The options are passed on so that a group keeps the key it had; `newKey` is used only for a
  // group in which no member has one.
  const clusters = await keyClusters(await groupAlikeNotes(kept), { previousKeys, frozenKeys, newKey });
  // `frozen` looks at the key a group ended up with. If two groups claim the frozen key `Zeta`,
  // the one that becomes `Zeta-2` is not frozen by it.
  const unranked = await mapWithRests(clusters, ({ members, key, stored }) => ({
    note: Object.assign(summarizeCluster(members), { note_key: key, path: `memory/${key}.md` }),
    picked: members.some(({ item_key }) => included.has(item_key)),
    frozen: frozenKeys.has(key),
    stored,
  }));
  const ranked = await sortWithRests(unranked, mostWantedFirst);
  const notes = ranked.map(({ note }) => note);
  return {
    notes: notes.slice(0, cap),
    overflow: notes.slice(cap),
    overCap: notes.length > cap ? await reportOverCap(ranked, cap) : null,
    suppressed,
    suggestions,
    merged: kept.length - notes.length,
  };
}

/**
 * The hash of the item key keeps notes of the same title apart. The title is part of the key too,
 * so after a change of title only `previousKeys` keeps the key as it was.
 */
function newKey({ title, item_key }: HostItem): string {
  return `${slugify(title, 40)}-${fnv1aHex(item_key)}`;
}

/**
 * Lower comes first, and the first reason that holds decides: a note both picked and frozen counts
 * as picked.
 */
function priority({ picked, frozen, note }: RankedNote): number {
  if (picked) return 0;
  if (frozen) return 1;
  return note.agents_disagree ? 2 : 3;
}

/**
 * Each line matters only when all before it are equal, so a new note that is disputed goes before
 * a stored one that is not. Note keys are distinct, so the last line settles every tie and the
 * order does not depend on how the items were read.
 */
function mostWantedFirst(a: RankedNote, b: RankedNote): number {
  return (
    priority(a) - priority(b) ||
    Number(b.stored) - Number(a.stored) ||
    b.note.vextal_hosts.length - a.note.vextal_hosts.length ||
    compareNewestFirst(a.note.updated_at, b.note.updated_at) ||
    compareTexts(a.note.title, b.note.title) ||
    compareTexts(a.note.note_key, b.note.note_key)
  );
}

/**
 * Needs the ranked order, for it cuts at the same place as the lists of notes. Picked notes are
 * counted, not picked items: two picked items in one note count once.
 */
async function reportOverCap(ranked: RankedNote[], cap: number): Promise<OverCapReport> {
  const entries = await mapWithRests(ranked, ({ note, picked }): OverCapEntry => {
    const { note_key, title, vextal_hosts, sources_total, item_keys } = note;
    return { key: note_key, title, vextal_hosts, sources_total, item_keys, picked };
  });
  const picked = entries.filter((entry) => entry.picked).length;
  const [fits, overflow] = [entries.slice(0, cap), entries.slice(cap)];
  return { cap, total: entries.length, fits, overflow, picked, overPicked: picked > cap };
}
