/*
 * Compares the output of `jsonWithRests` with that of `JSON.stringify` on values of many shapes.
 */
import { expect, test } from 'vitest';
import { jsonWithRests } from './json-with-rests.ts';

test('gives the very text of `JSON.stringify`, also for long lists and tables', async () => {
  // With batches of 200, 401 rows make two full ones and a last one with a single member.
  const rows = Array.from({ length: 401 }, (_, index) => ({
    key: `é"\n${index}`,
    list: [index, null],
    none: undefined,
  }));
  // `Object.fromEntries` makes `__proto__` an own key, which a plain assignment would not.
  const table = Object.setPrototypeOf(
    Object.fromEntries([['__proto__', 1], ...rows.map((row) => [row.key, row])]),
    null,
  );
  const value = {
    empty: {},
    blank: { none: undefined },
    few: [[], 1],
    nested: { rows, table },
    none: undefined,
    last: null,
  };
  expect(Buffer.concat(await jsonWithRests(value)).toString()).toBe(`${JSON.stringify(value, null, 2)}\n`);
});
