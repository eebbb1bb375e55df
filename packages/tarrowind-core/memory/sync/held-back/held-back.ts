/**
 * What the user left out or forgot is held back as a text, not as a place. Each pass that knows the documents says anew
 * which items that means; all that sends or delivers goes by the picks and suppressions that it leaves. What was left out
 * is so on this computer, in each checkout of the project, and what was forgotten on every computer, while the service
 * lists it.
 *
 * | What happens to a held-back text              | What holds then                                                     |
 * | --------------------------------------------- | ------------------------------------------------------------------- |
 * | It moves, or is renamed or copied             | Held back there too, also in another checkout                       |
 * | A line or group is reworded, grows or is cut  | Held back while it or the new text has half of the other's words    |
 * | A file of its own is rewritten                | Held back, whatever it says, unless its text is in another file now |
 * | It is reworded and moved at once              | Held back if each wording has half of the other's words             |
 * | It is deleted, and comes back reworded        | Held back, but not at more than twice its length                    |
 * | It is deleted, and an unlike text comes       | Shared                                                              |
 * | Its file goes, its line in the index stays    | That line is held back with it                                      |
 * | It moves, and a like text comes at once       | Held back: either may be what became of it                          |
 * | A like text comes while it stays in place     | Shared: that is another one                                         |
 * | A long text has its words here and there      | Shared                                                              |
 * | It is merged into another text, or quoted     | That waits until it is gone from there, or the user includes it     |
 * | A skill in a new checkout is like it          | That waits there until the user includes it: it may be shared       |
 * | Another computer shares its new wording first | Neither sent from here, nor listed for the other agents here        |
 * | It was forgotten on another computer          | Held back here too, and reworded if a document tells what it said   |
 * | It had changed here before we heard of that   | That is held back until the user has answered whether they want it  |
 * | Only it is left out of what was one note      | The others stay shared, in every checkout                           |
 * | Its folder belongs to another project by now  | Held back there too, until the user includes it there               |
 * | The user shares it again                      | Shared, with its earlier wordings, but none that still stands       |
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { traceOf } from '../../consolidation/rewording.ts';
import { matchSuppressions, type Suppression } from '../../consolidation/suppressions.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf } from '../../host-files/item-keys.ts';
import { dropOldWordings, holdText } from '../../store/held-texts.ts';
import { writeProjectChoices } from '../../store/project-choices.ts';
import { type HeldText, lastSourceHash, type MemorySyncState } from '../../store/state.ts';
import { customText } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { textsAccepted, textsSharedAgain } from '../questions.ts';
import { itemsRead, type Run } from '../run-record.ts';
import { knownTextOf, sharedTexts } from './earlier-texts.ts';
import { followPlaces, Here } from './held-places.ts';
import { findLaterWordings } from './later-wordings.ts';
import { followRewordedLines } from './reworded-lines.ts';
import { widenSuppressions } from './web-suppressions.ts';

const WAITS: readonly string[] = ['waiting', 'settling', 'quota_writes', 'error'];

/** By content hash. */
type Forgotten = ReadonlyMap<string, Suppression[]>;

export async function holdBack(run: Run): Promise<void> {
  const { state, suppressions } = run;
  const { heldTexts } = state;
  const before = choicesOf(state);
  const forgotten = Map.groupBy(suppressions ?? [], ({ content_hash }) => content_hash);
  if (suppressions && run.pulled) dropLifted(run, forgotten);

  const here = new Here(run);
  noteForgottenElsewhere(run, here, forgotten);
  const gone = new Set(Object.keys(heldTexts).filter((hash) => here.misses(hash, heldTexts[hash] as HeldText)));
  await noteTexts(run, here, forgotten);
  // A pass without the documents sends and delivers nothing, and could not tell which texts are new.
  if (run.pulled) await followTexts(run, here, gone, forgotten);
  if (run.suppressions?.length) holdAsked(run, run.suppressions, here);
  // What was held back while the folder belonged to another project is new to this one.
  const hasMoved = state.lastReport && state.lastReport.project_id !== run.report.project_id;
  if (hasMoved || choicesOf(state) !== before) await storeChoices(run);
}

/** Finds what became of the held texts, and turns that into picks and suppressions. */
async function followTexts(run: Run, here: Here, gone: ReadonlySet<string>, forgotten: Forgotten): Promise<void> {
  const { state } = run;
  const { heldTexts } = state;
  const rewordings = await findLaterWordings(run, here, gone);
  for (const { item, earlier } of rewordings) {
    const { of, left_out } = heldTexts[earlier] as HeldText;
    holdText(state, item, { of, ...(left_out && { left_out }) });
  }
  // Only now, for what was said of a text may hold for what has taken its place.
  dropReplaced(state, here);
  const ofGone = rewordings.filter(({ earlier }) => gone.has(earlier));
  followPlaces(state, here, ofGone);
  dropOldWordings(heldTexts);
  await holdItems(run, here, forgotten);
  await followRewordedLines(run);
}

/** What has changed since it was forgotten is held back too, until the user has said whether they want it. */
function holdAsked(run: Run, suppressions: readonly Suppression[], here: Here): void {
  const { state, pulled } = run;
  const sharedAgain = textsSharedAgain(run);
  const items = here.items.filter(({ content_hash }) => !sharedAgain.has(content_hash));
  run.suppressions = widenSuppressions(suppressions, items, state);
  if (!pulled) return;
  const byKey = new Map(items.map((item) => [item.item_key, item]));
  for (const { item_key, suppressed_hashes } of matchSuppressions(items, run.suppressions).suggestions) {
    const item = byKey.get(item_key) as HostItem;
    const isJudged = item.content_hash in state.heldTexts || item.content_hash in state.undecided;
    if (!isJudged) holdText(state, item, { of: suppressed_hashes[0] as string });
  }
}

/**
 * All but those that wait to be sent: what a held text is replaced by may come before that one goes, unless it is wanted
 * beside that. A pass without the service's side has judged none.
 */
export function noteKnownTexts(run: Run): void {
  if (!run.pulled || !run.suppressions) return;
  const { notes, plans, skills } = run.report;
  const waits = ({ state }: { state: string }) => WAITS.includes(state);
  const waiting = new Set([
    ...[...notes, ...plans].filter(waits).flatMap(({ item_keys }) => item_keys),
    ...skills.filter(waits).flatMap(({ copies }) => copies.map(({ item_key }) => item_key)),
  ]);
  const { sharedAgain, toldApart, undecided } = run.state;
  const isKnown = ({ item_key, content_hash: hash }: HostItem) =>
    !waiting.has(item_key) || hash in sharedAgain || hash in toldApart || hash in undecided;
  const texts = itemsRead(run).flatMap((item) => (isKnown(item) ? knownTextOf(item.content_hash) : []));
  run.state.knownTexts = [...new Set(texts)];
}

function choicesOf({ items, heldTexts, sharedAgain, toldApart, undecided }: MemorySyncState): string {
  return JSON.stringify([items, heldTexts, sharedAgain, toldApart, undecided]);
}

/** At once: if the pass dies, a text may have moved before the next one. */
async function storeChoices({ state, options, report, lock }: Run): Promise<void> {
  if (!lock || !report.project_id) return;
  state.choicesRevision += 1;
  await writeProjectChoices(options.home, report.project_id, state, false);
}

/**
 * What was forgotten is held back only while the service lists it. If that ended with a "yes" to one wording, any other
 * that stands is left out, unless it is shared: the user was not asked about it, and would not be any more.
 */
function dropLifted(run: Run, forgotten: Forgotten): void {
  const { heldTexts, sharedAgain } = run.state;
  const notLeftOut = Object.entries(heldTexts).filter(([, { left_out }]) => !left_out);
  if (notLeftOut.length === 0) return;
  const accepted = textsAccepted(run);
  // An answer stays on the list. What it was about may have been forgotten since, and that was lifted by itself.
  const rewordings = [...accepted].filter((hash) => heldTexts[hash]?.of !== hash);
  const answered = new Set(rewordings.map((hash) => heldTexts[hash]?.of));
  const shared = sharedTexts(run);
  for (const [hash, held] of notLeftOut) {
    // The next project of the folder lists no answers of this one.
    if (accepted.has(hash) && !forgotten.has(hash)) sharedAgain[hash] ??= held.item_keys;
    if (forgotten.has(held.of)) continue;
    const isOpen = answered.has(held.of) && !accepted.has(hash) && !shared.has(hash);
    if (isOpen && held.item_keys.length > 0) held.left_out = true;
    else delete heldTexts[hash];
  }
}

/**
 * What has taken the place of a text that is wanted may be left out in turn, and that text with it. Codex keeps the
 * memories of all checkouts in one file: one that has never stood in this checkout is not gone.
 */
function dropReplaced({ sharedAgain, toldApart, undecided, knownTexts }: MemorySyncState, here: Here): void {
  const known = new Set(knownTexts);
  const isGone = (hash: string, item_keys: string[]) =>
    here.copiesOf(hash).length === 0 &&
    item_keys.some((key) => here.covers(key) && (!key.startsWith('codex:memory:') || known.has(knownTextOf(hash))));
  for (const [hash, item_keys] of Object.entries(sharedAgain)) if (isGone(hash, item_keys)) delete sharedAgain[hash];
  for (const table of [toldApart, undecided])
    for (const [hash, { item_keys }] of Object.entries(table)) if (isGone(hash, item_keys)) delete table[hash];
}

/** Another wording of it may stand here, so it counts as one that stood in the same files and is gone. */
function noteForgottenElsewhere({ state, forgottenElsewhere }: Run, here: Here, forgotten: Forgotten): void {
  for (const [hash, text] of forgottenElsewhere) {
    if (state.heldTexts[hash] || here.copiesOf(hash).length > 0) continue;
    const files = (forgotten.get(hash) ?? []).map(({ item_key }) => `${fileOf(item_key)}#`);
    state.heldTexts[hash] = { of: hash, elsewhere: true, item_keys: [...new Set(files)], trace: traceOf(text) };
  }
}

/** Notes the texts that were left out or forgotten since the last pass, or by an earlier version. */
async function noteTexts(run: Run, here: Here, forgotten: Forgotten): Promise<void> {
  const { state } = run;
  const { items, stoodAt } = here;
  const { heldTexts, items: picks } = state;
  const sharedAgain = textsSharedAgain(run);
  const known = new Set(state.knownTexts);
  const files = heldFiles(state, here, forgotten, known);
  for (const item of items) {
    await restWhenDue();
    const { item_key, content_hash, linked_key } = item;
    // An earlier version stored the key alone. Where the text is known, the key says nothing about another.
    const isLeftOut = picks[item_key] === 'exclude' && (stoodAt.get(item_key) ?? content_hash) === content_hash;
    const held = heldTexts[content_hash];
    if (isLeftOut && !held?.left_out) holdText(state, item, { left_out: true });
    else if (forgotten.has(content_hash) && (held?.elsewhere || !held)) holdText(state, item);

    // A line of Claude Code's index still tells of its file when somebody has deleted or renamed that.
    const linked = files.get(linked_key?.toLowerCase() ?? '');
    if (!linked || heldTexts[content_hash]) continue;
    const ofFile = heldTexts[linked.text] ?? { of: linked.text, item_keys: [] };
    if (picks[item_key] === 'include' || sharedAgain.has(content_hash)) {
      // That link says nothing more, or the line would be held back again once it is reworded.
      ofFile.item_keys = ofFile.item_keys.map((key) => (key === linked.key ? `${key}#` : key));
    } else if (!known.has(knownTextOf(content_hash))) {
      holdText(state, item, ofFile);
    }
  }
}

/** By their keys in lower case, since a link need not have the capitals of its file. */
function heldFiles({ keys, docs }: MemorySyncState, here: Here, forgotten: Forgotten, known: ReadonlySet<string>) {
  // What was forgotten elsewhere may be gone from here before a pass hears of that.
  const unheard = Object.entries(keys.memory).flatMap(([itemKey, key]) => {
    const record = docs.memory[key];
    const text = record ? lastSourceHash(record) : '';
    const hasJustGone = known.has(knownTextOf(text)) && here.copiesOf(text).length === 0;
    return forgotten.has(text) && hasJustGone ? [[itemKey, text] as const] : [];
  });
  return new Map([...unheard, ...here.stoodAt].map(([key, text]) => [key.toLowerCase(), { key, text }]));
}

/** Turns what is known of the texts into picks and suppressions of the items as they are now. */
async function holdItems(run: Run, { items }: Here, forgotten: Forgotten): Promise<void> {
  const { suppressions = [] } = run;
  const { heldTexts, items: picks } = run.state;
  const sharedAgain = textsSharedAgain(run);
  const byKey = Map.groupBy(suppressions, ({ item_key }) => item_key);
  const replaced: Suppression[] = [];
  for (const { host, item_key, content_hash } of items) {
    await restWhenDue();
    const held = heldTexts[content_hash];
    const isWanted = sharedAgain.has(content_hash);
    if (held?.left_out) picks[item_key] = 'exclude';
    if (!held || isWanted) {
      // The text that was forgotten under this key is known, and this is another.
      const own = byKey.get(item_key) ?? [];
      replaced.push(...own.filter((one) => isWanted || heldTexts[one.content_hash]));
    } else if (!forgotten.has(content_hash)) {
      const earlier = forgotten.get(held.of) ?? [];
      suppressions.push(...earlier.map((one) => ({ ...one, host, item_key, forgotten_as: one.item_key })));
    }
  }
  // Only now, for the question about a later wording names the key that the service knows.
  for (const one of replaced) one.item_key = '';
}

/**
 * Which documents hold a text that is held back here, or stand for one: the user may have edited the text on the service,
 * but the title still tells. What they wrote there themselves is none.
 */
export function heldDocuments(run: Run): (document: LiveDocument) => boolean {
  const { heldTexts } = run.state;
  const forgotten = new Set(run.suppressions?.map(({ content_hash }) => content_hash));
  const sharedAgain = textsSharedAgain(run);
  const isHeld = (hash: string) =>
    forgotten.has(hash) || heldTexts[hash]?.left_out === true || (hash in heldTexts && !sharedAgain.has(hash));
  return ({ textHash, recordedHash, custom }) =>
    customText({ custom }, 'vextal_origin') !== 'note' && (isHeld(textHash) || isHeld(recordedHash));
}
