/** Where a held-back text is gone, a new one that shares its words is the same one, reworded. */
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import {
  isQuotedIn,
  marksIn,
  marksOf,
  marksOfHeadings,
  REWORDED,
  shareKept,
  shareTaken,
  shareTogether,
} from '../../consolidation/rewording.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, sharesItsFile } from '../../host-files/item-keys.ts';
import { KeptValues } from '../../host-files/kept-values.ts';
import { tellApart } from '../../store/held-texts.ts';
import { type HeldText, lastSourceHash } from '../../store/state.ts';
import { documentSources } from '../document-metadata.ts';
import { textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import type { Here, LaterWording } from './held-places.ts';

type Marks = ReadonlySet<string>;

interface HeldMarks {
  /** The hash of the text, or of the later wording that is gone now: that may have been changed back. */
  speaksFor: string;
  /** What the decision was about. */
  of: string;
  files: readonly string[];
  /** Those in which it stood until now. */
  justLeft: readonly string[];
  words: Marks;
}

interface LostText {
  kind: string;
  words: Marks;
}

const marks = new KeptValues<Marks>();
const headingMarks = new KeptValues<Marks>();

/** As the state keeps it of all that a pass has found. */
export function knownTextOf(contentHash: string): string {
  return contentHash.slice(0, 12);
}

/** @param gone the hashes of the held texts that left a place */
export async function findLaterWordings(run: Run, here: Here, gone: ReadonlySet<string>): Promise<LaterWording[]> {
  const { heldTexts } = run.state;
  const isFromElsewhere = (hash: string) => {
    const { of, left_out } = heldTexts[hash] as HeldText;
    return !left_out && heldTexts[of]?.elsewhere === true;
  };
  const others = here.items.filter(({ content_hash }) => !heldTexts[content_hash]);
  // Where one has moved, a like text may be what became of it, and the old one a copy.
  const moved = Object.entries(heldTexts).flatMap(([hash, held]) => (here.hasLeftAFile(hash, held) ? hash : []));
  const alike = await findAlike(run, here, others, gone.union(new Set(moved)));
  // A file is the same memory whatever it says now, unless that memory has gone to another file, or was only like one
  // that was forgotten elsewhere.
  const found = new Set(
    alike.flatMap(({ item, earlier }) => (sharesItsFile(item.item_key) ? [item] : [item, earlier])),
  );
  const rewritten = others.flatMap((item): LaterWording[] => {
    const earlier = here.stoodAt.get(item.item_key);
    const isSame = earlier && gone.has(earlier) && !sharesItsFile(item.item_key) && !isFromElsewhere(earlier);
    return isSame && !found.has(item) && !found.has(earlier) ? [{ item, earlier }] : [];
  });
  return [...alike, ...rewritten];
}

async function findAlike(
  run: Run,
  here: Here,
  items: readonly HostItem[],
  departed: ReadonlySet<string>,
): Promise<LaterWording[]> {
  const known = new Set(run.state.knownTexts);
  const stoodHere = (hash: string) => known.has(knownTextOf(hash));
  const { heldTexts } = run.state;
  const departedOf = new Map([...departed].map((hash) => [heldTexts[hash]?.of, hash]));
  const held = Object.entries(heldTexts).map(([hash, { of, item_keys, trace }]): HeldMarks => {
    const speaksFor = (item_keys.length === 0 && departedOf.get(of)) || hash;
    // A pass in another checkout may have missed it since this one's last pass found it.
    const stoodUntilNow = here.copiesOf(hash).length === 0 && stoodHere(hash);
    const leftKeys = departed.has(hash) ? item_keys.filter((key) => stoodUntilNow || !key.endsWith('#')) : [];
    return { speaksFor, of, files: item_keys.map(fileOf), justLeft: leftKeys.map(fileOf), words: marksIn(trace) };
  });
  if (held.length === 0) return [];
  const [own, shared] = [ownTexts(run, stoodHere), sharedTexts(run)];
  // A text that shares its file may only have moved down there, and left its key to the next.
  const replacedBy = ({ item_key }: HostItem) => {
    const earlier = here.stoodAt.get(item_key);
    return earlier && (departed.has(earlier) || !sharesItsFile(item_key)) ? earlier : undefined;
  };
  // To a pass in another checkout it would be new, and what became of the held text.
  const noteOther = (item: HostItem) => {
    const alike = held.filter((one) => likeness(one, item, wordsOf(item)) >= REWORDED);
    const decisions = alike.map(({ of }) => of);
    if (alike.length > 0) tellApart(run.state, item, decisions);
  };
  let lost: LostText[] | undefined;
  const found: LaterWording[] = [];
  for (const item of items) {
    await restWhenDue();
    if (own.has(item.content_hash)) {
      noteOther(item);
      continue;
    }
    const replaced = replacedBy(item);
    const isNew = replaced || !stoodHere(item.content_hash);
    const isShared = shared.has(item.content_hash);
    if (isShared && !isNew) continue;
    const words = wordsOf(item);
    const others = run.state.toldApart[item.content_hash]?.from ?? [];
    const candidates = held.filter(({ of }) => !others.includes(of));
    // Of wordings that are equally alike, the one that stood there is the earlier one, or else one that has gone.
    const nearness = (earlier: string) => (earlier === replaced ? 2 : Number(departed.has(earlier)));
    const [best] = candidates
      .map((one) => ({ earlier: one.speaksFor, share: likeness(one, item, words), near: nearness(one.speaksFor) }))
      // What is shared already may have come from another checkout, unless the held text has gone from this one.
      .filter(({ earlier, near }) => !isShared || (near > 0 && stoodHere(earlier)))
      // A text that still stands has a copy only in what says the very same, such as under another heading.
      .filter(({ share, near }) => share >= (isNew && near > 0 ? REWORDED : 1))
      .sort((a, b) => b.share - a.share || b.near - a.near);
    // It may rather be a shared text of its kind that was reworded.
    if (best) lost ??= await lostTexts(run, here, stoodHere);
    const isHeld = best && !lost?.some((one) => one.kind === item.kind && shareKept(one.words, words) > best.share);
    // Which skills it has, the service need not tell. In a new checkout one may be as shared as before, and only like a
    // memory of another.
    const isUnsure = isHeld && item.kind === 'skill' && !stoodHere(best.earlier) && !wasSkill(heldTexts[best.earlier]);
    const isWanted = run.state.items[item.item_key] === 'include';
    if (isHeld && !isUnsure) found.push({ item, earlier: best.earlier });
    else if (!isWanted && (isUnsure || quotes(run, candidates, item, words))) run.quoting.add(item.content_hash);
    else if (!isNew) noteOther(item);
  }
  return found;
}

/**
 * In another file a few common words prove nothing: there both texts must consist of the same words. So must one of more
 * than twice as many words in the same file, unless the held text has just left that and may have grown. Then one passage
 * still has its words, while in an unrelated text they lie apart.
 */
function likeness(held: HeldMarks, { item_key, body }: HostItem, words: Marks): number {
  const kept = shareKept(held.words, words);
  if (kept < REWORDED) return kept;
  const taken = shareTaken(held.words, words);
  const isLong = taken < kept / 2;
  const isSamePlace = sharesItsFile(item_key) && (isLong ? held.justLeft : held.files).includes(fileOf(item_key));
  if (!isSamePlace) return Math.min(kept, taken);
  return isLong ? shareTogether(held.words, body) : kept;
}

function wordsOf({ content_hash, body }: HostItem): Marks {
  return marks.getOrMake(content_hash, () => marksOf(body));
}

function wasSkill(held: HeldText | undefined): boolean {
  return held?.item_keys.some((itemKey) => itemKey.includes(':skill:')) === true;
}

/** Unless its document said so before. */
function quotes({ state, documents }: Run, held: readonly HeldMarks[], item: HostItem, words: Marks): boolean {
  const { kind, item_key, content_hash, title, body } = item;
  const text = titled(title, body);
  const headings = headingMarks.getOrMake(`${content_hash} ${title}`, () => marksOfHeadings(text));
  const hasAll = (earlier: Marks) => earlier.values().every((mark) => words.has(mark) || headings.has(mark));
  const quoted = held.filter((one) => hasAll(one.words) && isQuotedIn(text, one.words));
  if (quoted.length === 0) return false;
  const key = kind === 'skill' ? undefined : state.keys[kind][item_key];
  const document = documents.get(state.docs[kind][key ?? '']?.document_id);
  const told = document ? titled(document.title, document.content) : '';
  return !quoted.every((one) => isQuotedIn(told, one.words));
}

function titled(title: string, text: string): string {
  return `# ${title}\n${text}`;
}

/** The hashes of what was shared from here, or again. A skill that comes back may be a copy of one left out since. */
function ownTexts(run: Run, stoodHere: (hash: string) => boolean): Set<string> {
  const { skill, ...others } = run.state.docs;
  const noted = Object.values(others).flatMap((table) => Object.values(table).map(lastSourceHash));
  const skills = Object.values(skill).map(lastSourceHash).filter(stoodHere);
  return textsSharedAgain(run).union(new Set([...noted, ...skills]));
}

/** The hashes of all that the service has already. */
function sharedTexts({ documents }: Run): Set<string> {
  const live = (['memory', 'plan', 'skill'] as const).flatMap((kind) => documents.all(kind));
  const ofSources = live.flatMap(documentSources).flatMap(({ c }) => c ?? []);
  const ofDocuments = live.flatMap(({ textHash, recordedHash }) => [textHash, recordedHash]);
  return new Set([...ofDocuments, ...ofSources]);
}

/** The words of the texts that were shared from here and have just gone. */
function lostTexts({ documents, state }: Run, here: Here, stoodHere: (hash: string) => boolean): Promise<LostText[]> {
  const records = Object.values(state.docs).flatMap((table) => Object.values(table));
  const lost = records.flatMap((record) => {
    const document = documents.get(record.document_id);
    const source = lastSourceHash(record);
    const hasLeft = stoodHere(source) && here.copiesOf(source).length === 0;
    return document && hasLeft && !state.heldTexts[source] && !state.heldTexts[document.textHash] ? document : [];
  });
  return mapWithRests(lost, ({ kind, textHash, content }) => ({
    kind,
    words: marks.getOrMake(textHash, () => marksOf(content)),
  }));
}
