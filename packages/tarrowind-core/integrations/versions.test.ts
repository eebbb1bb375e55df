/*
 * Checks two orders of versions: the total order that plans are sorted by, and semver precedence,
 * where build metadata ties and a text that is not strict semver gives null.
 */
import { expect, test } from 'vitest';
import { compareSemver, versionAtLeast } from '../engine/release/plugin-versions.ts';
import { ascendingVersions, compareVersions, extractSemver } from './versions.ts';

test('plans order versions by number, pre-releases first, and take only identical texts for equal', () => {
  const ascending = ['1.2.3-beta', '1.2.3-rc.09', '1.2.3-rc.9', '1.2.3-rc.10', '1.2.3', '1.2.3+b', '1.2.9', '1.2.10'];
  // The reversed input repeats 1.2.3, so sorting and dropping repeats must both work. rc.09 and
  // rc.9 tie as numbers, and code units then put rc.09 first.
  expect(ascendingVersions([...ascending.toReversed(), '1.2.3'])).toEqual(ascending);
  expect(compareVersions(null, '0.0.0')).toBeLessThan(0);
  expect(compareVersions('0.0.0', null)).toBeGreaterThan(0);
});

test.each([
  ['1.0.0+a', '1.0.0+b', 0],
  ['1.0.0-rc.10', '1.0.0-rc.9', 1],
  ['1.0.0-9', '1.0.0-a', -1],
  ['1.0.0-rc', '1.0.0-rc.1', -1],
  ['1.0.0-rc.1', '1.0.0', -1],
  ['9007199254740993.0.0', '9007199254740992.0.0', 1],
  ['01.0.0', '1.0.0', null],
])('by precedence %s against %s is %s', (a, b, order) => {
  // Negating only a truthy order keeps 0 and null as they are; -0 would not equal 0 here.
  expect([compareSemver(a, b), compareSemver(b, a)]).toEqual([order, order && -order]);
});

test.each([
  ['1.2.0-dev.3', '1.2.0', true],
  ['1.2.0-rc.3', '1.2.0', false],
  ['1.2.0-device', '1.2.0', false],
  ['1.1.0-nightly', '1.2.0', false],
  ['unknown', '1.2.0', false],
])('%s is current beside %s: %s', (installed, published, isCurrent) => {
  expect(versionAtLeast(installed, published)).toBe(isCurrent);
});

test('finds the first version in what a program prints', () => {
  const texts = ['2.1.358 (Claude Code)', 'build 7\ncodex-cli v10.2.3-rc.1+x 4.5.6', 'version 1.2'];
  expect(texts.map(extractSemver)).toEqual(['2.1.358', '10.2.3-rc.1+x', null]);
});
