/*
 * Pins down path helpers that work on text alone, so none of these paths has to exist. The
 * expected values are those of a POSIX system, where a backslash is an ordinary character.
 */
import { expect, test } from 'vitest';
import { isAbsoluteAnywhere, isAbsolutePath, isSameOrInside, samePath, withoutLongForm } from './paths.ts';

test.each([
  ['/a/b', true],
  ['/a/b/c/d', true],
  ['/a/b/..hidden', true],
  ['/a/bc', false],
  ['/a', false],
  ['/a/b/../c', false],
])('%s is the same as or inside /a/b: %s', (path, inside) => {
  // For `/a/b/..hidden` the relative way is `..hidden`, which merely begins with two dots and
  // counts as inside; `/a/bc` gives `../bc` and does not.
  expect(isSameOrInside(path, '/a/b')).toBe(inside);
});

test('paths are compared once normalised, and case counts', () => {
  expect(samePath('/a//c/../b', '/a/b')).toBe(true);
  expect(samePath('/a/B', '/a/b')).toBe(false);
});

test.each([
  ['\\\\?\\C:\\work', 'C:\\work'],
  ['\\\\?\\UNC\\server\\work', '\\\\server\\work'],
  ['\\\\server\\work', '\\\\server\\work'],
])('%s is %s', (path, plain) => {
  expect(withoutLongForm(path)).toBe(plain);
});

// The long row has 4097 characters with its slash, one over the limit.
test.each([
  ['/work/app', true, true],
  ['C:\\work\\app', false, true],
  ['work/app', false, false],
  ['', false, false],
  ['/work\0/app', false, false],
  [`/${'a'.repeat(4096)}`, false, false],
  [['/work'], false, false],
])('%j can be a path here: %s, on some system: %s', (value, here, anywhere) => {
  expect([isAbsolutePath(value), isAbsoluteAnywhere(value)]).toEqual([here, anywhere]);
});
