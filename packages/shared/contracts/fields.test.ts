/*
 * Pins down the building blocks from which the contracts are made, mostly at their limits: the
 * last value that passes beside the first that does not. The later tables start from one sound
 * record and list changes to it by path, each with the faults it must bring, or none if it stays
 * sound.
 */
import { expect, test } from 'vitest';
import {
  ClientKey,
  ContextRef,
  closed,
  contextIdentityKey,
  contextRefKey,
  int,
  JsonValue,
  list,
  NamespacedId,
  OffsetTimestamp,
  oneOf,
  text,
  Uuid,
  unique,
  word,
} from './fields.ts';
import { deeplyNested, describeRecord } from './testing/cases.ts';

// Each row holds a name, a schema, values that pass and values that do not. 💡 counts as two units,
// so `a💡` has three and just fits, while two of them make four.
test.each([
  ['a text counted in UTF-16 units', text(2, 3), ['💡', 'a💡'], ['a', '💡💡']],
  ['int', int(1, 2), [1, 2], [0, 3, 1.5, '1']],
  ['an int without an upper bound', int(0), [2 ** 53 - 1], [2 ** 53]],
  ['list', list(int(0), 1, 2), [[0], [0, 0]], [[], [0, 0, 0], [-1]]],
  ['word', word('known'), ['a', 'a_1', 'a'.repeat(48)], ['', 'A', 'a-b', '1a', '_a', 'a'.repeat(49)]],
  ['ClientKey', ClientKey, [` ${'a'.repeat(160)} `], ['  ']],
  ['NamespacedId', NamespacedId, ['a.b:c_d-1'], ['1a', 'aB', 'a'.repeat(129)]],
  ['Uuid', Uuid, ['12345678-1234-0234-1234-123456789ABC'], ['12345678']],
  [
    'OffsetTimestamp',
    OffsetTimestamp,
    ['2030-01-01T00:00:00.5+01:00', '2030-01-01T00:00:00Z'],
    ['2030-01-01T00:00:00'],
  ],
  ['ContextRef', ContextRef, [{ type: 'room', id: '1' }], [{ type: 'room', id: '1', more: 1 }]],
])('%s', (_, schema, valid, invalid) => {
  // Filtering both lists at once catches a sound value that is refused as well as a faulty one
  // that passes.
  expect([...valid, ...invalid].filter((value) => schema.safeParse(value).success)).toEqual(valid);
});

// `constructor` is a name that every object inherits, so it would pass if known words were looked
// up in a plain object without care.
test('a word that this version does not know reads as unrecognized', () => {
  expect(list(word('a', 'b')).parse(['b', 'c', 'constructor'])).toEqual(['b', 'unrecognized', 'unrecognized']);
});

/**
 * Two items without a key are no duplicates, but two empty keys are. Keys that are too long
 * themselves are still compared.
 */
const Keyed = unique(list(closed({ key: text(0, 1).optional() })), (item) => item.key, 'twice');

describeRecord(
  'unique',
  Keyed,
  [{ key: '' }, {}, {}],
  [
    [{ '1.key': '' }, 'twice'],
    [{ '0.key': 'ab', '1.key': 'ab' }, '0.key: *', '1.key: *', 'twice'],
    [{ 1: null }, '1: *'],
  ],
);

/**
 * `lease` belongs to every action, `count` to `take` alone, so a `count` left over on `list` is
 * refused.
 */
const Action = oneOf('action', { list: {}, take: { count: int(1) } }, { lease: int(1) });

describeRecord('oneOf', Action, { action: 'take', count: 1, lease: 1 }, [
  [{ action: 'list', count: undefined }],
  [{ action: 'list' }, '*'],
  [{ action: 'drop' }, 'action: *'],
  [{ count: 0, lease: undefined }, 'lease: *', 'count: *'],
]);

test("a reference without a provider is the service's own", () => {
  // The last part is the revision, empty here, which is why the key ends with a separator. The
  // identity key below leaves the revision out.
  expect(contextRefKey({ type: 'room', id: 'a' })).toBe('vextal\0room\0a\0');
  expect(contextIdentityKey({ type: 'room', id: 'a', provider_id: 'vextal', revision: '2' })).toBe('vextal\0room\0a');
});

/**
 * The same object in two places is allowed; only one that contains itself is refused.
 */
const twice = { a: 1 };
/**
 * The outer list comes up again two levels down, hence the fault at `json.0.0`.
 */
const cyclic: unknown[] = [];
cyclic.push([cyclic]);

describeRecord('JsonValue', closed({ json: JsonValue }), { json: { a: [null, 1, 'b', true, twice, twice] } }, [
  [{ json: undefined }, 'json: *'],
  [{ 'json.a.1': Number.NaN }, 'json.a.1: *'],
  [{ 'json.b': [Infinity] }, 'json.b.0: *'],
  [{ 'json.a': new Array(1) }, 'json.a.0: *'],
  [{ json: new Date() }, 'json: *'],
  [{ json: cyclic }, 'json.0.0: *'],
  [{ json: deeplyNested(10_000) }],
]);

test('a fault 10,000 levels deep is found', () => {
  // The path has one step for each level, so its length shows that the fault was reported at the
  // very bottom.
  expect(JsonValue.safeParse(deeplyNested(10_000, Number.NaN)).error?.issues[0]?.path).toHaveLength(10_000);
});
