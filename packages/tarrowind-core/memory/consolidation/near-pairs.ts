/**
 * Which notes say the same. The groups are those that comparing every pair would give, but no two texts of one file
 * ever fold: whoever wrote both there means both.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { fileOf, sharesItsFile } from '../host-files/item-keys.ts';
import { KeptValues } from '../host-files/kept-values.ts';
import { jaccard, keptTokenSet, plainForm } from './similarity.ts';
import { UnionFind } from './union-find.ts';
import { WordIndex } from './word-index.ts';

const TITLE_SIMILARITY = 0.8;
const BODY_SIMILARITY = 0.5;
const FEWEST_TITLE_WORDS = 2;
const FEWEST_SIGNATURE_WORDS = 3;
/** Notes with a like title are compared one by one, until so many have turned out to differ. */
const MOST_MISSES = 8;

type Note = Pick<HostItem, 'item_key' | 'title' | 'body' | 'content_hash'>;

const signatures = new KeptValues<string>();

export async function groupAlikeNotes<Item extends Note>(items: readonly Item[]): Promise<Item[][]> {
  const groups = new UnionFind(items.length);
  await joinEqual(items, groups);
  const folds = new Folds(groups);
  for (const [index, item] of items.entries()) {
    await restWhenDue();
    folds.note(index, item);
  }
  await joinSameWords(items, folds);
  await joinNear(items, folds);
  await restWhenDue();
  return groups.groups(items);
}

/** Joins groups unless they have different texts of one file. */
class Folds {
  readonly #groups: UnionFind;
  /** For each group with parts of files, the hash of its text in each. */
  readonly #texts = new Map<number, Map<string, string>>();

  constructor(groups: UnionFind) {
    this.#groups = groups;
  }

  /** Each item has to be noted before any two are joined here. */
  note(index: number, { item_key, content_hash }: Note): void {
    if (!sharesItsFile(item_key)) return;
    const root = this.#groups.find(index);
    const texts = this.#texts.get(root) ?? new Map<string, string>();
    this.#texts.set(root, texts.set(fileOf(item_key), content_hash));
  }

  areJoined(a: number, b: number): boolean {
    return this.#groups.find(a) === this.#groups.find(b);
  }

  mayJoin(a: number, b: number): boolean {
    const [textsA, textsB] = [this.#texts.get(this.#groups.find(a)), this.#texts.get(this.#groups.find(b))];
    if (!textsA || !textsB) return true;
    const [fewer, more] = textsA.size < textsB.size ? [textsA, textsB] : [textsB, textsA];
    return fewer.entries().every(([file, hash]) => (more.get(file) ?? hash) === hash);
  }

  /** Only groups that may join. */
  join(a: number, b: number): void {
    const texts = [a, b].flatMap((index) => [...(this.#texts.get(this.#groups.find(index)) ?? [])]);
    this.#groups.union(a, b);
    if (texts.length > 0) this.#texts.set(this.#groups.find(a), new Map(texts));
  }
}

async function joinEqual(items: readonly Note[], groups: UnionFind): Promise<void> {
  const byHash = new Map<string, number>();
  for (const [index, { content_hash }] of items.entries()) {
    await restWhenDue();
    groups.unionByMark(byHash, content_hash, index);
  }
}

async function joinSameWords(items: readonly Note[], folds: Folds): Promise<void> {
  const bySignature = new Map<string, number[]>();
  for (const [index, { body, content_hash }] of items.entries()) {
    await restWhenDue();
    const signature = signatures.getOrMake(content_hash, () => signatureOf(body));
    if (!signature) continue;
    const heads = bySignature.get(signature) ?? [];
    const [head] = mostAlikeFirst(items, index, heads).filter((other) => folds.mayJoin(index, other));
    if (head === undefined) bySignature.set(signature, [...heads, index]);
    else folds.join(index, head);
  }
}

/** Equal for bodies that hold the same words outside their headings, in any order and number; empty for too few. */
function signatureOf(body: string): string {
  const prose = body.replace(/^[^\S\r\n]*#{1,6}[^\S\r\n].*/gm, '');
  const words = new Set(plainForm(prose).match(/[\p{L}\p{N}]+/gu));
  return words.size < FEWEST_SIGNATURE_WORDS ? '' : sha256Hex([...words].sort().join(' '));
}

/** Of two texts of one file only one can join, which has to be the right one. The order of the words tells. */
function mostAlikeFirst(items: readonly Note[], index: number, others: number[]): number[] {
  const note = items[index] as Note;
  if (others.length < 2 || !sharesItsFile(note.item_key)) return others;
  const pairs = wordPairs(note.body);
  const likeness = new Map(others.map((other) => [other, jaccard(pairs, wordPairs((items[other] as Note).body))]));
  return others.toSorted((a, b) => (likeness.get(b) ?? 0) - (likeness.get(a) ?? 0));
}

function wordPairs(text: string): Set<string> {
  const words = plainForm(text).match(/[\p{L}\p{N}]+/gu) ?? [];
  return new Set(words.map((word, at) => `${words[at - 1] ?? ''} ${word}`));
}

/** Most notes have a title of their own: their bodies are never compared. */
async function joinNear(items: readonly Note[], folds: Folds): Promise<void> {
  const bodyWords = (index: number) => {
    const { body, content_hash } = items[index] as Note;
    return keptTokenSet(body, content_hash);
  };
  const titles = new WordIndex<number>();
  const bodies = new WordIndex<number>();
  const inBodies = new Uint8Array(items.length);

  const joinAlike = (index: number, alike: number[]): void => {
    for (const other of mostAlikeFirst(items, index, alike)) {
      if (!folds.areJoined(index, other) && folds.mayJoin(index, other)) folds.join(index, other);
    }
  };
  const joinOneByOne = (index: number, namesakes: number[]): boolean => {
    const alike: number[] = [];
    let misses = 0;
    for (const other of namesakes) {
      if (alike.some((one) => folds.areJoined(one, other))) continue;
      if (folds.areJoined(index, other) || !folds.mayJoin(index, other)) continue;
      if (jaccard(bodyWords(index), bodyWords(other)) >= BODY_SIMILARITY) alike.push(other);
      else if (++misses === MOST_MISSES) return false;
    }
    joinAlike(index, alike);
    return true;
  };
  const joinBySearch = async (index: number, namesakes: number[]): Promise<void> => {
    for (const other of namesakes) {
      if (inBodies[other]) continue;
      await restWhenDue();
      bodies.add(other, bodyWords(other));
      inBodies[other] = 1;
    }
    const alike = new Set(bodies.near(bodyWords(index), BODY_SIMILARITY));
    if (alike.size > 0)
      joinAlike(
        index,
        namesakes.filter((other) => alike.has(other)),
      );
  };

  for (const [index, { title }] of items.entries()) {
    await restWhenDue();
    const titleWords = keptTokenSet(title);
    if (titleWords.size < FEWEST_TITLE_WORDS) continue;
    const namesakes = titles.near(titleWords, TITLE_SIMILARITY);
    titles.add(index, titleWords);
    if (!joinOneByOne(index, namesakes)) await joinBySearch(index, namesakes);
  }
}
