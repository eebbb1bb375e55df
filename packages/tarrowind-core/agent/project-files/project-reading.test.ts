import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { FileRefusal, fileProblem } from './file-refusal.ts';
import { listProjectDirectory } from './list-directory.ts';
import { LINKED_PROJECT_PATH } from './project-path.ts';
import { readProjectFilePage } from './read-page.ts';
import { linkDuring, plantMarkers } from './testing/marker-tree.ts';

function projectWith(files: Record<string, string>): string {
  const root = temporaryFolder();
  writeFiles(root, files);
  return root;
}

test('nothing outside, hidden, secret or linked is read or listed', async () => {
  const root = projectWith({ 'src/app.ts': 'app', 'secretary.md': 'minutes' });
  const { forbiddenPaths } = plantMarkers(root);
  for (const path of [...forbiddenPaths, './src/app.ts', 'src//app.ts', 'C:x', 'src\\app.ts', 'a\tb', '.', '', 'src']) {
    await expect(readProjectFilePage(root, path), path).rejects.toThrow(FileRefusal);
  }
  for (const path of ['folder-link', '.ssh', 'secrets', '..', 'src/app.ts']) {
    await expect(listProjectDirectory(root, path), path).rejects.toThrow(FileRefusal);
  }
  const namesIn = async (path: string) => (await listProjectDirectory(root, path)).entries.map(({ name }) => name);
  expect(await namesIn('.')).toEqual(['config', 'hard-link.txt', 'keys', 'secretary.md', 'src', 'swapped']);
  expect([await namesIn('keys'), await namesIn('config')]).toEqual([[], []]);
  expect((await readProjectFilePage(root, 'secretary.md')).content).toBe('minutes');
});

test('a folder that is a link only while something in it is opened gives nothing of what is behind the link', async () => {
  const root = temporaryFolder();
  linkDuring(['lstat', 'open'], root, plantMarkers(root).outside);
  await expect(readProjectFilePage(root, 'swapped/note.txt')).rejects.toThrow(LINKED_PROJECT_PATH);
  await expect(listProjectDirectory(root, 'swapped/lib')).rejects.toThrow(LINKED_PROJECT_PATH);
});

test.runIf(process.platform === 'linux')(
  'a folder that becomes a link once it is open is still the one listed',
  async () => {
    const root = temporaryFolder();
    linkDuring(['readdir'], root, plantMarkers(root).outside);
    expect((await listProjectDirectory(root, 'swapped/lib')).entries).toEqual([{ name: 'a.txt', kind: 'file' }]);
  },
);

test('a missing file is told without a place on this computer', async () => {
  const problem = await readProjectFilePage(temporaryFolder(), 'src/typo.ts').catch(fileProblem);
  expect(problem).toBe('This file or folder does not exist.');
});

test('lists the first hundred names as a reader would order them', async () => {
  const fillers = Object.fromEntries(Array.from({ length: 147 }, (_, n) => [`z${n}`, '']));
  const { entries, ...rest } = await listProjectDirectory(projectWith({ ...fillers, c: '', 'B/x': '', a: '' }), '.');
  expect(rest).toEqual({ directory: '.', truncated: true });
  expect(entries).toHaveLength(100);
  expect(entries.slice(0, 3).map(({ name, kind }) => `${name} ${kind}`)).toEqual(['a file', 'B directory', 'c file']);
});

const LONG_LINE = 'x'.repeat(30_000);

test.each([
  ['a final line feed', 'a\nb\n', 1, { content: 'a\nb\n', totalLines: 3, nextLine: null }],
  ['the first page', `${'a\n'.repeat(199)}a`, 1, { totalLines: 200, nextLine: 121 }],
  ['the last page', `${'a\n'.repeat(199)}a`, 121, { content: `${'a\n'.repeat(79)}a`, nextLine: null }],
  ['a start behind the end', 'a', 5, { content: '', totalLines: 1, nextLine: null }],
  ['a long line after short ones', `a\nb\n${LONG_LINE}`, 1, { content: 'a\nb', nextLine: 3 }],
  ['bytes, not letters', `${'é'.repeat(5999)}a\n`.repeat(3), 1, { nextLine: 3 }],
])('pages: %s', async (_, text, startLine, page) => {
  expect(await readProjectFilePage(projectWith({ f: text }), 'f', startLine)).toMatchObject({ startLine, ...page });
});

test.each([
  ['a line beyond a page', LONG_LINE, 1],
  ['a binary file', 'a\0b', 1],
  ['a file over 2 MiB', 'a\n'.repeat(1024 * 1024 + 1), 1],
  ['line 0', 'a', 0],
  ['line 100001', 'a', 100_001],
])('refuses %s', async (_, text, startLine) => {
  await expect(readProjectFilePage(projectWith({ f: text }), 'f', startLine)).rejects.toThrow(FileRefusal);
});
