/*
 * Runs `consolidateNotes` on small sets of items and checks each stage by its outcome: which items
 * fold into one note, what the note says and under which key, which notes get room, and what
 * forgotten texts do. The last test checks the patterns for document paths by themselves.
 */
import { expect, test } from 'vitest';
import { contentHash, fnv1aHex } from '../host-files/text-identity.ts';
import { isNoteDocumentPath, isPlanDocumentPath, isSkillDocumentPath } from './document-paths.ts';
import { consolidateNotes } from './notes.ts';
import { item } from './testing/items.ts';

// The body limit is 0.5: `aa bb cc` and `aa bb dd` share 2 of 4 words and fold, while `aa bb cc`
// and `aa bb dd ee` share 2 of 5 and do not. The last pair shares 3 of 4, but a title of one word
// is too short to compare. Bodies of two words are too short to match by their words in any order.
test.each([
  ['the same text', 1, 'One', 'Use pnpm', 'Two', 'Use pnpm\r\n'],
  ['the same words outside the headings', 1, 'One', 'Tests run, then lint', 'Two', '# Order\nlint; THEN tests run run'],
  ['the same two words', 2, 'One', 'use pnpm', 'Two', 'pnpm use'],
  ['like titles and half the words', 1, 'Refund rounding', 'aa bb cc', 'rounding, refund', 'aa bb dd'],
  ['like titles and fewer', 2, 'Refund rounding', 'aa bb cc', 'Refund rounding', 'aa bb dd ee'],
  ['a title of one word', 2, 'Refunds', 'aa bb cc', 'Refunds', 'aa bb cc dd'],
])('two memories with %s make %i', async (_, count, titleA, bodyA, titleB, bodyB) => {
  const { notes, merged } = await consolidateNotes([
    item('claude:memory:a', titleA, bodyA),
    item('codex:memory:b', titleB, bodyB),
  ]);
  expect([notes.length, merged]).toEqual([count, 2 - count]);
});

test.each([
  ['the same words', 'Backend calls frontend', 'Frontend calls backend', 2],
  ['like titles', 'Shop server for Germany runs on port 4000', 'Shop server for France runs on port 4000', 2],
  ['the same text', 'Backend calls frontend', 'Backend calls frontend', 1],
])('two lines of one file with %s, and a copy of each in another', async (_, one, two, count) => {
  const title = 'Shop server';
  const lines = [one, two].map((text, at) => item(`claude:memory:x/MEMORY.md#line${at}`, title, text, 4 - at * 3));
  // A copy is reworded a little, and read in the other order. In a wrong pair one text would stand for both.
  const copies = [two, one].map((text, at) => item(`codex:memory:MEMORY.md#${at}`, title, `${text} now`, 2 + at));
  for (const items of [lines, [...lines, ...copies]]) {
    const { notes } = await consolidateNotes(items);
    expect(new Set(notes.map(({ body }) => body.replace(' now', ''))).size).toBe(count);
    expect(notes).toHaveLength(count);
  }
});

test('the newest copy stands for a note, which names all sources, in whatever order they were read', async () => {
  const items = [
    item('codex:memory:b', 'Refund Rounding', 'round once at the very end', 2, { scope: 'unscoped' }),
    item('claude:memory:a', 'Refund rounding', 'round once at the end', 1, { scope: 'suggested' }),
    item('claude:memory:c', 'Refund rounding', 'round once at the end', 1, {
      scope: 'unscoped',
      displayPath: '~/claude:memory:a',
      updated_at: 'never',
    }),
    item('claude:plan:a', 'Refund rounding', 'round once at the end'),
  ];
  // A new key comes from the member whose item key sorts first, not from the newest member, whose
  // title and body the note shows.
  const key = `refund-rounding-${fnv1aHex('claude:memory:a')}`;
  const { notes } = await consolidateNotes(items);
  // Three items give two sources, as the two from claude have the same host, path and hash. The
  // time `never` cannot be parsed and so comes last, and the plan is passed over.
  expect(notes).toEqual([
    {
      note_key: key,
      path: `memory/${key}.md`,
      title: 'Refund Rounding',
      body: items[0]!.body,
      content_hash: items[0]!.content_hash,
      updated_at: items[0]!.updated_at,
      vextal_hosts: ['claude', 'codex'],
      vextal_sources: [
        { h: 'claude', p: '~/claude:memory:a', c: items[1]!.content_hash },
        { h: 'codex', p: '~/codex:memory:b', c: items[0]!.content_hash },
      ],
      sources_total: 2,
      item_keys: ['claude:memory:a', 'claude:memory:c', 'codex:memory:b'],
      agents_disagree: true,
      scope: 'suggested',
    },
  ]);
  expect((await consolidateNotes(items.toReversed())).notes).toEqual(notes);
});

// The keys `Zeta` and `alpha` differ in case on purpose: by plain character codes `Zeta` would
// come first, but `alpha` is expected.
test('of two stored keys the frozen one stays, else the first; a note that splits keeps its key once', async () => {
  const keysOf = async (bodyB: string, keyB: string, frozenKeys: string[] = []) => {
    const items = [item('claude:memory:a', 'A', 'same'), item('codex:memory:b', 'B', bodyB)];
    const previousKeys = { 'claude:memory:a': 'Zeta', 'codex:memory:b': keyB };
    return (await consolidateNotes(items, { previousKeys, frozenKeys })).notes.map(({ note_key }) => note_key);
  };
  expect(await keysOf('same', 'alpha')).toEqual(['alpha']);
  expect(await keysOf('same', 'alpha', ['Zeta'])).toEqual(['Zeta']);
  // The bodies no longer fold, yet both items were stored under `Zeta`. The first group keeps it
  // and the second gets a suffix.
  expect(await keysOf('other', 'Zeta')).toEqual(['Zeta', 'Zeta-2']);
});

test('room goes to the picked, the frozen, the disputed, the stored, the shared and the new, in this order', async () => {
  // Down to the shared note the times fall as the rank rises, from 6 for shared to 2 for picked,
  // so sorting by time alone would fail. The nine items make seven notes: the shared pair has one
  // text, and the disputed pair the same words in another order, hence different hashes.
  const items = [
    item('claude:memory:old', 'old', 'old', 7),
    item('claude:memory:new', 'new', 'new', 8),
    item('claude:memory:shared', 'shared', 'shared', 6),
    item('codex:memory:shared', 'shared', 'shared', 6),
    item('claude:memory:stored', 'stored', 'stored', 5),
    item('claude:memory:one', 'disputed', 'aa bb cc', 4),
    item('claude:memory:two', 'disputed', 'cc bb aa', 4),
    item('claude:memory:frozen', 'frozen', 'frozen', 3),
    item('claude:memory:picked', 'picked', 'picked', 2),
  ];
  const previousKeys = { 'claude:memory:stored': 's', 'claude:memory:frozen': 'f' };
  const options = { previousKeys, frozenKeys: ['f'], includedItemKeys: ['claude:memory:picked'] };
  const { notes, overflow, overCap } = await consolidateNotes(items, { ...options, cap: 4 });
  expect(notes.map(({ title }) => title)).toEqual(['picked', 'frozen', 'disputed', 'stored']);
  expect(overflow.map(({ title }) => title)).toEqual(['shared', 'new', 'old']);
  expect(overCap).toMatchObject({ cap: 4, total: 7, picked: 1, overPicked: false, overflow: { length: 3 } });
  expect(overCap?.fits.map(({ picked }) => picked)).toEqual([true, false, false, false]);

  // Seven notes just fill a cap of seven, which is no overflow and needs no report.
  expect((await consolidateNotes(items, { cap: 7 })).overCap).toBeNull();
  const includedItemKeys = ['claude:memory:old', 'claude:memory:new'];
  // Two picked notes for one place: being picked puts a note first but does not raise the cap.
  expect((await consolidateNotes(items, { cap: 1, includedItemKeys })).overCap?.overPicked).toBe(true);
});

test('a forgotten text stays out wherever it lies; a forgotten item that changed becomes a question', async () => {
  // The hash alone keeps out the moved copy, though its host and key differ. The same key with
  // another hash leads to a suggestion, which lists the forgotten hash once although it was given
  // twice. The last entry names another host and leaves `Kept` alone.
  const forgotten = { host: 'claude', item_key: 'claude:memory:a', content_hash: contentHash('forgotten') };
  const result = await consolidateNotes(
    [
      item('codex:memory:moved', 'Moved', 'forgotten'),
      item('claude:memory:a', 'Changed', 'changed'),
      item('claude:memory:b', 'Kept', 'kept'),
    ],
    {
      suppressions: [
        forgotten,
        { ...forgotten, id: 'twice' },
        { host: 'codex', item_key: 'claude:memory:b', content_hash: 'other' },
      ],
    },
  );
  expect(result).toMatchObject({
    notes: [{ title: 'Kept' }],
    suppressed: [{ item_key: 'codex:memory:moved' }],
    suggestions: [{ title: 'Changed', suppressed_hashes: [forgotten.content_hash] }],
  });
});

test('a document path has one plain name, in the folder of its kind', () => {
  // `memory/a..b.md` fits the pattern and is refused only for its two dots. The path with 247
  // letters has 7 + 247 + 3 = 257 characters, one more than allowed.
  const unsafe = ['memory/../a.md', 'memory/a..b.md', 'memory/.a.md', 'memory/a/b.md', 'memory/é.md', 'memory/a.md\n'];
  const paths = ['memory/a_1.b-c.md', 'plans/a.md', 'skills/a/SKILL.md', `memory/${'a'.repeat(247)}.md`, ...unsafe];
  const accepted = [isNoteDocumentPath, isPlanDocumentPath, isSkillDocumentPath].map((isPath) => paths.filter(isPath));
  expect(accepted).toEqual([['memory/a_1.b-c.md'], ['plans/a.md'], ['skills/a/SKILL.md']]);
});
