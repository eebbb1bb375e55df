/**
 * What the user left out or forgot is held back as a text, not as a place. Each pass that knows the documents decides anew
 * what becomes of every text (`decide-texts.ts`). The picks and suppressions that follow say what is sent or delivered.
 *
 * The first row that fits decides:
 *
 * | A text                                                              | Then                             |
 * | ------------------------------------------------------------------- | -------------------------------- |
 * | Was left out or forgotten                                           | Is held back, wherever it stands |
 * | Was here before, never shared, and has all of a held-back one in it | Waits until the user includes it |
 * | Was here before, and did not wait                                   | Is shared                        |
 * | Is in the file of a held-back one, which has no other               | Is held back, whatever it says   |
 * | Is the index's line on that file, which is gone                     | Is held back                     |
 * | May as well come from a shared text as from a held-back one         | Is shared                        |
 * | Says much the same as one just gone, or forgotten elsewhere         | Is held back                     |
 * | Is in Vextal, where another computer shares it                      | Is shared                        |
 * | Is like a held-back one in another way, or has one in it            | Waits until the user includes it |
 *
 * What was left out is so in each checkout of this computer. What was forgotten is on every computer, while the service
 * lists it, and the user is asked about its later wordings. In the folder's next project both stay so here. What the user
 * shares again is, with its earlier wordings.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { traceOf } from '../../consolidation/rewording.ts';
import type { Suppression } from '../../consolidation/suppressions.ts';
import { sharesItsFile } from '../../host-files/item-keys.ts';
import { dropOldWordings, holdText } from '../../store/held-texts.ts';
import { writeProjectChoices } from '../../store/project-choices.ts';
import { choicesFrom, lastSourceHash, type MemorySyncState } from '../../store/state.ts';
import { customText } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { textsAccepted, textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import { decideTexts, textsInVextal } from './decide-texts.ts';
import { followPlaces, type Here, lookAround, textsByPlace } from './held-places.ts';
import { followRewordedLines } from './reworded-lines.ts';
import { suppressionsForItems } from './web-suppressions.ts';

export async function holdBack(run: Run): Promise<void> {
  const { state, suppressions, pulled, lock, options, report } = run;
  const choicesBefore = JSON.stringify(choicesFrom(state));
  const forgotten = Map.groupBy(suppressions ?? [], ({ content_hash }) => content_hash);
  const here = lookAround(run);
  await noteHeldTexts(run, here, forgotten);
  // A pass without the documents sends and delivers nothing, and could not tell which texts are new.
  if (pulled) {
    if (suppressions) releaseUnlisted(run, forgotten);
    noteForgotten(run, here, forgotten);
    await decideTexts(run, here);
    // Only now, for what was said of a text may hold for what has taken its place.
    dropGone(state, here);
    followPlaces(state, here);
    dropOldWordings(state.heldTexts);
    if (suppressions) state.knownTexts = here.knownTexts;
    await followRewordedLines(run);
    await markItems(run, here, forgotten);
  }
  // What was held back while the folder belonged to another project is new to this one.
  const isNewProject = state.lastReport && state.lastReport.project_id !== report.project_id;
  if (!lock || !report.project_id || (!isNewProject && JSON.stringify(choicesFrom(state)) === choicesBefore)) return;
  // At once: if the pass dies, a text may have moved before the next one.
  state.choicesRevision += 1;
  await writeProjectChoices(options.home, report.project_id, state, false);
}

/** Notes the texts that were left out or forgotten since the last pass, or by an earlier version. */
async function noteHeldTexts({ state }: Run, here: Here, forgotten: Map<string, Suppression[]>): Promise<void> {
  const stoodAt = textsByPlace(state);
  for (const item of here.items) {
    await restWhenDue();
    const { item_key, content_hash } = item;
    const held = state.heldTexts[content_hash];
    // An earlier version stored the key alone. Where the text is known, the key says nothing about another.
    if (state.items[item_key] === 'exclude' && !stoodAt.has(item_key)) holdText(state, item, { left_out: true });
    else if (forgotten.has(content_hash) && (!held || held.elsewhere)) holdText(state, item);
  }
}

/**
 * What was forgotten is held back only while the service lists it. If that ended with a "yes" to one wording, any other
 * that stands is left out, unless it is shared: the user was not asked about it, and would not be any more.
 */
function releaseUnlisted(run: Run, forgotten: Map<string, Suppression[]>): void {
  const { heldTexts, sharedAgain } = run.state;
  const accepted = textsAccepted(run);
  // An answer stays for good, and its text may have been forgotten by itself since.
  const laterWordings = Object.entries(heldTexts).filter(([hash, { of }]) => of !== hash && accepted.has(hash));
  const endedWithYes = new Set(laterWordings.map(([, { of }]) => of));
  const inVextal = textsInVextal(run);
  for (const [hash, held] of Object.entries(heldTexts)) {
    if (held.left_out) continue;
    // The next project of the folder lists no answers of this one.
    if (accepted.has(hash) && !forgotten.has(hash)) sharedAgain[hash] ??= held.item_keys;
    if (forgotten.has(held.of)) continue;
    const wasNotMeant = endedWithYes.has(held.of) && !accepted.has(hash) && !inVextal.has(hash);
    if (wasNotMeant && held.item_keys.length > 0) held.left_out = true;
    else delete heldTexts[hash];
  }
}

/** Of what was forgotten elsewhere, another wording may stand here, or the line on its file. */
function noteForgotten(run: Run, here: Here, forgotten: Map<string, Suppression[]>): void {
  const { state, others, forgottenElsewhere } = run;
  // After a new installation, what this computer knew lies in the folder as another one's.
  const earlier = state.knownTexts ? [] : others.filter(({ project_id }) => project_id === state.project_id);
  for (const [hash, text] of earlier.flatMap(({ heldTexts }) => Object.entries(heldTexts)))
    if (forgotten.has(text.of) && !text.elsewhere) state.heldTexts[hash] ??= { ...text, gone: true };

  const own = Object.values(state.docs.memory).filter((record) => here.wasHere(lastSourceHash(record)));
  const records = [...own, ...earlier.flatMap(({ docs }) => Object.values(docs.memory))];
  for (const [hash, entries] of forgotten) {
    if (state.heldTexts[hash]) continue;
    // A file that was renamed has left a record behind, so the last one counts.
    const record = records.findLast((one) => lastSourceHash(one) === hash);
    const ownFiles = record?.item_keys?.filter((key) => !sharesItsFile(key)) ?? [];
    const parts = entries.map(({ item_key }) => item_key).filter(sharesItsFile);
    const trace = traceOf(forgottenElsewhere.get(hash) ?? '');
    // Else what is like it would be taken for it, though nobody can tell when it went.
    const gone = !here.wasHere(hash) && { gone: true as const };
    if (ownFiles.length > 0) state.heldTexts[hash] = { of: hash, ...gone, item_keys: ownFiles, trace };
    else if (trace) state.heldTexts[hash] = { of: hash, elsewhere: true, gone: true, item_keys: parts, trace };
  }
}

/** Else a text that was shared again once would come back, though the user has left out what took its place. */
function dropGone({ sharedAgain, toldApart, undecided }: MemorySyncState, here: Here): void {
  const isGone = (hash: string, itemKeys: string[]) =>
    here.copiesOf(hash).length === 0 && itemKeys.some((key) => here.wouldBeSeen(hash, key));
  for (const [hash, itemKeys] of Object.entries(sharedAgain)) if (isGone(hash, itemKeys)) delete sharedAgain[hash];
  for (const table of [toldApart, undecided])
    for (const [hash, { item_keys }] of Object.entries(table)) if (isGone(hash, item_keys)) delete table[hash];
}

/**
 * The steps that follow know items, not texts. One with a left-out text is picked "exclude", and one with a later wording of
 * a forgotten text gets a suppression under its key.
 */
async function markItems(run: Run, { items }: Here, forgotten: Map<string, Suppression[]>): Promise<void> {
  const { state, suppressions = [] } = run;
  const { heldTexts } = state;
  const sharedAgain = textsSharedAgain(run);
  const notSharedAgain = items.filter(({ content_hash }) => !sharedAgain.has(content_hash));
  const forItems = suppressionsForItems(run, notSharedAgain);
  const unmatched = [...suppressions.filter(({ content_hash }) => !heldTexts[content_hash]), ...forItems];
  const forgottenAt = new Map(unmatched.map((one) => [one.item_key, one.content_hash]));
  for (const item of items) {
    await restWhenDue();
    const { host, item_key, content_hash } = item;
    const isSharedAgain = sharedAgain.has(content_hash);
    // What has changed since it was forgotten is held back too, until the user has said whether they want it.
    const of = forgottenAt.get(item_key);
    if (of && !heldTexts[content_hash] && !isSharedAgain) holdText(state, item, { of });
    const held = heldTexts[content_hash];
    if (held?.left_out) state.items[item_key] = 'exclude';
    if (!held || isSharedAgain || forgotten.has(content_hash)) continue;
    // The question about it names the key that the service knows.
    for (const one of forgotten.get(held.of) ?? [])
      forItems.push({ ...one, host, item_key, ...(one.item_key !== item_key && { forgotten_as: one.item_key }) });
  }
  // The service's own hold for their texts alone, since under the same key may be another by now.
  run.suppressions &&= [...suppressions.map((one) => ({ ...one, item_key: '' })), ...forItems];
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
    forgotten.has(hash) || !!heldTexts[hash]?.left_out || (hash in heldTexts && !sharedAgain.has(hash));
  return ({ textHash, recordedHash, custom }) =>
    customText({ custom }, 'vextal_origin') !== 'note' && (isHeld(textHash) || isHeld(recordedHash));
}
