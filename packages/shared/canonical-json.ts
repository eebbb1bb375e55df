/** One JSON text for each value, so that two parties who digest the same record get the same digest. */
import type { JsonValue } from './contracts/fields.ts';

export { sha256Hex as sha256HexDigest } from './sha256.ts';

/**
 * Members are written in ascending order, those named like list indexes first and by number.
 *
 * @example toCanonicalJson({ b: -0, 10: 1, 9: 2, a: undefined }) // '{"9":2,"10":1,"b":0}'
 */
export function toCanonicalJson(value: unknown): string {
  return JSON.stringify(canonicalizeValue(value));
}

/** A plain copy with sorted members and without the absent ones. What JSON cannot hold is a `TypeError`. */
export function canonicalizeValue(value: unknown): JsonValue {
  return canonicalize(value, new Set());
}

function canonicalize(value: unknown, ancestors: Set<object>): JsonValue {
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return value;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new TypeError('canonical JSON does not support non-finite numbers');
    return Object.is(value, -0) ? 0 : value;
  }
  if (typeof value !== 'object') throw new TypeError(`canonical JSON does not support ${typeof value}`);
  if (ancestors.has(value)) throw new TypeError('canonical JSON does not support cyclic values');
  ancestors.add(value);
  // Unlike `map`, `Array.from` visits the holes of a list.
  const copy = Array.isArray(value)
    ? Array.from(value, (element) => canonicalize(element, ancestors))
    : canonicalizeMembers(value, ancestors);
  ancestors.delete(value);
  return copy;
}

function canonicalizeMembers(value: object, ancestors: Set<object>): JsonValue {
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) {
    throw new TypeError('canonical JSON only supports plain objects');
  }
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, member]) => member !== undefined)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([name, member]) => [name, canonicalize(member, ancestors)]),
  );
}
