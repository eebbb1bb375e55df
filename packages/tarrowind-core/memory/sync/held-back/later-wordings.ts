/** Gathers what is known of the texts, and finds which of them are later wordings of the held-back ones. */
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { marksIn, marksOf, passagesOf, traceOf } from '../../consolidation/rewording.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, sharesItsFile } from '../../host-files/item-keys.ts';
import { KeptValues } from '../../host-files/kept-values.ts';
import { tellApart } from '../../store/held-texts.ts';
import { lastSourceHash, type MemorySyncState, tableOf } from '../../store/state.ts';
import { documentSources } from '../document-metadata.ts';
import { textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import { type Candidate, fateOf, type HeldWording, type Said, type SharedText } from './fate.ts';
import type { Here } from './held-places.ts';

const kept = new KeptValues<Said>();

/** Gives the hash of the held text for each item that goes on with one, and notes which of the others wait. */
export async function findLaterWordings(run: Run, here: Here): Promise<Map<HostItem, string>> {
  const { state } = run;
  const { heldTexts, sharedAgain, undecided } = state;
  const found = new Map<HostItem, string>();
  const held = heldWordings(state, here);
  if (held.length === 0) {
    state.undecided = tableOf();
    return found;
  }
  const shared = Map.groupBy(await sharedTexts(run, here), ({ kind }) => kind);
  const candidateOf = candidates(run, here);
  const others = here.items.filter(({ content_hash }) => !heldTexts[content_hash]);
  /** The decisions whose texts have a new file of their own, as far as one can tell. */
  const moved = new Set<string>();
  for (const item of others) {
    await restWhenDue();
    const { item_key, content_hash, body } = item;
    const fate = fateOf(candidateOf(item), held, shared.get(item.kind) ?? []);
    const from = [...new Set(fate.like.map(({ hash }) => hash))];
    delete undecided[content_hash];
    // To a pass in another checkout it would be new, and what became of the held text.
    if (fate.is === 'shared') tellApart(state, item, [...new Set(fate.like.map(({ of }) => of))]);
    else if (!sharesItsFile(item_key)) for (const { of, went } of fate.like) if (went) moved.add(of);
    if (fate.is === 'held') found.set(item, from[0] as string);
    if (fate.is !== 'waiting') continue;
    undecided[content_hash] = { item_keys: [item_key], from, ...(fate.isWording && { trace: traceOf(body) }) };
  }
  // A file is the same memory whatever it says now, unless the user wants that, or it was only like a forgotten one.
  const stoodAt = placesOf(state);
  for (const item of others) {
    const earlier = stoodAt.get(item.item_key) ?? '';
    const decision = heldTexts[earlier];
    if (!decision || found.has(item) || sharesItsFile(item.item_key) || item.content_hash in sharedAgain) continue;
    const isOnlyLike = !decision.left_out && heldTexts[decision.of]?.elsewhere;
    if (isOnlyLike || here.copiesOf(earlier).length > 0 || moved.has(decision.of)) continue;
    found.set(item, earlier);
  }
  return found;
}

/** By item key, the content hash of the held text that stood there. */
export function placesOf({ heldTexts }: MemorySyncState): Map<string, string> {
  return new Map(Object.entries(heldTexts).flatMap(([hash, { item_keys }]) => item_keys.map((key) => [key, hash])));
}

export function saidIn({ title, body, content_hash }: Pick<HostItem, 'title' | 'body' | 'content_hash'>): Said {
  return kept.getOrMake(`${content_hash} ${title}`, () => ({
    words: marksOf(body),
    passages: passagesOf(body.includes(title) ? body : `# ${title}\n${body}`),
  }));
}

function heldWordings({ heldTexts, undecided }: MemorySyncState, here: Here): HeldWording[] {
  const texts = Object.entries(heldTexts);
  // A pass in another checkout may have missed it since this one's last pass found it.
  const left = texts.filter(
    ([hash, held]) => here.hasLeft(hash, held) && (here.wasHere(hash) || !(held.gone || held.elsewhere)),
  );
  const leftOf = new Map(left.map(([hash, { of }]) => [of, hash]));
  // What waited has changed, and these were in it.
  const changed = Object.entries(undecided).flatMap(([waiting, { item_keys, from }]) =>
    here.copiesOf(waiting).length > 0 ? [] : from.map((hash) => ({ hash, files: item_keys.map(fileOf) })),
  );
  const held = texts.map(([own, { of, elsewhere = false, item_keys, trace }]): HeldWording => {
    const last = leftOf.get(of);
    // It may have been changed back to an earlier wording.
    const hash = (item_keys.length === 0 && last) || own;
    const inChanged = changed.filter((one) => one.hash === hash);
    const went = last && here.wasHere(last) ? 'from here' : last || inChanged.length > 0 ? 'elsewhere' : undefined;
    const ownFiles = (heldTexts[last ?? '']?.item_keys ?? []).map(fileOf);
    return {
      hash,
      of,
      words: marksIn(trace),
      went,
      isAsked: elsewhere,
      leftFiles: [...ownFiles, ...inChanged.flatMap(({ files }) => files)],
    };
  });
  // What waits because it says much the same is known by its own words too, once it is reworded.
  const waiting = Object.values(undecided).flatMap(({ from, trace }) => {
    const first = trace && held.find(({ hash }) => hash === from[0]);
    return first ? { ...first, words: marksIn(trace), went: 'elsewhere' as const } : [];
  });
  return [...held, ...waiting];
}

/** Those that nobody holds back here: what Vextal tells, and what was told apart from the held ones. */
async function sharedTexts({ documents, state }: Run, here: Here): Promise<(SharedText & { kind: string })[]> {
  const live = [...documents.all('memory'), ...documents.all('plan')].filter(
    ({ textHash, recordedHash }) => !state.heldTexts[textHash] && !state.heldTexts[recordedHash],
  );
  const inVextal = await mapWithRests(live, ({ kind, title, content, textHash, recordedHash }) => ({
    ...{ kind, mayTell: [], hasJustGone: here.hasJustGone(recordedHash) },
    ...saidIn({ title, body: content, content_hash: textHash }),
  }));
  const apart = Object.entries(state.toldApart).map(([hash, { item_keys, from, trace = '' }]) => ({
    ...{ kind: item_keys[0]?.split(':')[1] ?? '', mayTell: from, hasJustGone: here.hasJustGone(hash) },
    ...{ words: marksIn(trace), passages: [] },
  }));
  return [...inVextal, ...apart];
}

/** The hashes of all that the service has already. */
export function textsInVextal({ documents }: Run): Set<string> {
  const live = (['memory', 'plan', 'skill'] as const).flatMap((kind) => documents.all(kind));
  const ofSources = live.flatMap(documentSources).flatMap(({ c }) => c ?? []);
  return new Set([...live.flatMap(({ textHash, recordedHash }) => [textHash, recordedHash]), ...ofSources]);
}

function candidates(run: Run, here: Here): (item: HostItem) => Candidate {
  const { docs, heldTexts, toldApart, undecided } = run.state;
  const inVextal = textsInVextal(run);
  const { skill, ...others } = docs;
  const skills = Object.values(skill).map((record) => ({ ...record, hash: lastSourceHash(record) }));
  const records = Object.values(others).flatMap((table) => Object.values(table));
  // What waited when it yielded to a document was never shared.
  const noted = records.map((one) => (undecided[lastSourceHash(one)] ? one.content_hash : lastSourceHash(one)));
  // A skill that comes back may be a copy of one left out since.
  const present = skills.flatMap(({ hash }) => (here.wasHere(hash) ? hash : []));
  const own = new Set([...textsSharedAgain(run), ...noted, ...present]);
  return (item) => {
    const { item_key, content_hash: hash } = item;
    return {
      ...saidIn(item),
      sharedFile: sharesItsFile(item_key) ? fileOf(item_key) : undefined,
      wasHere: own.has(hash) || (here.wasHere(hash) && !undecided[hash]),
      isShared: own.has(hash) || inVextal.has(hash),
      followsShared: skills.some(
        (one) => one.hash !== hash && !heldTexts[one.hash] && one.item_keys?.includes(item_key),
      ),
      apart: toldApart[hash]?.from ?? [],
      waitsFor: undecided[hash]?.from ?? [],
    };
  };
}
