/**
 * What the user left out or forgot is held back as a text, not as a place. Each pass that knows the documents decides anew
 * what becomes of every text (`fate.ts`). All that sends or delivers goes by the picks and suppressions that follow.
 *
 * | A text                                                               | Then                                |
 * | -------------------------------------------------------------------- | ----------------------------------- |
 * | Was left out or forgotten                                            | Is held back, wherever it stands    |
 * | Is in the file of such a text, which has no other                    | Is held back, whatever it says      |
 * | Is the index's line on that file, which is gone                      | Is held back                        |
 * | Says much the same as one that has just gone                         | Is held back                        |
 * | Was here or in Vextal before, or is as much like such a text         | Is shared, though it is like one    |
 * | Is like one in another way, or has one in it                         | Waits until the user includes it    |
 *
 * What was left out is so on this computer, in each checkout and in the folder's next project; what was forgotten on
 * every computer, while the service lists it. What the user shares again is shared, with its earlier wordings.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { traceOf } from '../../consolidation/rewording.ts';
import { matchSuppressions, type Suppression } from '../../consolidation/suppressions.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, sharesItsFile } from '../../host-files/item-keys.ts';
import { dropOldWordings, holdText } from '../../store/held-texts.ts';
import { writeProjectChoices } from '../../store/project-choices.ts';
import { type HeldText, lastSourceHash, type MemorySyncState } from '../../store/state.ts';
import { customText } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { textsAccepted, textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import { followPlaces, Here, knownTextOf } from './held-places.ts';
import { findLaterWordings, placesOf, textsInVextal } from './later-wordings.ts';
import { followRewordedLines } from './reworded-lines.ts';
import { widenSuppressions } from './web-suppressions.ts';

/** By content hash. */
type Forgotten = ReadonlyMap<string, Suppression[]>;

export async function holdBack(run: Run): Promise<void> {
  const { state, suppressions } = run;
  const before = choicesOf(state);
  const forgotten = Map.groupBy(suppressions ?? [], ({ content_hash }) => content_hash);
  if (suppressions && run.pulled) dropLifted(run, forgotten);

  const here = new Here(run);
  if (run.pulled) noteForgotten(run, here, forgotten);
  await noteTexts(run, here, forgotten);
  // A pass without the documents sends and delivers nothing, and could not tell which texts are new.
  if (run.pulled) await followTexts(run, here, forgotten);
  if (run.suppressions?.length) holdAsked(run, run.suppressions, here);
  // What was held back while the folder belonged to another project is new to this one.
  const { lock, options, report } = run;
  const hasMoved = state.lastReport && state.lastReport.project_id !== report.project_id;
  if (!lock || !report.project_id || (!hasMoved && choicesOf(state) === before)) return;
  // At once: if the pass dies, a text may have moved before the next one.
  state.choicesRevision += 1;
  await writeProjectChoices(options.home, report.project_id, state, false);
}

/** Finds what became of the held texts, and turns that into picks and suppressions. */
async function followTexts(run: Run, here: Here, forgotten: Forgotten): Promise<void> {
  const { state } = run;
  const { heldTexts } = state;
  const later = await findLaterWordings(run, here);
  for (const [item, earlier] of later) {
    const { of, left_out } = heldTexts[earlier] as HeldText;
    holdText(state, item, { of, ...(left_out && { left_out }) });
  }
  // Only now, for what was said of a text may hold for what has taken its place.
  dropReplaced(state, here);
  followPlaces(state, here, new Set(later.values()));
  dropOldWordings(heldTexts);
  if (run.suppressions) state.knownTexts = [...new Set(here.items.map((item) => knownTextOf(item.content_hash)))];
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

function choicesOf({ items, heldTexts, sharedAgain, toldApart, undecided }: MemorySyncState): string {
  return JSON.stringify([items, heldTexts, sharedAgain, toldApart, undecided]);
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
  const shared = textsInVextal(run);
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
function dropReplaced({ sharedAgain, toldApart, undecided }: MemorySyncState, here: Here): void {
  const isGone = (hash: string, itemKeys: string[]) =>
    here.copiesOf(hash).length === 0 &&
    itemKeys.some((key) => (key.startsWith('codex:memory:') ? here.wasHere(hash) : here.covers(key)));
  for (const [hash, itemKeys] of Object.entries(sharedAgain)) if (isGone(hash, itemKeys)) delete sharedAgain[hash];
  for (const table of [toldApart, undecided])
    for (const [hash, { item_keys }] of Object.entries(table)) if (isGone(hash, item_keys)) delete table[hash];
}

/** Of what was forgotten elsewhere, another wording may stand here, or the line on its file. */
function noteForgotten({ state, forgottenElsewhere }: Run, here: Here, forgotten: Forgotten): void {
  const records = Object.values(state.docs.memory);
  for (const [hash, entries] of forgotten) {
    if (state.heldTexts[hash] || here.copiesOf(hash).length > 0) continue;
    const record = here.wasHere(hash) ? records.find((one) => lastSourceHash(one) === hash) : undefined;
    const ownFiles = record?.item_keys?.filter((key) => !sharesItsFile(key)) ?? [];
    const text = forgottenElsewhere.get(hash);
    if (ownFiles.length === 0 && text === undefined) continue;
    const files = entries.map(({ item_key }) => `${fileOf(item_key)}#`);
    const places =
      ownFiles.length > 0 ? { item_keys: ownFiles } : { item_keys: [...new Set(files)], elsewhere: true as const };
    state.heldTexts[hash] = { of: hash, ...places, trace: traceOf(text ?? '') };
  }
}

/** Notes the texts that were left out or forgotten since the last pass, or by an earlier version. */
async function noteTexts(run: Run, here: Here, forgotten: Forgotten): Promise<void> {
  const { state } = run;
  const { heldTexts, items: picks } = state;
  const sharedAgain = textsSharedAgain(run);
  const stoodAt = placesOf(state);
  // A link need not have the capitals of its file.
  const files = new Map([...stoodAt.keys()].map((key) => [key.toLowerCase(), key]));
  for (const item of here.items) {
    await restWhenDue();
    const { item_key, content_hash, linked_key = '' } = item;
    // An earlier version stored the key alone. Where the text is known, the key says nothing about another.
    const isLeftOut = picks[item_key] === 'exclude' && (stoodAt.get(item_key) ?? content_hash) === content_hash;
    const held = heldTexts[content_hash];
    if (isLeftOut && !held?.left_out) holdText(state, item, { left_out: true });
    else if (forgotten.has(content_hash) && (held?.elsewhere || !held)) holdText(state, item);

    // A line of Claude Code's index still tells of its file when somebody has deleted or renamed that.
    const file = files.get(linked_key.toLowerCase()) ?? '';
    const ofFile = heldTexts[stoodAt.get(file) ?? ''];
    if (!ofFile || heldTexts[content_hash]) continue;
    const isWanted = picks[item_key] === 'include' || sharedAgain.has(content_hash);
    // That link says nothing more, or the line would be held back again once it is reworded.
    if (isWanted) ofFile.item_keys = ofFile.item_keys.map((key) => (key === file ? `${key}#` : key));
    else if (!here.wasHere(content_hash)) holdText(state, item, ofFile);
  }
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
