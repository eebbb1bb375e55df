/*
 * Compares whole texts, since a digest changes with a single character. Refusals are compared by
 * their full message.
 */
import { expect, test } from 'vitest';
import { canonicalizeValue, toCanonicalJson } from './canonical-json.ts';

/**
 * Used twice side by side below, which is no cycle: only a container that is still open counts as
 * an ancestor.
 */
const shared = { x: 1 };
const cyclic: unknown[] = [];
cyclic.push({ cyclic });

// Names are compared by UTF-16 units, so 💡, which begins with D83D, comes before FFFF. `01` is no
// list index and is sorted as text, after 9 and 10.
test.each([
  [{ b: -0, a: [1, { d: 2, c: null }], gone: undefined }, '{"a":[1,{"c":null,"d":2}],"b":0}'],
  [{ b: 1, 10: 1, 9: 1, '01': 1, B: 1, '\uFFFF': 1, '💡': 1 }, '{"9":1,"10":1,"01":1,"B":1,"b":1,"💡":1,"\uFFFF":1}'],
  [{ one: shared, two: shared }, '{"one":{"x":1},"two":{"x":1}}'],
  [JSON.parse('{"__proto__":{"x":1}}'), '{"__proto__":{"x":1}}'],
  [[1e21, 1e-7, '\ud800\u0001é'], '[1e+21,1e-7,"\\ud800\\u0001é"]'],
])('writes %j canonically', (value, json) => {
  expect(toCanonicalJson(value)).toBe(json);
});

test.each([
  ['does not support non-finite numbers', { a: Number.NaN }],
  ['does not support undefined', new Array(1)],
  ['does not support bigint', 1n],
  ['does not support cyclic values', cyclic],
  ['only supports plain objects', new Date()],
])('%s', (message, value) => {
  expect(() => toCanonicalJson(value)).toThrow(new TypeError(`canonical JSON ${message}`));
});

test('takes any depth', () => {
  // Each round opens a record and a list, which makes 10,000 levels.
  const json = `${'{"a":['.repeat(5000)}${']}'.repeat(5000)}`;
  expect(toCanonicalJson(canonicalizeValue(JSON.parse(json)))).toBe(json);
});
