import { symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { expect, test } from 'vitest';
import { collectGitRemotes, findGitRoot, readOriginRemote } from './git-origin.ts';
import { addOrigin, folderAtHome } from './testing/folders.ts';

const origin = (name: string) => `[remote "origin"]\n\turl = https://git.example/${name}.git\n`;

test('a folder inside a worktree has the worktree as its root and the origin of the main checkout', async () => {
  const { main, worktree } = checkoutWithWorktree(homedir());
  addOrigin(main, 'git.example/shop');
  const inside = folderAtHome('trees', 'feature', 'src');
  expect(await findGitRoot(inside)).toBe(worktree);
  expect(await readOriginRemote(inside)).toBe('git.example/shop');
});

test('an empty .git, by which Codex guards a folder for a moment, changes neither its root nor its origin', async () => {
  writeFiles(homedir(), { 'shop/.git/config': origin('shop') });
  const inside = folderAtHome('shop', 'till');
  folderAtHome('shop', 'till', '.git');
  expect(await findGitRoot(inside)).toBe(join(homedir(), 'shop'));
  expect(await readOriginRemote(inside)).toBe('git.example/shop');
});

test('below thousands of levels that do not exist, the nearest checkout is found however deep it lies', async () => {
  writeFiles(homedir(), { 'outer/.git/config': origin('outer') });
  const inner = folderAtHome('outer', 'a/'.repeat(100));
  const missing = join(inner, 'b/'.repeat(30_000));
  expect(await readOriginRemote(missing)).toBe('git.example/outer');
  writeFiles(inner, { '.git/config': origin('inner') });
  expect(await readOriginRemote(missing)).toBe('git.example/inner');
});

test.each([
  ['quotes, CRLF and a comment', '[remote  "origin"] ; ours\r\n url = "git@git.example:a.git" \r\n', 'git.example/a'],
  ['a password', '[remote "origin"]\nurl=https://robin:secret@git.example/a', 'git.example/a'],
  ['other remotes around', `[remote "fork"]\nurl = x/y\n${origin('a')}url = x/z`, 'git.example/a'],
  ['a url of the next section only', '[remote "origin"]\npushurl = x/y\n[submodule "s"]\nurl = x/z', null],
  ['exactly 64 KiB', origin('a').padEnd(65_536), 'git.example/a'],
  ['one byte more', origin('a').padEnd(65_537), null],
])('a configuration with %s', async (_, config, expected) => {
  writeFiles(homedir(), { 'app/.git/config': config });
  expect(await readOriginRemote(join(homedir(), 'app'))).toBe(expected);
});

test.each(['.git', '.git/config'])(
  'a linked %s gives no origin, not even that of the checkout around',
  async (name) => {
    writeFiles(homedir(), { 'outer/.git/config': origin('outer') });
    folderAtHome('outer', 'app', name, '..');
    symlinkSync(join(homedir(), 'outer', name), join(homedir(), 'outer', 'app', name));
    expect(await readOriginRemote(join(homedir(), 'outer', 'app'))).toBeNull();
  },
);

test('a folder of repositories gives their distinct origins, from its first 64 plain children', async () => {
  const folder = folderAtHome('code');
  for (let filler = 0; filler < 60; filler++) folderAtHome('code', `m${filler}`);
  writeFiles(folder, {
    '.hidden/.git/config': origin('hidden'),
    'a/.git/config': origin('one'),
    'b/.git/config': origin('two'),
    'c/.git/config': origin('one'),
    'file.txt': '',
    'node_modules/.git/config': origin('library'),
    'y/.git/config': origin('last'),
    'z/.git/config': origin('beyond'),
  });
  expect(await collectGitRemotes(folder)).toEqual(['git.example/one', 'git.example/two', 'git.example/last']);
  expect(await findGitRoot(folder)).toBe(folder);
  expect(await collectGitRemotes(join(folder, 'missing'))).toEqual([]);
});
