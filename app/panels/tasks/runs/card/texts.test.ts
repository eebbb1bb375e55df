/*
 * Checks the pure text and path functions of the card without a page or a host. Most cases sit on
 * either side of a limit, so moving a limit by one breaks a row here. The last test works
 * differently: it parses the reordered text again, to prove that reordering loses nothing.
 */
import type { CliUsageView, MemoryActivity, SavedFileView } from '@tarrowind/shared/agent/views/run-status.ts';
import { expect, test } from 'vitest';
import { fileFacts, fullPath, listedFiles } from './saved-file-rules.ts';
import { actionParts, cliUsageText, instructionsPreview, memoryText } from './texts.ts';

/**
 * The smallest valid record; the tests spread it and replace the one field they are about.
 */
const file: SavedFileView = { name: 'file-1', path: 'a', bytes: 1, mediaType: 'text/plain', operation: 'edit' };

test.each([
  [1, '1 byte'],
  [999, '999 bytes'],
  [1_000, '1.0 KB'],
  [999_999, '1000.0 KB'],
  [1_000_000, '1.0 MB'],
  [-1, 'Size unknown'],
  [1.5, 'Size unknown'],
])('a size of %d reads %s', (bytes, size) => {
  expect(fileFacts({ ...file, bytes })).toBe(`${size} · Saved by an edit`);
});

test('a path that could lead out of the folder is not listed', () => {
  // Just two may pass. The a/.. entry has its dots at the very end, and a..b/..c has dots inside
  // longer names, which a plain search for two dots would wrongly refuse.
  const paths = ['', '/etc/passwd', '../a', 'a/../b', 'a\\..\\b', 'a/..', 'a..b/..c', 'src/a.ts'];
  const listed = listedFiles(paths.map((path) => ({ ...file, path })));
  expect(listed.map(({ path }) => path)).toEqual(['a..b/..c', 'src/a.ts']);
});

test('a copied path is joined as its folder is written', () => {
  expect(fullPath('C:\\work\\', 'src/a.ts')).toBe('C:\\work\\src\\a.ts');
  // Mixed separators: the slash wins, the backslash stays as part of a name, and both trailing
  // slashes are removed.
  expect(fullPath('/work/a\\b//', 'src/a.ts')).toBe('/work/a\\b/src/a.ts');
});

// Three are queued, two of them held. Once the task has ended they are told apart as 2 and 1;
// while it runs they are one count of 3.
test.each([
  ['completed', 'queued', ' · 2 pending review in the project inbox · 1 queued until completion'],
  ['aborted', 'not-saved', ' · 2 pending in the project inbox (task did not complete) · 1 not saved'],
  ['running', 'queued', ' · 3 queued until completion'],
] as const)('the memories of a task that is %s', (state, saving, tail) => {
  const memory: MemoryActivity = { searches: 1, reads: 4, queued: 3, held: 2, saved: [], state: saving };
  expect(memoryText(memory, state)).toBe(`Vextal: 1 searches · 4 documents read · 0 memories saved${tail}`);
});

test('a CLI’s usage says what is not known', () => {
  const usage = {
    reportedModels: ['big', 'small'],
    inputTokens: 12,
    outputTokens: 3,
    durationMs: 2_500,
    scope: 'main-agent-turn',
    reporting: 'confirmed',
  } as CliUsageView;
  // 2,500 ms read 3s because 2.5 rounds up. 'confirmed' has no entry among the report texts and so
  // gets the default wording.
  expect(cliUsageText(usage)).toBe(
    'big, small · 12 input · 3 output tokens · 3s · Main agent only; child usage unknown · CLI charge unknown · Reported to Vextal',
  );
  // One missing count is enough to make the whole usage unknown: the 12 input tokens are still
  // there but are not shown.
  expect(
    cliUsageText({ ...usage, reportedModels: [], outputTokens: null, scope: 'unknown', reporting: 'unconfirmed' }),
  ).toBe(
    'Model not reported · Token usage unknown · 3s · Usage scope unknown · CLI charge unknown · Vextal report unconfirmed',
  );
});

// Nine lines come to only 17 characters, so that row folds by its lines alone. In the emoji row a
// cut at 180 keeps the a, 89 whole pairs and half of the next; the half is dropped, leaving 179
// units before the ellipsis.
test.each([
  ['600 characters', 'a'.repeat(600), null],
  ['601 characters', 'a'.repeat(601), `${'a'.repeat(180)}…`],
  ['8 lines', `${'a\n'.repeat(7)}a`, null],
  ['9 lines', `${'a\n'.repeat(8)}a`, 'a a a a a a a a a'],
  ['an emoji at the cut', `a${'🌊'.repeat(300)}`, `a${'🌊'.repeat(89)}…`],
])('the preview of instructions with %s', (_, text, preview) => {
  expect(instructionsPreview(text)).toBe(preview);
});

// The second member lists the first two keys expected. The strings contain line breaks and quotes
// that look like the start of another member, and nested objects have a command or args of their
// own, which must not be taken for the outer one.
test.each<[object, string[]]>([
  [
    { executable: 'node', hash: 'a', args: ['-e', '{\n  "command": 1,\n  "b"'], files: [{ args: 1 }] },
    ['args', 'executable'],
  ],
  [{ threadId: 'a', env: { command: 'no' }, command: 'rm -r a,\n  "b"' }, ['command', 'threadId']],
  [{ root: 'a', content: '{}' }, ['root', 'content']],
  [
    [{ command: 'no' }, { path: 'a' }],
    ['0', '1'],
  ],
  [{}, []],
])('of an action, the command comes first, and nothing is lost: %j', (asked, first) => {
  const json = JSON.stringify(asked, null, 2);
  const action = JSON.parse(actionParts(json).action);
  // Equality ignores the order of keys, so this line proves completeness and the next one the
  // order.
  expect(action).toEqual(asked);
  expect(Object.keys(action).slice(0, 2)).toEqual(first);
  // The array case is left out here, because a caution is split off only in front of an opening
  // brace.
  if (json.startsWith('{'))
    expect(actionParts(`Mind this.\n\n${json}`)).toEqual({ ...actionParts(json), caution: 'Mind this.' });
});
