import { expect, test } from 'vitest';
import {
  ClientKey,
  ContextRef,
  contextIdentityKey,
  contextRefKey,
  JsonValue,
  NamespacedId,
  OffsetTimestamp,
  text,
  Uuid,
} from './fields.ts';

test.each([
  ['a text counted in UTF-16 units', text(2, 3), ['💡', 'a💡'], ['a', '💡💡']],
  ['ClientKey', ClientKey, [` ${'a'.repeat(160)} `], ['  ']],
  ['NamespacedId', NamespacedId, ['a.b:c_d-1'], ['1a', 'aB', 'a'.repeat(129)]],
  ['Uuid', Uuid, ['12345678-1234-0234-1234-123456789ABC'], ['12345678']],
  [
    'OffsetTimestamp',
    OffsetTimestamp,
    ['2030-01-01T00:00:00.5+01:00', '2030-01-01T00:00:00Z'],
    ['2030-01-01T00:00:00'],
  ],
  ['JsonValue', JsonValue, [{ a: [null, 1, 'b'] }], [{ a: [Number.NaN] }, [Infinity], undefined]],
  ['ContextRef', ContextRef, [{ type: 'room', id: '1' }], [{ type: 'room', id: '1', more: 1 }]],
])('%s', (_, schema, valid, invalid) => {
  expect([...valid, ...invalid].filter((value) => schema.safeParse(value).success)).toEqual(valid);
});

test("a reference without a provider is the service's own", () => {
  expect(contextRefKey({ type: 'room', id: 'a' })).toBe('vextal\0room\0a\0');
  expect(contextIdentityKey({ type: 'room', id: 'a', provider_id: 'vextal', revision: '2' })).toBe('vextal\0room\0a');
});
