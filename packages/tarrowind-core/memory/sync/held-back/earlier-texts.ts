/** The texts that one found in this pass may have come from, and what they said. */
import { mapWithRests } from '@tarrowind/shared/async/rest.ts';
import { marksIn, marksOf, passagesOf } from '../../consolidation/rewording.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { fileOf } from '../../host-files/item-keys.ts';
import { KeptValues } from '../../host-files/kept-values.ts';
import { lastSourceHash } from '../../store/state.ts';
import { documentSources } from '../document-metadata.ts';
import { textsSharedAgain } from '../questions.ts';
import type { Run } from '../run-record.ts';
import type { Here } from './held-places.ts';

export interface Said {
  words: ReadonlySet<number>;
  passages: number[][];
}

export interface HeldWords {
  /** The hash of a held text, or of its later wording that is gone now: that may have been changed back. */
  hash: string;
  /** What the decision was about. */
  of: string;
  words: ReadonlySet<number>;
  /** Whether it has left a place, and whether it has since the last pass. */
  hasLeft: boolean;
  hasJustLeft: boolean;
  /** Whether only another checkout has its folder, where it may well stand. */
  isOutOfReach: boolean;
  /** The files in which it stood until now. */
  leftFiles: readonly string[];
}

export interface LostText extends Said {
  hash: string;
  kind: string;
}

type StoodHere = (hash: string) => boolean;

const kept = new KeptValues<Said>();

/** As the state keeps it of all that a pass has found. */
export function knownTextOf(contentHash: string): string {
  return contentHash.slice(0, 12);
}

export function saidIn({ title, body, content_hash }: Pick<HostItem, 'title' | 'body' | 'content_hash'>): Said {
  return kept.getOrMake(`${content_hash} ${title}`, () => ({
    words: marksOf(body),
    passages: passagesOf(`# ${title}\n${body}`),
  }));
}

/** @param gone the hashes of those that left a place */
export function heldWords({ state }: Run, here: Here, gone: ReadonlySet<string>, stoodHere: StoodHere): HeldWords[] {
  const texts = Object.entries(state.heldTexts);
  // Where one has moved, a like text may be what became of it, and the old one a copy.
  const left = new Map(texts.filter(([hash, held]) => gone.has(hash) || here.hasLeftAFile(hash, held)));
  const leftOf = new Map([...left].map(([hash, { of }]) => [of, hash]));
  return texts.map(([own, { of, item_keys, trace }]) => {
    const hash = (item_keys.length === 0 && leftOf.get(of)) || own;
    const last = left.get(hash);
    // A pass in another checkout may have missed it since this one's last pass found it.
    const hasJustLeft = last !== undefined && (stoodHere(hash) || !(last.gone || last.elsewhere));
    const isOutOfReach = !stoodHere(hash) && !last?.item_keys.some((key) => here.covers(key));
    const leftFiles = hasJustLeft ? last.item_keys.map(fileOf) : [];
    return { hash, of, words: marksIn(trace), hasLeft: last !== undefined, hasJustLeft, isOutOfReach, leftFiles };
  });
}

/** Those that were shared from here and have just gone. What a skill said, the service need not tell. */
export function lostTexts({ documents, state }: Run, here: Here, stoodHere: StoodHere): Promise<LostText[]> {
  const records = Object.values(state.docs).flatMap((table) => Object.values(table));
  const lost = records.flatMap((record) => {
    const document = documents.get(record.document_id);
    const hash = lastSourceHash(record);
    const hasLeft = stoodHere(hash) && here.copiesOf(hash).length === 0;
    const isHeld = state.heldTexts[hash] || state.heldTexts[document?.textHash ?? ''];
    return document && hasLeft && !isHeld ? { hash, document } : [];
  });
  return mapWithRests(lost, ({ hash, document: { kind, title, content, textHash } }) => ({
    hash,
    kind,
    ...saidIn({ title, body: content, content_hash: textHash }),
  }));
}

/** The hashes of what was shared from here, or again. A skill that comes back may be a copy of one left out since. */
export function ownTexts(run: Run, stoodHere: StoodHere): Set<string> {
  const { skill, ...others } = run.state.docs;
  const noted = Object.values(others).flatMap((table) => Object.values(table).map(lastSourceHash));
  const skills = Object.values(skill).map(lastSourceHash).filter(stoodHere);
  return textsSharedAgain(run).union(new Set([...noted, ...skills]));
}

/** The hashes of all that the service has already. */
export function sharedTexts({ documents }: Run): Set<string> {
  const live = (['memory', 'plan', 'skill'] as const).flatMap((kind) => documents.all(kind));
  const ofSources = live.flatMap(documentSources).flatMap(({ c }) => c ?? []);
  const ofDocuments = live.flatMap(({ textHash, recordedHash }) => [textHash, recordedHash]);
  return new Set([...ofDocuments, ...ofSources]);
}
