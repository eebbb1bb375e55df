/**
 * What the user left out or forgot is held back as a text, not as a place: under any key, and reworded. This says anew
 * in every pass which items that means. All that sends or delivers goes by the picks and suppressions that it leaves.
 */
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { marksIn, marksOf, REWORDED, shareKept, shareTaken, traceOf } from '../../consolidation/rewording.ts';
import type { Suppression } from '../../consolidation/suppressions.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, folderOf, sharesItsFile } from '../../host-files/item-keys.ts';
import { KeptValues } from '../../host-files/kept-values.ts';
import { holdText } from '../../store/held-texts.ts';
import { writeProjectChoices } from '../../store/project-choices.ts';
import type { HeldText, MemorySyncState } from '../../store/state.ts';
import { customText, documentSources } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import { followRewordedLines } from './reworded-lines.ts';
import { lastSourceHash } from './standing.ts';

/** An item, and the hash of the held text whose later wording it is. */
type Rewording = [item: HostItem, earlier: string];
type Standing = ReadonlyMap<string, HostItem[]>;

const marks = new KeptValues<ReadonlySet<string>>();

export async function holdBack(run: Run): Promise<void> {
  const { state, suppressions, options, report, lock } = run;
  const before = choicesAbout(state);
  const reads = [...run.memories.values(), ...run.planReads, ...(run.skills ? [run.skills] : [])];
  const items = [...reads.flatMap((read) => read.items), ...(options.extraItems ?? [])];
  const forgotten = Map.groupBy(suppressions ?? [], ({ content_hash }) => content_hash);
  if (suppressions) dropLifted(state, forgotten);

  const standing = Map.groupBy(items, ({ content_hash }) => content_hash);
  followPlaces(state, items, standing, await noteTexts(run, items, standing, forgotten));
  await decide(run, items, forgotten);
  await followRewordedLines(run);
  // At once: if the pass dies, a text may have moved before the next one.
  if (!lock || !report.project_id || choicesAbout(state) === before) return;
  state.choicesRevision += 1;
  await writeProjectChoices(options.home, report.project_id, state, false);
}

function choicesAbout({ items, heldTexts, sharedAgain }: MemorySyncState): string {
  return JSON.stringify([items, heldTexts, sharedAgain]);
}

function dropLifted({ heldTexts }: MemorySyncState, forgotten: ReadonlyMap<string, unknown>): void {
  for (const [hash, { of, left_out }] of Object.entries(heldTexts)) {
    if (!left_out && !forgotten.has(of)) delete heldTexts[hash];
  }
}

/** Notes every text that is held back where it stands. Gives the later wordings of those that are gone. */
async function noteTexts(
  run: Run,
  items: readonly HostItem[],
  standing: Standing,
  forgotten: ReadonlyMap<string, Suppression[]>,
): Promise<Rewording[]> {
  const { state } = run;
  const { heldTexts } = state;
  for (const [hash, text] of run.forgottenElsewhere) {
    if (heldTexts[hash] || standing.has(hash)) continue;
    const files = (forgotten.get(hash) ?? []).map(({ item_key }) => `${fileOf(item_key)}#`);
    heldTexts[hash] = { of: hash, item_keys: [...new Set(files)], trace: traceOf(text) };
  }
  const stoodAt = new Map(
    Object.entries(heldTexts).flatMap(([hash, { item_keys }]) => item_keys.map((key) => [key, hash] as const)),
  );
  const isRead = readFolders(items);
  const isGone = (hash: string) =>
    (heldTexts[hash]?.item_keys.filter(isRead).length ?? 0) > (standing.get(hash)?.length ?? 0);
  const others: HostItem[] = [];
  const changedFiles: Rewording[] = [];
  for (const item of items) {
    await restWhenDue();
    const { item_key, content_hash } = item;
    const held = heldTexts[content_hash];
    const earlier = stoodAt.get(item_key);
    // An earlier version stored the key alone.
    const isLeftOut = state.items[item_key] === 'exclude' && (!earlier || earlier === content_hash);
    if (isLeftOut && !held?.left_out) holdText(state, item, { left_out: true });
    else if (!held && forgotten.has(content_hash)) holdText(state, item);
    else if (!held) others.push(item);
    if (!heldTexts[content_hash] && earlier && !sharesItsFile(item_key) && isGone(earlier))
      changedFiles.push([item, earlier]);
  }
  const rewordings = await findRewordings(run, others, standing, isGone);
  const followed = new Set(rewordings.flat());
  // A file is the same memory whatever it says now, unless that memory has gone to another.
  rewordings.push(...changedFiles.filter((pair) => !pair.some((part) => followed.has(part))));
  for (const [item, earlier] of rewordings) {
    const { of, left_out } = heldTexts[earlier] as HeldText;
    holdText(state, item, { of, ...(left_out && { left_out }) });
  }
  return rewordings.filter(([, earlier]) => isGone(earlier));
}

/** Where a held text is gone, a new one that shares its words is the same one. */
async function findRewordings(
  run: Run,
  items: readonly HostItem[],
  standing: Standing,
  isGone: (hash: string) => boolean,
): Promise<Rewording[]> {
  const held = Object.entries(run.state.heldTexts).map(([hash, { item_keys, trace }]) => {
    const files = new Set(item_keys.map(fileOf));
    return { hash, files, words: marksIn(trace), gone: isGone(hash) };
  });
  // Without the documents nothing tells which texts are new, and nothing is sent.
  if (held.length === 0 || !run.pulled) return [];
  const shared = sharedTexts(run).union(textsSharedAgain(run));
  let lost: ReadonlySet<string>[] | undefined;
  const found: Rewording[] = [];
  for (const item of items) {
    await restWhenDue();
    if (shared.has(item.content_hash)) continue;
    const words = marks.getOrMake(item.content_hash, () => marksOf(item.body));
    const [best] = held
      .map((one) => ({ ...one, share: likeness(one, item, words) }))
      // A text that still stands has a copy only in what says the very same, such as under another heading.
      .filter(({ share, gone }) => share >= (gone ? REWORDED : 1))
      .sort((a, b) => b.share - a.share);
    if (!best) continue;
    // It may rather be a shared text that was reworded.
    lost ??= await lostTexts(run, standing);
    if (!lost.some((earlier) => shareKept(earlier, words) > best.share)) found.push([item, best.hash]);
  }
  return found;
}

/** In another file a few common words prove nothing: there both texts must consist of the same words. */
function likeness(
  held: { files: ReadonlySet<string>; words: ReadonlySet<string> },
  { item_key }: HostItem,
  words: ReadonlySet<string>,
): number {
  const kept = shareKept(held.words, words);
  const stoodHere = sharesItsFile(item_key) && held.files.has(fileOf(item_key));
  return kept < REWORDED || stoodHere ? kept : Math.min(kept, shareTaken(held.words, words));
}

/** The hashes of all that the service has already. */
function sharedTexts({ documents, state }: Run): Set<string> {
  const live = (['memory', 'plan', 'skill'] as const).flatMap((kind) => documents.all(kind));
  const ofSources = live.flatMap(documentSources).flatMap(({ c }) => c ?? []);
  const records = Object.values(state.docs).flatMap((table) => Object.values(table));
  const ofDocuments = live.flatMap(({ textHash, recordedHash }) => [textHash, recordedHash]);
  return new Set([...ofDocuments, ...ofSources, ...records.map(lastSourceHash)]);
}

/** The words of the texts that were shared from here and are gone. */
function lostTexts({ documents, state }: Run, standing: Standing): Promise<ReadonlySet<string>[]> {
  const records = Object.values(state.docs).flatMap((table) => Object.values(table));
  const lost = records.flatMap((record) => {
    const document = documents.get(record.document_id);
    return document && !standing.has(lastSourceHash(record)) && !state.heldTexts[document.textHash] ? document : [];
  });
  return mapWithRests(lost, ({ textHash, content }) => marks.getOrMake(textHash, () => marksOf(content)));
}

/** Another checkout has folders of its own, and says nothing about what stands in this one's. */
function readFolders(items: readonly HostItem[]): (itemKey: string) => boolean {
  let folders: Set<string> | undefined;
  return (itemKey) => {
    folders ??= new Set(items.map(({ item_key }) => folderOf(item_key)));
    return folders.has(folderOf(itemKey));
  };
}

/** Keeps where each held text stands. Its note's key goes with it, and its old place is free for another text. */
function followPlaces(
  { heldTexts, items: picks, keys }: MemorySyncState,
  items: readonly HostItem[],
  standing: Standing,
  rewordings: readonly Rewording[],
): void {
  if (Object.keys(heldTexts).length === 0) return;
  const present = new Set(items.map(({ item_key }) => item_key));
  const isRead = readFolders(items);
  const moves: { table: Record<string, string>; from: string; to: string | undefined; noteKey: string | undefined }[] =
    [];
  for (const [hash, text] of Object.entries(heldTexts)) {
    const here = standing.get(hash) ?? [];
    const hereKeys = here.map(({ item_key }) => item_key);
    const read = text.item_keys.filter(isRead);
    const lost = read.filter((key) => !hereKeys.includes(key));
    const successor = rewordings.find(([, earlier]) => earlier === hash)?.[0];
    const next = (successor ?? here.find(({ item_key }) => !text.item_keys.includes(item_key)))?.item_key;
    const missing = successor ? [] : lost.slice(0, Math.max(0, read.length - here.length));
    for (const from of lost) {
      // A file that is gone may only be on its way to being rewritten.
      if (from === next || (missing.includes(from) && !sharesItsFile(from))) continue;
      if (picks[from] === 'exclude') delete picks[from];
      const table = keys[from.includes(':plan:') ? 'plan' : 'memory'];
      if (next || present.has(from)) moves.push({ table, from, to: next, noteKey: table[from] });
    }
    const left = missing.map((key) => (sharesItsFile(key) ? `${fileOf(key)}#` : key));
    text.item_keys = [...hereKeys, ...left, ...text.item_keys.filter((key) => !isRead(key))];
  }
  for (const { table, from } of moves) delete table[from];
  for (const { table, to, noteKey } of moves) if (to && noteKey) table[to] = noteKey;
}

/** Which documents hold a text that is held back here. What the user wrote into the service themselves is none. */
export function heldDocuments(run: Run): (document: LiveDocument) => boolean {
  const { heldTexts } = run.state;
  const forgotten = new Set(run.suppressions?.map(({ content_hash }) => content_hash));
  const sharedAgain = textsSharedAgain(run);
  return ({ textHash, custom }) => {
    if (customText({ custom }, 'vextal_origin') === 'note') return false;
    const held = heldTexts[textHash];
    return forgotten.has(textHash) || held?.left_out === true || (held !== undefined && !sharedAgain.has(textHash));
  };
}

/** Turns what is known of the texts into picks and suppressions of the items as they are now. */
async function decide(
  run: Run,
  items: readonly HostItem[],
  forgotten: ReadonlyMap<string, Suppression[]>,
): Promise<void> {
  const { suppressions = [] } = run;
  const { heldTexts, items: picks } = run.state;
  const sharedAgain = textsSharedAgain(run);
  const byKey = Map.groupBy(suppressions, ({ item_key }) => item_key);
  for (const { host, item_key, content_hash } of items) {
    await restWhenDue();
    const held = heldTexts[content_hash];
    const isWanted = sharedAgain.has(content_hash);
    if (held?.left_out) picks[item_key] = 'exclude';
    if (!held || isWanted) {
      // The text that was forgotten under this key is known, and this is another.
      for (const own of byKey.get(item_key) ?? []) if (isWanted || heldTexts[own.content_hash]) own.item_key = '';
    } else if (!forgotten.has(content_hash)) {
      const earlier = forgotten.get(held.of) ?? [];
      suppressions.push(...earlier.map((one) => ({ ...one, host, item_key, forgotten_as: one.item_key })));
    }
  }
}
