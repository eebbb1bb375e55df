/*
 * Checks which checkout a folder is said to belong to, and that a worktree whose pointers don't
 * agree becomes "unknown". Each test gets a new repository with a linked worktree, then changes
 * files in it and asks again. Three pointers have to fit: the worktree's `.git` names a git
 * directory, whose `commondir` names the repository and whose `gitdir` names that `.git` again.
 */
import { cpSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { writeFiles } from '../testing/folder-contents.ts';
import { checkoutWithWorktree } from '../testing/git-worktree.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { bareCloneOf, resolveGitWorkspaceIdentity } from './git-identity.ts';

const GIT_DIR = 'main/.git/worktrees/feature';
const DOT_GIT = 'trees/feature/.git';

let folder: string;
let main: string;
let worktree: string;
beforeEach(() => {
  folder = temporaryFolder();
  ({ main, worktree } = checkoutWithWorktree(folder));
});

const path = (name: string) => join(folder, name);
const put = (name: string, text: string) => writeFiles(folder, { [name]: text });
const at = (root: string, state: string) => ({ checkout_root: root, repository_root: root, state });

test('tells a main checkout from its worktree, from any folder inside and through links', async () => {
  mkdirSync(join(worktree, 'src'));
  // By the link's own path the climb would go on to `folder` and miss the worktree, so the real
  // path is taken first.
  symlinkSync(join(worktree, 'src'), path('shortcut'));
  expect(await resolveGitWorkspaceIdentity(main)).toEqual(at(main, 'main'));
  expect(await resolveGitWorkspaceIdentity(path('shortcut'))).toEqual({
    ...at(worktree, 'worktree'),
    repository_root: main,
  });
});

test('takes relative pointers and Windows line ends', async () => {
  put(DOT_GIT, `gitdir:\t../../${GIT_DIR}\r\n`);
  // Resolved against the git directory, from which four levels up is `folder`. The final line end
  // may be missing.
  put(`${GIT_DIR}/gitdir`, `../../../../${DOT_GIT}`);
  expect(await resolveGitWorkspaceIdentity(worktree)).toMatchObject({ state: 'worktree', repository_root: main });
});

test('the empty .git by which Codex guards a folder hides no checkout', async () => {
  mkdirSync(join(worktree, 'src/.git'), { recursive: true });
  expect(await resolveGitWorkspaceIdentity(join(worktree, 'src'))).toMatchObject({ state: 'worktree' });
  // No other checkout is found up to the root, so the empty `.git` counts after all.
  mkdirSync(path('.git'));
  expect(await resolveGitWorkspaceIdentity(folder)).toEqual(at(folder, 'main'));
});

test('a submodule is a main checkout', async () => {
  // Without a `commondir`, a git directory outside `.git/worktrees` makes a main checkout; inside
  // it, the answer would be "unknown".
  writeFiles(main, { 'lib/.git': 'gitdir: ../.git/modules/lib\n', '.git/modules/lib/HEAD': '' });
  expect(await resolveGitWorkspaceIdentity(join(main, 'lib'))).toEqual(at(join(main, 'lib'), 'main'));
});

test('outside a checkout there is none; of a missing folder, a file or one too deep nothing is known', async () => {
  // Lies 64 levels below main. The climb covers 64 folders, the start included, so it ends just
  // short of main and can't tell that there is no checkout.
  const deep = join(main, 'd/'.repeat(63), 'd');
  mkdirSync(deep, { recursive: true });
  expect(await resolveGitWorkspaceIdentity(folder)).toEqual(at(folder, 'none'));
  for (const start of [path('missing'), path(DOT_GIT), deep]) {
    expect(await resolveGitWorkspaceIdentity(start)).toEqual(at(start, 'unknown'));
  }
});

/**
 * The content stays reachable through the link, so the link alone makes the difference.
 */
function replaceByLink(name: string): void {
  renameSync(path(name), path(`${name}.real`));
  symlinkSync(path(`${name}.real`), path(name));
}

// The damage is given as functions because the table is built before `beforeEach` has set
// `folder`.
test.each<[string, () => void]>([
  ['.git is a link', () => replaceByLink(DOT_GIT)],
  ['its git directory is a link', () => replaceByLink(GIT_DIR)],
  ['.git has a second line', () => put(DOT_GIT, `gitdir: ${path(GIT_DIR)}\n\n`)],
  ['.git is over 8 KiB', () => put(DOT_GIT, `gitdir:${' '.repeat(8192)}${path(GIT_DIR)}`)],
  ['a pointer holds a NUL', () => put(`${GIT_DIR}/commondir`, '../\0/../..')],
  ['commondir is gone', () => rmSync(path(`${GIT_DIR}/commondir`))],
  ['the back-pointer names another checkout', () => put(`${GIT_DIR}/gitdir`, path('main/.git'))],
  ['the back-pointer names nothing', () => put(`${GIT_DIR}/gitdir`, path('gone/.git'))],
  [
    'the repository is not named .git',
    () => {
      // The relative `commondir` moves along and the back-pointer still fits, which leaves the
      // repository's name as the only mismatch.
      renameSync(path('main/.git'), path('main/bare'));
      put(DOT_GIT, `gitdir: ${path('main/bare/worktrees/feature')}`);
    },
  ],
  [
    'a forged git directory claims the repository from outside',
    () => {
      // The copied `gitdir` still names the worktree, so the pointers agree. What fails is the
      // place: `forged` is not inside the repository's `worktrees` folder.
      cpSync(path(GIT_DIR), path('forged'), { recursive: true });
      put('forged/commondir', path('main/.git'));
      put(DOT_GIT, `gitdir: ${path('forged')}`);
    },
  ],
])('a worktree is unknown when %s', async (_, damage) => {
  damage();
  expect(await resolveGitWorkspaceIdentity(worktree)).toEqual(at(worktree, 'unknown'));
});

test.each<[string, string, Record<string, string>]>([
  ['a folder without a repository', 'plain', {}],
  ['a checkout', 'main', { HEAD: 'ref: refs/heads/main\n' }],
])('what was unpacked in %s is no worktree of a bare clone', async (_, name, files) => {
  const posing = path(`${name}/worktrees/posing`);
  writeFiles(path(name), files);
  // The folder poses as its own git directory, and its pointers agree. Only the supposed clone
  // gives it away: `plain` has no `HEAD`, and `main` has a `.git`.
  writeFiles(posing, { '.git': 'gitdir: .', commondir: '../..', gitdir: join(posing, '.git') });
  expect(await bareCloneOf(await resolveGitWorkspaceIdentity(posing))).toBeUndefined();
});
