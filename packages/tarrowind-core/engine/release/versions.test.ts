/*
 * Tests the ordering of versions, including pre-releases and numbers too large for exact
 * arithmetic, and the refusal of malformed texts.
 */
import { expect, test } from 'vitest';
import { compareAppVersions } from './versions.ts';

test('orders every pair of an ascending list', () => {
  const ascending = [
    '0.3.99',
    '0.3.110',
    '1.0.0-9',
    '1.0.0-10',
    '1.0.0-1a',
    '1.0.0-Z',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '9.9.9',
    '10.0.0',
    '9007199254740992.0.0',
    '9007199254740993.0.0',
  ];
  // Compares both directions and each entry with itself. The last two entries would be equal as
  // JavaScript numbers, since 9007199254740993 rounds to 9007199254740992.
  for (const [i, left] of ascending.entries()) {
    for (const [j, right] of ascending.entries()) {
      expect(compareAppVersions(left, right), `${left} against ${right}`).toBe(Math.sign(i - j));
    }
  }
});

test('ignores build metadata', () => {
  expect(compareAppVersions('1.0.0+build.5', '1.0.0')).toBe(0);
});

test.each(['', '1.0', 'v1.0.0', '01.0.0', '1.0.0-01', '1.0.0-', '1.0.0+', '1.0.0\n'])('refuses %j', (text) => {
  expect(() => compareAppVersions('1.0.0', text)).toThrow(
    expect.objectContaining({ code: 'INVALID_MANIFEST', message: `Tarrowind version is invalid: ${text}` }),
  );
});
