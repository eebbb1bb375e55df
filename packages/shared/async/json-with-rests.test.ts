/*
 * Checks the writer and the reader against `JSON.stringify` and `JSON.parse`, whose results they
 * have to match. The data is sized by the limits in the code under test: lists over 20 entries,
 * records over 100 members, texts over 256 KiB. Smaller data would go to the built-in functions
 * whole and prove little.
 */
import { expect, test } from 'vitest';
import { jsonWithRests, parseJsonWithRests } from './json-with-rests.ts';

test('gives the very text of `JSON.stringify`, also for long lists and tables', async () => {
  // 401 entries make twenty full batches of 20 and a last one of a single entry, so the joints
  // between batches and a short end are both written.
  const rows = Array.from({ length: 401 }, (_, index) => ({
    key: `é"\n${index}`,
    list: [index, null],
    none: undefined,
  }));
  // `Object.fromEntries` makes `__proto__` a member of its own, where an assignment would set the
  // prototype.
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

/**
 * Each round of three characters takes six bytes as JSON, so this makes 600,000 bytes, far more
 * than a piece of 64 KiB.
 */
const long = 'é"\\'.repeat(100_000);
/**
 * About 311,000 bytes as JSON. The brackets, comma and escaped quote inside `text` must not be
 * taken for the end of a member.
 */
const rows = Array.from({ length: 8000 }, (_, id) => ({ id, text: '],"}\\', none: [] }));

test.for<[string, unknown]>([
  ['a long text', long],
  [
    'long lists and tables, and what is larger than a piece within them',
    { rows: [1, rows, 2], [long]: { long, 2: 1 } },
  ],
  ['members that every object inherits', JSON.parse(`{"__proto__": 1, "a": "${'a'.repeat(300_000)}"}`)],
  ['very deep lists', JSON.parse(`${'['.repeat(20)}${JSON.stringify(rows)}${']'.repeat(20)}`)],
])('reads %s as `JSON.parse` does', async ([, value]) => {
  for (const indentation of [0, 2]) {
    const text = JSON.stringify(value, null, indentation);
    expect(JSON.stringify(await parseJsonWithRests(Buffer.from(text)), null, indentation) === text).toBe(true);
  }
});

test('takes nothing for JSON that is none, wherever the fault lies', async () => {
  const large = JSON.stringify(rows);
  // Most of these embed `large` to get past the short path. In `[large,]`, for example, the piece
  // after the comma is empty while a member has been read already, which the reader refuses.
  const faulty = [
    ...['', '[', `[${large}`, `${large},`, `${large}]`, `[${large}}`, `{"a":${large}]`, `{${large}}`, `{1:${large}}`],
    ...[`[${large},]`, `[,${large}]`, `[${large},,1]`, `[${large} 1]`, `{"a" ${large}}`, `{"a":${large},}`, `{"a":}`],
    ...[
      `${large.slice(0, -1)},]`,
      large.replace('},{', '}{'),
      large.replaceAll('},{', '},,{'),
      `"${'a'.repeat(300_000)}`,
    ],
  ];
  for (const text of faulty) {
    expect(() => JSON.parse(text)).toThrow();
    // The beginning of the text stands on both sides so that a failure shows which case it was.
    expect([text.slice(0, 20), await parseJsonWithRests(Buffer.from(text))]).toEqual([text.slice(0, 20), undefined]);
  }
});
