import { expect, test } from 'vitest';
import { accountInitials, namesMatch, projectSourceSummary, repositoryNameFromRemote, workspaceName } from './names.ts';

test.each([
  [' git@host.example:Acme/app.git ', 'Acme/app'],
  ['https://host.example/group/Acme/app/', 'Acme/app'],
  ['ssh://git@host.example/Acme/app.git', 'Acme/app'],
  ['https://me:token@host.example/app.git', 'host.example/app'],
  ['app', ''],
  [null, ''],
])('the remote %s names %s', (remote, name) => {
  expect(repositoryNameFromRemote(remote)).toBe(name);
});

test('a repository counts once, however it is spelled', () => {
  const gitRemote = 'git@host.example:Acme/app.git';
  expect(projectSourceSummary({})).toBe('');
  expect(projectSourceSummary({ gitRemote, githubRepos: ['acme/APP', 'x'] })).toBe('GitHub · Acme/app');
  expect(projectSourceSummary({ gitRemote, githubRepos: ['acme/site'] })).toBe('2 GitHub sources');
});

test.each([
  ['personal', 'Ada', 'ME'],
  ['team', 'acme (PERSONAL) labs inc', 'AL'],
  ['team', '株式会社', 'ORG'],
])('the initials of the %s account %s', (kind, name, initials) => {
  expect(accountInitials({ kind, name })).toBe(initials);
});

test('names match by their letters and digits, when they have any', () => {
  expect(namesMatch('My App (Personal)', 'my-app')).toBe(true);
  expect([namesMatch('—', '…'), namesMatch('東京 app', '大阪 app')]).toEqual([false, false]);
});

test('a folder is named by its last piece', () => {
  expect(['/work/app/', 'C:\\work\\app', '/'].map(workspaceName)).toEqual(['app', 'app', '/']);
});
