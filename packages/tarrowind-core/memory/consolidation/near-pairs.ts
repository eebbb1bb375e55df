/** Which notes say the same. The groups are those that comparing every pair would give. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { HostItem } from '../host-files/host-items.ts';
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

type Note = Pick<HostItem, 'title' | 'body' | 'content_hash'>;

const signatures = new KeptValues<string>();

export async function groupAlikeNotes<Item extends Note>(items: readonly Item[]): Promise<Item[][]> {
  const groups = new UnionFind(items.length);
  await joinEqual(items, groups);
  await joinNear(items, groups);
  await restWhenDue();
  return groups.groups(items);
}

async function joinEqual(items: readonly Note[], groups: UnionFind): Promise<void> {
  const byHash = new Map<string, number>();
  const bySignature = new Map<string, number>();
  for (const [index, { body, content_hash }] of items.entries()) {
    await restWhenDue();
    groups.unionByMark(byHash, content_hash, index);
    const signature = signatures.getOrMake(content_hash, () => signatureOf(body));
    if (signature) groups.unionByMark(bySignature, signature, index);
  }
}

/** Equal for bodies that hold the same words outside their headings, in any order and number; empty for too few. */
function signatureOf(body: string): string {
  const prose = body.replace(/^[^\S\r\n]*#{1,6}[^\S\r\n].*/gm, '');
  const words = new Set(plainForm(prose).match(/[\p{L}\p{N}]+/gu));
  return words.size < FEWEST_SIGNATURE_WORDS ? '' : sha256Hex([...words].sort().join(' '));
}

/** Most notes have a title of their own: their bodies are never compared. */
async function joinNear(items: readonly Note[], groups: UnionFind): Promise<void> {
  const bodyWords = (index: number) => {
    const { body, content_hash } = items[index] as Note;
    return keptTokenSet(body, content_hash);
  };
  const titles = new WordIndex<number>();
  const bodies = new WordIndex<number>();
  const inBodies = new Uint8Array(items.length);

  const joinOneByOne = (index: number, namesakes: number[]): boolean => {
    let misses = 0;
    for (const other of namesakes) {
      if (groups.find(other) === groups.find(index)) continue;
      if (jaccard(bodyWords(index), bodyWords(other)) >= BODY_SIMILARITY) groups.union(index, other);
      else if (++misses === MOST_MISSES) return false;
    }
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
    if (alike.size > 0) for (const other of namesakes) if (alike.has(other)) groups.union(index, other);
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
