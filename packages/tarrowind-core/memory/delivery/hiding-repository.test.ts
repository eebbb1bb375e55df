/*
 * Compares what is worked out from the files of a repository with what Git itself reports, or with
 * a known prefix, for many layouts of checkouts. Each test builds its layout in a temporary
 * folder, then asks for the exclude file and prefix of a root, or for the repository that hides an
 * AGENTS.md there. The table's functions reshape the checkout and return the root to ask about.
 * Its shared body then writes the exclude block and expects the same location to be read back from
 * it.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { checkoutWithWorktree, moveToBareClone } from '@tarrowind/shared/testing/git-worktree.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { updateExcludeBlock } from './git-exclude.ts';
import { type ExcludeLocation, locateGitExclude } from './git-queries.ts';
import { findHidingRepository } from './hiding-repository.ts';

test.each<[string, (folder: string, main: string, worktree: string) => string]>([
  ['a folder of a checkout', (_, main) => join(main, 'apps', 'wéb [1]')],
  [
    'a folder that Codex guards while it runs a command',
    (_, main) => {
      // This `.git` is empty. Without a `HEAD` in it, the search has to go on upward to the main
      // checkout, which makes the prefix `apps/`.
      mkdirSync(join(main, 'apps', '.git'), { recursive: true });
      return join(main, 'apps');
    },
  ],
  ['a worktree', (_, __, worktree) => worktree],
  [
    'a worktree that was moved by hand',
    (folder, _, worktree) => {
      // The repository still notes the old place, so the new one is known only from the folder
      // that was asked about.
      renameSync(worktree, join(folder, 'moved'));
      return join(folder, 'moved');
    },
  ],
  [
    'a worktree of git-annex',
    (_, main, worktree) => {
      rmSync(join(worktree, '.git'));
      // The link leads straight to the worktree's Git folder, so there is no `gitdir:` line to
      // read.
      symlinkSync(relative(worktree, join(main, '.git/worktrees/feature')), join(worktree, '.git'));
      return worktree;
    },
  ],
  [
    'a worktree whose `.git` is a link to a file',
    (folder, _, worktree) => {
      renameSync(join(worktree, '.git'), join(folder, 'pointer'));
      symlinkSync(join(folder, 'pointer'), join(worktree, '.git'));
      return worktree;
    },
  ],
  [
    'a folder behind a link',
    (folder, main) => {
      mkdirSync(join(main, 'apps'));
      symlinkSync(join(main, 'apps'), join(folder, 'link'));
      return join(folder, 'link');
    },
  ],
  [
    'the worktree of a bare clone',
    (folder, _, worktree) => {
      moveToBareClone(folder, 'shop.git');
      return worktree;
    },
  ],
  ...['lib', '"lib" 1'].map((name): [string, (_: string, main: string, worktree: string) => string] => [
    `the submodule ${name}`,
    (_, main, worktree) => {
      // Git refuses to clone submodules from local paths unless the file protocol is allowed. It
      // writes the quotes in the second name with backslashes in `core.worktree`, which have to
      // come out again.
      execFileSync('git', ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', worktree, name], {
        cwd: main,
      });
      return join(main, name);
    },
  ]),
])('a hidden AGENTS.md in %s is found without Git', async (_, prepare) => {
  const folder = temporaryFolder();
  const { main, worktree } = checkoutWithWorktree(folder);
  const root = prepare(folder, main, worktree);
  // The first row only names its folder, and Git needs it to exist as its working directory.
  mkdirSync(root, { recursive: true });
  const question = ['rev-parse', '--path-format=absolute', '--show-prefix', '--git-path', 'info/exclude'];
  const [prefix, file] = execFileSync('git', question, { cwd: root, encoding: 'utf8' }).split('\n');
  const exclude = (await locateGitExclude(root)) as ExcludeLocation;
  expect(exclude).toMatchObject({ prefix, file });
  expect(await findHidingRepository(root)).toBeUndefined();
  await updateExcludeBlock(exclude, { added: ['AGENTS.md'] });
  // In the first row the block holds `/apps/wéb \[1\]/AGENTS.md`, and the prefix read back must be
  // `apps/wéb [1]/`, without the backslashes.
  expect(await findHidingRepository(root)).toMatchObject({ workspaces: [exclude] });
});

test('the folder around a bare clone is in none of its work trees', async () => {
  const folder = temporaryFolder();
  const { worktree } = checkoutWithWorktree(folder);
  const clone = moveToBareClone(folder, 'shop/.bare');
  // A `.git` file makes this folder look like a checkout; only the `bare` setting tells that it is
  // none.
  writeFileSync(join(folder, 'shop', '.git'), 'gitdir: ./.bare\n');
  execFileSync('git', ['config', 'core.bare', 'true'], { cwd: clone });
  expect(await locateGitExclude(join(folder, 'shop'))).toBeNull();
  // Git moves that setting elsewhere then.
  execFileSync('git', ['sparse-checkout', 'init'], { cwd: worktree });
  // `bare = true` now stands in `config.worktree`, so reading `config` alone would take the folder
  // for a work tree.
  expect(await locateGitExclude(join(folder, 'shop'))).toBeNull();
});

test('what lies in a checkout whose settings name a folder above as the work tree is hidden by its place there', async () => {
  const { main } = checkoutWithWorktree(temporaryFolder());
  // The path counts from the Git folder: `..` is the checkout, and `../..` the folder above it.
  execFileSync('git', ['config', 'core.worktree', '../..'], { cwd: main });
  expect(await locateGitExclude(main)).toMatchObject({ prefix: `${basename(main)}/` });
});

test.each([
  '[git-ftp]\n\tworktree = true\n\tbare = true',
  '[gitflow "branch.feature"]\n\tworktree = true',
  '[core "mine"]\n\tworktree = ../..',
  '[CORE] worktree = "../.." # as for dotfiles',
  '[core]\n\tworktree = .\n[pull]\n\trebase = true\n  [core] ; again\n\tworktree = ../..',
])('the work tree is the one that Git finds, with the settings %j', async (settings) => {
  const { main } = checkoutWithWorktree(temporaryFolder());
  // The last `worktree` in a plain core section wins, so `../..` beats `.` in the last row. The
  // first three rows have none there, and the prefix stays empty.
  appendFileSync(join(main, '.git', 'config'), settings);
  const prefix = execFileSync('git', ['rev-parse', '--show-prefix'], { cwd: main, encoding: 'utf8' }).trim();
  expect(await locateGitExclude(main)).toMatchObject({ prefix });
});

test('where `.git` is a link, the work tree is named from where that leads', async () => {
  const folder = temporaryFolder();
  const { main } = checkoutWithWorktree(folder);
  const dotGit = join(main, '.git');
  renameSync(dotGit, join(folder, 'shop.git'));
  symlinkSync(join(folder, 'shop.git'), dotGit);
  // Counted from `main/.git`, the same path would name a folder inside the checkout.
  execFileSync('git', ['config', 'core.worktree', `../${basename(main)}`], { cwd: main });
  expect(await locateGitExclude(main)).toMatchObject({ prefix: '' });
});

test('on a Mac, what lies in a folder is hidden under the name that Git has for that', async () => {
  const { main } = checkoutWithWorktree(temporaryFolder());
  const onDisk = 'we\u0301b';
  mkdirSync(join(main, onDisk));
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  // The `e` and its separate accent, U+0301, become the single character U+00E9.
  expect(await locateGitExclude(join(main, onDisk))).toMatchObject({ prefix: 'w\u00e9b/' });
});

test('a worktree whose repository is gone brings back nothing of that', async () => {
  const folder = temporaryFolder();
  const { main, worktree } = checkoutWithWorktree(folder);
  // The worktree's `.git` file stays behind and names a Git folder that no longer has a `HEAD`.
  rmSync(main, { recursive: true });
  expect(await locateGitExclude(worktree)).toBeNull();
});

test('a pipe in place of `.git` holds nobody up', async () => {
  const folder = temporaryFolder();
  // Opening a pipe to read waits for a writer, and none comes here, so a plain read would hang.
  execFileSync('mkfifo', [join(folder, '.git')]);
  expect(await findHidingRepository(folder)).toBeUndefined();
});
