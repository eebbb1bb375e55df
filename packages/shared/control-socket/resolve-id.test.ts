/*
 * Pins the derivation to one known UUID, with a non-ASCII turn id so that the text encoding
 * counts, and keeps an empty session apart from a missing one.
 */
import { expect, test } from 'vitest';
import { deriveResolveId } from './resolve-id.ts';

test('derives the id that the plugins derive', () => {
  const known = '4c1aec47-c4bb-5f13-b7ea-6c8e74ee0d60';
  expect(deriveResolveId('acc', 'codex', undefined, 'türn-1')).toBe(known);
  expect(deriveResolveId('acc', 'codex', null, 'türn-1')).toBe(known);
  expect(deriveResolveId('acc', 'codex', '', 'türn-1')).not.toBe(known);
});
