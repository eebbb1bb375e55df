/*
 * Checks which paths a claim pattern covers, and when claims found in the worktrees of a real git
 * repository stop a change. The pattern cases call `patternCovers` directly; the others write
 * claim files and go through `checkRepositoryClaims`, which lists the worktrees with git. Only the
 * last test replaces git's answers, to act out an old git and one that fails.
 */
import { cpSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test, vi } from 'vitest';
import { readGitOutput } from '../git.ts';
import { git, repositoryWith } from '../testing/repository.ts';
import { patternCovers } from './claim-pattern.ts';
import { checkRepositoryClaims } from './repository-claims.ts';

// With `spy` the real functions still run until a test gives them another result.
vi.mock(import('../git.ts'), { spy: true });

test.each([
  ['src', 'src/a/b.ts', true],
  ['src/', 'src/a.ts', true],
  ['src', 'srcs/a.ts', false],
  ['src/**', 'src/a/b.ts', true],
  ['*.ts', 'src/a.ts', false],
  ['src/*.ts', 'src/a/b.ts', false],
  ['s*/a', 'src/a/b.ts', true],
  ['**/a.ts', 'a.ts', true],
  ['**/a.ts', 'x/y/a.ts', true],
  ['**/a.ts', 'x/data.ts', false],
  ['a?b', 'a😀b', true],
  ['a?b', 'a/b', false],
  ['a.ts', 'axts', false],
  [`${'**a'.repeat(300)}b`, 'a'.repeat(500), false],
])('case %#: the pattern covers the path or not', (pattern, path, covers) => {
  expect(patternCovers(pattern, path)).toBe(covers);
});

// The default lifetime is 90 minutes: a claim begun 80 minutes ago is live, one begun 91 minutes
// ago is over, and 120 minutes of its own make that one live again. A bad pattern matters only in
// a live claim, so with a lifetime of one minute it is passed over.
test('only live claims count, and one that cannot be understood stops the change', async () => {
  const repository = repositoryWith(temporaryFolder(), {});
  const minutesAgo = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();
  const [owned, review] = ['Another agent owns', 'ownership needs review'];
  for (const [claim, verdict] of [
    [{}, owned],
    [{ started_at: minutesAgo(91) }, 'free'],
    [{ started_at: minutesAgo(91), ttl_minutes: 120 }, owned],
    [{ paths: [] }, 'free'],
    [{ paths: ['{a,b}'] }, 'pattern needs review'],
    [{ paths: ['a/../b'] }, 'pattern needs review'],
    [{ paths: ['{a,b}'], ttl_minutes: 1 }, 'free'],
    [{ paths: [1] }, review],
    [{ ttl_minutes: 0 }, review],
    [{ started_at: 'soon' }, review],
    [{ agent: 'x'.repeat(100_000) }, review],
    ['{ broken', review],
  ] as const) {
    const sound = { agent: 'other', started_at: minutesAgo(80), paths: ['docs'] };
    const text = typeof claim === 'string' ? claim : JSON.stringify({ ...sound, ...claim });
    writeFiles(repository, { '.claude-agents/a.json': text, '.claude-agents/README': 'no claim' });
    // For `**` any live pattern counts, so `docs` is enough to refuse. `String` turns the refusal
    // into text to compare.
    const answer = await checkRepositoryClaims(repository, '**').then(() => 'free', String);
    expect(answer, text.slice(0, 200)).toContain(verdict);
  }
});

test('a folder of claims that is a link needs review', async () => {
  const repository = repositoryWith(temporaryFolder(), {});
  // The link leads to an empty folder, so following it would find no claims and let the change
  // through.
  symlinkSync(temporaryFolder(), join(repository, '.claude-agents'));
  await expect(checkRepositoryClaims(repository, 'a')).rejects.toThrow('Repository ownership needs review.');
});

/** In its other worktree, an agent works on `docs`. */
function repositoryWithClaim(): string {
  const repository = repositoryWith(temporaryFolder(), {});
  const other = join(temporaryFolder(), 'other');
  git(repository, 'worktree', 'add', other);
  const claim = { agent: 'other', started_at: new Date().toISOString(), paths: ['docs'] };
  writeFiles(other, { '.claude-agents/a.json': JSON.stringify(claim) });
  return repository;
}

test('with hundreds of worktrees, which earlier tasks have left, only claimed files are refused', async () => {
  const repository = repositoryWithClaim();
  const notes = join(repository, '.git/worktrees');
  // Their list is longer than a megabyte.
  const far = `/gone${`/${'a'.repeat(250)}`.repeat(15)}`;
  for (let task = 0; task < 300; task++) {
    // Copies git's own note of the worktree and points it to a folder that does not exist, which
    // is far quicker than adding 300 real ones. Each path has 5 + 15 × 251 = 3,770 characters and
    // a few more, so together they pass 1.1 million.
    cpSync(join(notes, 'other'), join(notes, `${task}`), { recursive: true });
    writeFiles(notes, { [`${task}/gitdir`]: `${far}/${task}/.git\n` });
  }
  // Passes only if the long list is read in full and the absent folders count as having no claims.
  await checkRepositoryClaims(repository, 'a');
  await expect(checkRepositoryClaims(repository, 'docs/a.md')).rejects.toThrow('Another agent owns this file.');
});

test('claims in other worktrees are found by a git that is too old for `-z`', async () => {
  const repository = repositoryWithClaim();
  // Only the first call fails, so the second, without `-z`, reaches the real git.
  vi.mocked(readGitOutput).mockRejectedValueOnce(new Error('error: unknown switch `z'));
  await expect(checkRepositoryClaims(repository, 'docs/a.md')).rejects.toThrow('Another agent owns this file.');
  // Now both calls fail, and an unknown list of worktrees must not pass for one without claims.
  vi.mocked(readGitOutput).mockRejectedValue(new Error('no git'));
  await expect(checkRepositoryClaims(repository, 'a')).rejects.toThrow('Repository ownership could not be checked.');
});
