import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Makes, with git itself, a checkout at `<folder>/main` and a linked worktree of it at `<folder>/trees/feature`. */
export function checkoutWithWorktree(folder: string): { main: string; worktree: string } {
  const main = join(folder, 'main');
  const worktree = join(folder, 'trees', 'feature');
  const env = { PATH: process.env.PATH };
  const git = (...args: string[]) => execFileSync('git', args, { env, stdio: 'pipe' });
  git('init', main);
  git(
    '-C',
    main,
    '-c',
    'user.name=Test',
    '-c',
    'user.email=test@vextal.example',
    'commit',
    '--allow-empty',
    '-m',
    'Begin',
  );
  git('-C', main, 'worktree', 'add', worktree);
  return { main, worktree };
}

/** Turns the repository of `checkoutWithWorktree` into a bare clone at `<folder>/<name>`, and leaves it that worktree. */
export function moveToBareClone(folder: string, name: string): string {
  const clone = join(folder, name);
  mkdirSync(dirname(clone), { recursive: true });
  renameSync(join(folder, 'main', '.git'), clone);
  writeFileSync(join(folder, 'trees', 'feature', '.git'), `gitdir: ${clone}/worktrees/feature\n`);
  return clone;
}
