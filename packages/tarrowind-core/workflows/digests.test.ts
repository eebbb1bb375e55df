/*
 * Pins the id's form with one known digest; another form would rename repeated requests.
 */
import { expect, test } from 'vitest';
import { digestUuid } from './digests.ts';

test('an id is its text’s SHA-256, with a version and a variant in the place of two digits', () => {
  // ba7816bf 8f01 cfea 4141 40de5dae2223…
  expect(digestUuid('abc')).toBe('ba7816bf-8f01-4fea-a141-40de5dae2223');
});
