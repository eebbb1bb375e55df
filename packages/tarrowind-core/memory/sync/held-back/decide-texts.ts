/** Decides about each text that is not held back yet: it goes on with one that is, waits for the user, or is shared. */
import { mapWithRests, restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { marksIn, marksOf, passagesOf, traceOf } from '../../consolidation/rewording.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf, sharesItsFile } from '../../host-files/item-keys.ts';
import { KeptValues } from '../../host-files/kept-values.ts';
import { holdText, tellApart } from '../../store/held-texts.ts';
import { type HeldText, lastSourceHash, type MemorySyncState, tableOf } from '../../store/state.ts';
import { documentSources } from '../document-metadata.ts';
import { textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import { fateOf, type HeldWording, type Said, type SharedText } from './fate.ts';
import { type Here, textsByPlace } from './held-places.ts';

const kept = new KeptValues<Said>();

export async function decideTexts(run: Run, here: Here): Promise<void> {
  const { state } = run;
  const { heldTexts, undecided } = state;
  const held = heldWordings(state, here);
  if (held.length === 0) {
    state.undecided = tableOf();
    return;
  }
  const shared = Map.groupBy(await sharedTexts(run, here), ({ kind }) => kind);
  const skills = Object.values(state.docs.skill).filter((record) => !heldTexts[lastSourceHash(record)]);
  const [inVextal, sharedAgain] = [textsInVextal(run), textsSharedAgain(run)];
  const stoodIn = new Map([...textsByPlace(state)].filter(([key]) => !sharesItsFile(key)));
  // A line of Claude Code's index may tell of a file that somebody has deleted or renamed, and need not have its capitals.
  const inAnyCapitals = new Map([...stoodIn].map(([key, hash]) => [key.toLowerCase(), hash]));
  const heldInFileOf = ({ item_key, linked_key }: HostItem) =>
    (linked_key ? inAnyCapitals.get(linked_key.toLowerCase()) : stoodIn.get(item_key)) ?? '';
  /** The decisions whose texts have a new file of their own, as far as one can tell. */
  const moved = new Set<string>();
  /** Whose file is this? Still the held text's, unless that has moved, or was only like one forgotten elsewhere. */
  const keepsItsFile = ({ of, left_out }: HeldText, item: HostItem) => {
    const hasMoved = !item.linked_key && (here.copiesOf(heldInFileOf(item)).length > 0 || moved.has(of));
    const wasOnlyLike = !left_out && heldTexts[of]?.elsewhere;
    return !hasMoved && !wasOnlyLike;
  };
  // What stands in the file of a held text comes last, for that may have moved.
  const others = here.items.filter(({ content_hash }) => !heldTexts[content_hash]);
  for (const item of [...others.filter((one) => !heldInFileOf(one)), ...others.filter(heldInFileOf)]) {
    await restWhenDue();
    const { item_key, content_hash, linked_key, body } = item;
    const waitsFor = undecided[content_hash]?.from ?? [];
    delete undecided[content_hash];
    const wasHere = sharedAgain.has(content_hash) || (here.wasHere(content_hash) && waitsFor.length === 0);

    const earlier = heldTexts[heldInFileOf(item)];
    if (earlier && !wasHere && keepsItsFile(earlier, item)) {
      holdText(state, item, earlier);
      continue;
    }
    // Else a line that is shared would be held back once it is reworded.
    if (earlier && linked_key)
      earlier.item_keys = earlier.item_keys.filter((key) => key.toLowerCase() !== linked_key.toLowerCase());

    const candidate = {
      ...saidIn(item),
      sharedFile: sharesItsFile(item_key) ? fileOf(item_key) : undefined,
      wasHere,
      isShared: sharedAgain.has(content_hash) || inVextal.has(content_hash),
      followsShared: skills.some((one) => one.item_keys?.includes(item_key) && lastSourceHash(one) !== content_hash),
      apart: state.toldApart[content_hash]?.from ?? [],
      waitsFor,
    };
    const { is, like, isWording } = fateOf(candidate, held, shared.get(item.kind) ?? []);
    const from = like.map(({ hash }) => hash);
    if (is === 'held') holdText(state, item, heldTexts[from[0] as string]);
    if (is === 'waiting')
      undecided[content_hash] = { item_keys: [item_key], from, ...(isWording && { trace: traceOf(body) }) };
    // Else a pass in another checkout would take it for new, and for what became of the held text.
    if (is === 'shared') tellApart(state, item, [...new Set(like.map(({ of }) => of))]);
    else if (!sharesItsFile(item_key)) for (const { of, goneFrom } of like) if (goneFrom) moved.add(of);
  }
}

export function saidIn({ title, body, content_hash }: Pick<HostItem, 'title' | 'body' | 'content_hash'>): Said {
  return kept.getOrMake(`${content_hash} ${title}`, () => ({
    words: marksOf(body),
    passages: passagesOf(body.includes(title) ? body : `# ${title}\n${body}`),
  }));
}

function heldWordings({ heldTexts, undecided }: MemorySyncState, here: Here): HeldWording[] {
  const isAbsent = ([hash]: [string, unknown]) => here.copiesOf(hash).length === 0;
  const waited = Object.entries(undecided).filter(isAbsent);
  const decisions = Map.groupBy(Object.entries(heldTexts), ([, { of }]) => of);
  const held = [...decisions].flatMap(([of, wordings]) => {
    const justGone = wordings.filter(isAbsent).filter(([hash, one]) => !one.gone || here.wasHere(hash));
    // What waited for it and has changed may have been it, too.
    const lost = [...justGone, ...waited.filter(([, { from }]) => from.some((hash) => heldTexts[hash]?.of === of))];
    const goneFrom = lost.length > 0 ? lost.flatMap(([, { item_keys }]) => item_keys.map(fileOf)) : undefined;
    const isKnownAgain = justGone.some(([hash]) => here.wasHere(hash)) || !!heldTexts[of]?.elsewhere;
    return wordings.map(([hash, { trace }]) => ({ hash, of, words: marksIn(trace), goneFrom, isKnownAgain }));
  });
  // What waits because it says much the same is known by its own words too, once it is reworded.
  const waiting = Object.values(undecided).flatMap(({ from, trace }) => {
    const cause = trace && held.find(({ hash }) => hash === from[0]);
    return cause ? { ...cause, words: marksIn(trace), goneFrom: cause.goneFrom ?? [], isKnownAgain: false } : [];
  });
  return [...held, ...waiting];
}

/** Those that nobody holds back here: what Vextal tells, and what was told apart from the held ones. */
async function sharedTexts({ documents, state }: Run, here: Here): Promise<(SharedText & { kind: string })[]> {
  const live = [...documents.all('memory'), ...documents.all('plan')].filter(
    ({ textHash, recordedHash }) => !state.heldTexts[textHash] && !state.heldTexts[recordedHash],
  );
  const inVextal = await mapWithRests(live, ({ kind, title, content, textHash, recordedHash }) => ({
    ...{ kind, apart: [], hasJustGone: here.hasJustGone(recordedHash) },
    ...saidIn({ title, body: content, content_hash: textHash }),
  }));
  const apart = Object.entries(state.toldApart).map(([hash, { item_keys, from, trace = '' }]) => ({
    ...{ kind: item_keys[0]?.split(':')[1] ?? '', apart: from, hasJustGone: here.hasJustGone(hash) },
    ...{ words: marksIn(trace), passages: [] },
  }));
  return [...inVextal, ...apart];
}

export function textsInVextal({ documents }: Run): Set<string> {
  const live = (['memory', 'plan', 'skill'] as const).flatMap((kind) => documents.all(kind));
  const ofSources = live.flatMap(documentSources).flatMap(({ c }) => c ?? []);
  return new Set([...live.flatMap(({ textHash, recordedHash }) => [textHash, recordedHash]), ...ofSources]);
}
