/*
 * Pins the text that sortedKeyJson gives for nested keys, values that JSON lacks and keys that
 * collate alike.
 */
import { expect, test } from 'vitest';
import { sortedKeyJson } from './sorted-key-json.ts';

test("keys stand in a reader's order at every depth, and lists in their own", () => {
  expect(sortedKeyJson({ b: [{ ab: 1, a_c: 2 }, 0], A: 2, a: 3 })).toBe('{"a":3,"A":2,"b":[{"a_c":2,"ab":1},0]}');
});

test('what JSON cannot hold is left out or written as null', () => {
  expect(sortedKeyJson({ a: undefined, b: [undefined, Number.NaN] })).toBe('{"b":[null,null]}');
});

test('the order in which keys were written does not show, even where they collate alike', () => {
  // Both keys show as é; byKey then compares code units, so "e" (0x65) goes before U+00E9 either
  // way.
  expect(sortedKeyJson({ '\u00e9': 1, 'e\u0301': 2 })).toBe(sortedKeyJson({ 'e\u0301': 2, '\u00e9': 1 }));
});
