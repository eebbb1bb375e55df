import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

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
