/*
 * Checks the word index and the grouping of notes against the plain way of comparing every pair.
 * Both shortcuts have to give exactly the same answer, over hundreds of made-up texts with small
 * and large vocabularies.
 */
import { expect, test } from 'vitest';
import { groupAlikeNotes } from './near-pairs.ts';
import { jaccard, tokenSet } from './similarity.ts';
import { item, wordSource } from './testing/items.ts';
import { UnionFind } from './union-find.ts';
import { WordIndex } from './word-index.ts';

test('words are runs of letters or digits; a letter alone is none, a digit alone is one', () => {
  expect([...tokenSet('A naïve v2 of Step 3: step ①, 日本')]).toEqual([
    'nai',
    've',
    'v2',
    'of',
    'step',
    '3',
    '1',
    '日本',
  ]);
  // Two empty sets are unlike, not equal, so texts without words do not fold for having none.
  expect(jaccard(new Set(), new Set())).toBe(0);
});

test.each([
  [0.5, 12, 8],
  [0.8, 6, 10],
  [0.9, 40, 10],
  [0.5, 4, 3000],
  [0.9, 6, 400],
])('the index finds what comparing all would: least %f, %i words of %i', (least, count, vocabulary) => {
  const words = wordSource(count);
  const texts = Array.from({ length: 400 }, () => `all ${words(count, vocabulary)}`);
  // An empty text and 50 repeats are added, to cover sets without words and sets that are equal.
  const sets = [...texts, '', ...texts.slice(0, 50)].map(tokenSet);
  const index = new WordIndex<number>();
  for (const [position, set] of sets.entries()) {
    const expected = sets.slice(0, position).flatMap((other, at) => (jaccard(set, other) >= least ? [at] : []));
    // The search comes before the set is added, so a set does not find itself, and the matches
    // have to come in the order of adding.
    expect(index.near(set, least)).toEqual(expected);
    index.add(position, set);
  }
});

test.each([
  ['few notes share a title', 40],
  ['many do', 4],
])('the groups are those of comparing every pair, where %s', async (_, titleVocabulary) => {
  const words = wordSource(titleVocabulary);
  const notes = Array.from({ length: 500 }, (_, at) =>
    item(`claude:memory:${at}`, words(3, titleVocabulary), `own${at} ${words(6, 30)}`),
  );
  const sets = notes.map(({ title, body }) => ({ title: tokenSet(title), body: tokenSet(body) }));
  const expected = new UnionFind(notes.length);
  for (const [i, a] of sets.entries()) {
    for (const [j, b] of sets.slice(0, i).entries()) {
      const hasTitles = a.title.size >= 2 && b.title.size >= 2;
      // These limits repeat the constants in near-pairs.ts and have to change with them.
      if (hasTitles && jaccard(a.title, b.title) >= 0.8 && jaccard(a.body, b.body) >= 0.5) expected.union(i, j);
    }
  }
  const groups = await groupAlikeNotes(notes);
  expect(groups).toEqual(expected.groups(notes));
  // Makes sure that something was folded: without any fold the comparison above would prove
  // little.
  expect(groups.length).toBeLessThan(notes.length);
});
