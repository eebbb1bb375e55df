/*
 * Compares `decode` with a rule built on Node's lenient decoder: a text counts only if encoding
 * its bytes gives it back.
 */
import { expect, test } from 'vitest';
import { decode, encode } from './sodium.ts';

test('a text decodes only if it is the one way to write its bytes', () => {
  const endings = ['', 'A', 'AA', 'AB', 'AQ', 'AAA', 'AAB', 'AAE', 'AA==', '-_-_', '+/+/', 'AA AA', 'AAA\n', 'ŁAAA'];
  for (const text of endings.map((ending) => `d2Fs${ending}`)) {
    const bytes = Buffer.from(text, 'base64url');
    expect(decode(text), text).toEqual(encode(bytes) === text ? bytes : undefined);
  }
  // `d2Fs` holds three bytes, not four.
  expect([decode(''), decode('d2Fs', 4)]).toEqual([undefined, undefined]);
});
