import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { noteFolder, whatSpoiled } from '../scans/scanned-folder.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import { discoverLocalSourceCandidates } from './candidates.ts';
import { readGitMetadata } from './git-metadata.ts';
import { normalizeGitRemote } from './git-remote.ts';

const SHA = 'a'.repeat(40);

test.each([
  ['git@Host:Org/Repo.git', 'host/org/repo', 'self-hosted'],
  ['https://ann:secret@Host:8443/Org/Repo.git', 'host/org/repo', 'self-hosted'],
  ['h:org/repo.git/', 'h/org/repo.git', 'self-hosted'],
  ['ssh://git@eu.GitLab.com/a/b', 'eu.gitlab.com/a/b', 'gitlab'],
  ['git://notbitbucket.org/a', 'notbitbucket.org/a', 'self-hosted'],
  ['git@ssh.dev.azure.com:v3/a/b', 'ssh.dev.azure.com/v3/a/b', 'azure-devops'],
  ['file:///home/ann/shop', undefined, undefined],
  ['C:\\Users\\ann\\shop', undefined, undefined],
  ['/home/ann/backup:old/shop', undefined, undefined],
  ['ext::ssh -i /home/ann/key host', undefined, undefined],
  ['https://host/', undefined, undefined],
])('the remote %s is %s', (remote, identity, provider) => {
  expect(normalizeGitRemote(remote)).toEqual(identity ? { identity, provider } : null);
});

test('a worktree has its own branch, and the remote and packed commit of its checkout', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  const git = (...args: string[]) => execFileSync('git', ['-C', main, ...args], { encoding: 'utf8' }).trim();
  git('remote', 'add', 'origin', 'git@host:shop.git');
  git('remote', 'add', 'fork', 'git@host:fork.git');
  git('pack-refs', '--all');
  expect(await readGitMetadata(worktree)).toEqual({
    remote: 'git@host:shop.git',
    sha: git('rev-parse', 'HEAD'),
    branch: 'feature',
  });
});

test.each([
  [SHA, { sha: SHA, branch: null }],
  ['ref: refs/heads/unborn', { sha: null, branch: 'unborn' }],
  ['ref: refs/heads/../../outside', { sha: null, branch: null }],
  // Git keeps its refs in tables, and says nothing of this repository.
  ['ref: refs/heads/.invalid', { sha: null, branch: null }],
])('the head %s', async (head, facts) => {
  const root = temporaryFolder();
  writeFiles(root, { '.git/HEAD': head, '.git/outside': SHA });
  expect(await readGitMetadata(root)).toMatchObject(facts);
});

test('where Git keeps its refs in tables, it is asked what is checked out, also after a scan', async () => {
  const [programs, root] = [temporaryFolder(), temporaryFolder()];
  // Plays a Git that is new enough. Without a commit it prints one line and fails.
  const script = '#!/bin/sh\ncat "$4/.git/answer"\n[ "$(wc -l < "$4/.git/answer")" -eq 2 ]\n';
  writeFileSync(join(programs, 'git'), script, { mode: 0o700 });
  process.env.PATH = `${programs}${delimiter}${process.env.PATH}`;
  const answer = (...lines: string[]) => writeFiles(root, { '.git/answer': `${lines.join('\n')}\n` });
  writeFiles(root, { '.git/HEAD': 'ref: refs/heads/.invalid\n' });
  answer(SHA, 'HEAD');
  expect(await readGitMetadata(root)).toEqual({ remote: null, sha: SHA, branch: null });
  answer(SHA, 'refs/heads/main');
  expect(await readGitMetadata(root)).toEqual({ remote: null, sha: SHA, branch: 'main' });

  const before = await noteFolder(root);
  answer('b'.repeat(40), 'refs/heads/main');
  expect(await whatSpoiled(before), 'a new commit').toBeUndefined();
  answer('b'.repeat(40), 'refs/heads/fix');
  expect(await whatSpoiled(before), 'another branch').toBe(projectFailures.switchedInScan);
  answer();
  expect(await whatSpoiled(before), 'no answer').toBeUndefined();
  answer('HEAD');
  const unborn = await noteFolder(root);
  answer(SHA, 'refs/heads/main');
  expect(await whatSpoiled(unborn), 'the first commit').toBeUndefined();
});

test.each([
  ['a link', (path: string) => symlinkSync(temporaryFolder(), path)],
  ['the empty one by which Codex guards it', mkdirSync],
])('a folder whose .git is %s is a plain one, with a fingerprint for each installation', async (_what, make) => {
  const root = temporaryFolder();
  make(join(root, '.git'));
  const [[one], [other]] = await Promise.all([
    discoverLocalSourceCandidates(root, 'one'),
    discoverLocalSourceCandidates(root, 'other'),
  ]);
  expect(one).toMatchObject({ root, sourceType: 'directory', provider: 'no-vcs', remoteIdentity: null });
  expect(one?.fingerprint).not.toBe(other?.fingerprint);
});

test('a failure keeps no local path', () => {
  const failure = new Error('open /srv/my shop/a.ts from /home/ann/x.js and C:\\Users\\ann');
  expect(scrubLocalPathError(failure, '/srv/my shop')).toBe(
    'open [local source]/a.ts from [local path] and [local path]',
  );
});
