import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { checkoutWithWorktree, moveToBareClone } from '@tarrowind/shared/testing/git-worktree.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { updateExcludeBlock } from './git-exclude.ts';
import { type ExcludeLocation, locateGitExclude } from './git-queries.ts';
import { findHidingRepository } from './hiding-repository.ts';

test.each<[string, (folder: string, main: string, worktree: string) => string]>([
  ['a folder of a checkout', (_, main) => join(main, 'apps', 'wéb [1]')],
  [
    'a folder that Codex guards while it runs a command',
    (_, main) => {
      mkdirSync(join(main, 'apps', '.git'), { recursive: true });
      return join(main, 'apps');
    },
  ],
  ['a worktree', (_, __, worktree) => worktree],
  [
    'a worktree that was moved by hand',
    (folder, _, worktree) => {
      renameSync(worktree, join(folder, 'moved'));
      return join(folder, 'moved');
    },
  ],
  [
    'the worktree of a bare clone',
    (folder, _, worktree) => {
      moveToBareClone(folder, 'shop.git');
      return worktree;
    },
  ],
  [
    'a submodule',
    (_, main, worktree) => {
      execFileSync('git', ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', worktree, 'lib'], {
        cwd: main,
      });
      return join(main, 'lib');
    },
  ],
])('a hidden AGENTS.md in %s is found without Git', async (_, prepare) => {
  const folder = temporaryFolder();
  const { main, worktree } = checkoutWithWorktree(folder);
  const root = prepare(folder, main, worktree);
  mkdirSync(root, { recursive: true });
  const byGit = (await locateGitExclude(root)) as ExcludeLocation;
  expect(await findHidingRepository(root)).toBeUndefined();
  await updateExcludeBlock(byGit, { added: ['AGENTS.md'] });
  expect(await findHidingRepository(root)).toMatchObject({ hidden: [byGit] });
});

test('a pipe in place of `.git` holds nobody up', async () => {
  const folder = temporaryFolder();
  execFileSync('mkfifo', [join(folder, '.git')]);
  expect(await findHidingRepository(folder)).toBeUndefined();
});
