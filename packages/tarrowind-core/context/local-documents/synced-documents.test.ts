/*
 * Puts real files and a sync state under the home directory and then asks syncedDocuments, so
 * loading, scoring, cutting and filtering are tested together. A file is found only when its key
 * is listed. State and files are read afresh for each request, so a test can sync again halfway.
 */
import { homedir } from 'node:os';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { syncedDocuments } from './synced-documents.ts';

/** Lists these keys as synced, each a day after the one before, with its key as its id and its folder as its kind. */
function listAsSynced(keys: string[]): void {
  const entries = keys.map((key, index) => [
    key,
    {
      document_id: key,
      kind: key.split('/')[0],
      scope: 'project',
      version_number: 3,
      last_synced_at: new Date(Date.UTC(2026, 0, 1 + index)).toISOString(),
    },
  ]);
  // Replaces the whole list, so what an earlier call synced is no longer found, even where its
  // file remains.
  writeFiles(homedir(), { '.config/vextal/state.json': JSON.stringify({ documents: Object.fromEntries(entries) }) });
}

function sync(files: FolderContents): void {
  writeFiles(`${homedir()}/.claude`, files);
  listAsSynced(Object.keys(files));
}

const hitsOf = async (request: object) => (await syncedDocuments.search(request)).hits;
const documentsOf = async (request: unknown) => (await syncedDocuments.read(request)).documents;

test('scores title, path and at most five matches, and orders equal scores by path', async () => {
  sync({
    'plans/B.md': 'refund',
    'plans/refund.md': `# Refunds\n${'refund '.repeat(7)}`,
    'plans/a.md': 'REFUND',
    'plans/none.md': 'nothing',
    'skills/c.md': 'refund aaaaa',
  });
  // For refund.md the title gives 3, the path 2 and the text 5, though it holds the word eight
  // times. The word repeated in the query counts once.
  expect(await hitsOf({ query: 'Refund, refund!', kinds: ['plans'] })).toMatchObject([
    { path: 'plans/refund.md', score: 10, title: 'Refunds', matched_via: 'local-text', version_number: 3 },
    { path: 'plans/a.md', score: 1 },
    { path: 'plans/B.md', score: 1 },
  ]);
  // Matches do not overlap: "aaaaa" holds "aa" twice, which makes 3 with "refund". The empty list
  // of kinds lets the skill in.
  expect(await hitsOf({ query: 'aa refund', kinds: [], limit: 2 })).toMatchObject([{ score: 10 }, { score: 3 }]);
  expect(await hitsOf({ query: 'a ?! r' })).toEqual([]);
  sync({ 'plans/a.md': '新しいログイン画面の設計', 'plans/b.md': '画像' });
  expect(await hitsOf({ query: 'ログインのエラーを直して' })).toMatchObject([{ path: 'plans/a.md', score: 1 }]);
  await expect(hitsOf({ query: 7 })).rejects.toThrow('query is required');
});

// The last case has 159 units before the ellipsis: "one " takes 4 and 77 emoji 154, and the unit
// left over would split the next one.
test.each([
  ['the line of the first term that occurs', 'has two\r\n  has one \r\n', 'has one'],
  ['the first line with text, when only the path fits', ' \n  first\nsecond', '  first'],
  ['the right line behind letters that grow in lower case', `${'İ'.repeat(20)}\none\nother line\nmore`, 'one'],
  ['cut between characters', `one ${'😀'.repeat(100)}`, `one ${'😀'.repeat(77)}…`],
])('the excerpt is %s', async (_, text, excerpt) => {
  sync({ 'plans/a.md': text });
  // "plans" occurs in the path alone, so each case scores at least 2 and is a hit even when its
  // text holds no term.
  expect(await hitsOf({ query: 'plans one two' })).toMatchObject([{ excerpt }]);
});

test.each([
  ['plans/a.md', '## Second level\n#\nloose\n#\tThe title \r\n', 'The title'],
  ['schemas/Orders.JSON', '{}', 'Orders'],
  ['skills/deploy/SKILL.md', 'no heading', 'deploy'],
])('the title of %s', async (key, text, title) => {
  sync({ [key]: text });
  expect(await documentsOf({})).toMatchObject([{ title }]);
});

// In the second case the first emoji would take units 16,000 and 16,001, so it is dropped whole
// and 15,999 remain.
test.each([
  ['€'.repeat(20_000), '€'.repeat(16_000)],
  [`${'€'.repeat(15_999)}😀😀`, '€'.repeat(15_999)],
])('a long text is cut to 16,000 units, between characters (%#)', async (text, content) => {
  sync({ 'plans/a.md': text });
  expect(await documentsOf({})).toMatchObject([{ content }]);
});

test('takes each file from the first root that has it, and none from outside the roots', async () => {
  expect(await syncedDocuments.search({ query: 'any' })).toEqual({ hits: [], synced_at: null });
  writeFiles(homedir(), {
    '.claude/plans/a.md': 'first root',
    '.config/vextal/plans/a.md': 'hidden',
    '.config/vextal/plans/b.md': 'second root',
    '.ssh/id': 'private key',
  });
  // The folder opens but cannot be read as a file. The last key climbs to the home directory from
  // the second root, the one before it from the first.
  listAsSynced([
    'plans/b.md',
    'plans/a.md',
    'plans/deleted.md',
    'plans',
    'a\0b',
    '../.ssh/id',
    'plans/../../../.ssh/id',
  ]);
  // Documents come by path, not in the order listed. The time is that of plans/a.md, the second
  // key, because later keys that gave no document do not count.
  expect(await syncedDocuments.read(null)).toMatchObject({
    documents: [{ content: 'first root' }, { content: 'second root' }],
    synced_at: '2026-01-02T00:00:00.000Z',
  });
});

test('bounds the number of answers, and reads one document by id whatever else is asked', async () => {
  sync(Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`plans/${index}.md`, 'text'])));
  // A limit that is no number falls back to the default of 20; numbers are rounded down and kept
  // within 1 and 50.
  const counts = [undefined, '5', -1, 2.9, 1000].map(async (limit) => (await documentsOf({ limit })).length);
  expect(await Promise.all(counts)).toEqual([20, 20, 1, 2, 50]);
  expect(await hitsOf({ query: 'text' })).toHaveLength(8);
  expect(await documentsOf({ document_id: 'plans/59.md', kinds: ['skills'] })).toMatchObject([{ id: 'plans/59.md' }]);
  expect(await documentsOf({ document_id: 'unknown' })).toEqual([]);
});
