/*
 * Checks how an exported memories file is split into entries, how equal entries are told apart,
 * and which files are refused. The splitting cases call the parser on bare text; the others write
 * a file into a home folder and go through the whole reader.
 */
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { fnv1aHex } from '../../host-files/text-identity.ts';
import { thisComputer } from '../testing/reading.ts';
import { parseCursorExport, readCursorExport } from './memories-export.ts';

function read(name: string, text: string) {
  const { home, root } = thisComputer();
  writeFiles(home, { [name]: text });
  return readCursorExport(join(home, name), home, root);
}

// In the first row the blank line closes the bullet, so the indented line after it is lost, and
// the dot inside v1.2 ends no title because no space follows it.
test.each([
  ['---\na: 1\n---\n- Use v1.2. It is\n  stable\n\n  not this\n* short', [['Use v1.2', 'Use v1.2. It is stable']]],
  [
    'Dropped\n## One\nFirst\n## Empty\n## Two\n\nSecond',
    [
      ['One', 'First'],
      ['Two', 'Second'],
    ],
  ],
  ['# Title\nJust one', [['Title', '# Title\nJust one']]],
  ['Zones — islands are far', [['Zones', 'Zones — islands are far']]],
  ['short', []],
  ['- short\n- 用中文回复', [['用中文回复', '用中文回复']]],
  ['用中文回复', [['用中文回复', '用中文回复']]],
])('the entries of %j', (text, entries) => {
  expect(parseCursorExport(text).map(({ title, body }) => [title, body])).toEqual(entries);
});

test('identical entries get keys of their own', async () => {
  // The first of three equal entries keeps the plain key; only the later ones get a number.
  const key = `cursor:memory:export-${fnv1aHex('a.MDC')}#use-pnpm-${fnv1aHex('Use pnpm')}`;
  const { items } = await read('a.MDC', '- Use pnpm\n'.repeat(3));
  expect(items.map(({ item_key }) => item_key)).toEqual([key, `${key}-2`, `${key}-3`]);
});

test.each([
  ['shop/.cursor/rules/a.mdc', '- A valid entry', 'needs_attention'],
  ['a.txt', '- A valid entry', 'format_unsupported'],
  ['a.md', '', 'format_unsupported'],
])('%s holding %j is refused', async (name, text, status) => {
  expect(await read(name, text)).toMatchObject({ status, items: [], skipped: { length: 1 } });
});
