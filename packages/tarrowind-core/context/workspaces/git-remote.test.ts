import { expect, test } from 'vitest';
import { normaliseBranchName, normaliseGitRemote } from './git-remote.ts';

test.each([
  ['git@github.com-work:Acme/App.git', 'github.com/Acme/App'],
  [' https://github.com/Acme/App.git\n', 'github.com/Acme/App'],
  ['ssh://git@GITHUB.COM/Acme/App/', 'github.com/Acme/App'],
  ['https://ada:secret@gitlab.com/group/sub/app', 'gitlab.com/group/sub/app'],
  ['https://ada:se@cret@gitlab.com/app', 'gitlab.com/app'],
  ['git+https://ada:secret@code.example/app', 'git+https://code.example/app'],
  ['git.sr.ht-home:~ada/app', 'git.sr.ht/~ada/app'],
  ['git@code.example-work:team/app', 'code.example-work/team/app'],
  ['ssh://git@code.example:2222/team/app.git', 'code.example:2222/team/app'],
  ['/srv/Git/app.git', '/srv/Git/app'],
  ['https://', null],
  ['  ', null],
])('the remote %j reads as %j', (remote, expected) => {
  expect(normaliseGitRemote(remote)).toBe(expected);
});

test.each([
  ['refs/remotes/upstream/feature/x', 'feature/x'],
  [' refs/heads/Fix-1 ', 'Fix-1'],
  ['refs/heads/origin/x', 'origin/x'],
  ['Origin/MAIN', null],
  ['HEAD', null],
  ['refs/heads/', null],
])('the branch %j reads as %j', (branch, expected) => {
  expect(normaliseBranchName(branch)).toBe(expected);
});
