import { expect, test } from 'vitest';
import { mediaTypeOf } from './media-types.ts';
import { boundedRepoPath, checkRepoRelativePath } from './repo-paths.ts';
import { isSensitivePath, isVisibleProjectFile } from './visible-names.ts';

test('paths in the coding scope', () => {
  for (const path of ['src//a.ts', './a', 'a/../b', 'x/.Git./y', '.git /x', '.vextal-native-agent/x', 'a/']) {
    expect(() => checkRepoRelativePath(path), path).toThrow('This path is outside the coding scope.');
  }
  for (const path of ['', 'a\\b', 'C:x', 'a\ud800', 'a\tb', '/etc/hosts', 'a'.repeat(4097), 7]) {
    expect(() => checkRepoRelativePath(path)).toThrow('Use a repository-relative file path.');
  }
  expect(checkRepoRelativePath('.gitignore')).toBe('.gitignore');
  expect(checkRepoRelativePath('a'.repeat(501))).toHaveLength(501);
  expect([500, 501].map((length) => boundedRepoPath('a'.repeat(length))?.length)).toEqual([500, undefined]);
});

test.each([
  ['src/app.ts', true, false],
  ['docs/secretary.md', true, true],
  ['guide.asc', true, true],
  ['docs/🌱.md', true, false],
  ['src/id_generator.ts', true, false],
  ['.gitignore', false, false],
  ['Vendor/x.txt', false, false],
  ['a\x7fb', false, false],
  ['config/credentials.json', false, true],
  ['home/.AWS/config', false, true],
  ['keys/ID_RSA.pub', false, true],
])('%j is visible: %s, sensitive: %s', (path, visible, sensitive) => {
  expect([isVisibleProjectFile(path), isSensitivePath(path)]).toEqual([visible, sensitive]);
});

test.each([
  ['docs/A.MD', 'text/markdown; charset=utf-8'],
  ['.gitignore', 'text/plain; charset=utf-8'],
  ['a.tar.gz', 'application/gzip'],
  ['v1.ts/c', 'application/octet-stream'],
  ['a.constructor', 'application/octet-stream'],
])('%s is %s', (path, type) => {
  expect(mediaTypeOf(path)).toBe(type);
});
