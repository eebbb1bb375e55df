/** One JSON text for each value, so that two parties who digest the same record get the same digest. */
import type { JsonValue } from './contracts/fields.ts';
import { isPlainObject } from './json.ts';

export { sha256Hex as sha256HexDigest } from './sha256.ts';

/** A value that is still to be written, and the text that goes before it. */
type Member = [prefix: string, value: unknown];

/**
 * Members are written in ascending order, those named like list indexes first and by number; absent ones are left out.
 * What JSON cannot hold is a `TypeError`. Unlike `JSON.stringify` it does not recurse, so it takes any depth.
 *
 * @example toCanonicalJson({ b: -0, 10: 1, 9: 2, a: undefined }) // '{"9":2,"10":1,"b":0}'
 */
export function toCanonicalJson(root: unknown): string {
  const levels: { container: object; members: Iterator<Member> }[] = [];
  const ancestors = new Set<object>();
  const begin = (value: unknown): string => {
    if (typeof value !== 'object' || value === null) return scalarJson(value);
    if (ancestors.has(value)) throw new TypeError('canonical JSON does not support cyclic values');
    ancestors.add(value);
    levels.push({ container: value, members: membersOf(value).values() });
    return Array.isArray(value) ? '[' : '{';
  };

  let json = begin(root);
  for (let level = levels.at(-1); level; level = levels.at(-1)) {
    const member = level.members.next();
    if (member.done) {
      json += Array.isArray(level.container) ? ']' : '}';
      ancestors.delete(level.container);
      levels.pop();
    } else {
      json += member.value[0] + begin(member.value[1]);
    }
  }
  return json;
}

/** A plain copy with sorted members and without the absent ones. What JSON cannot hold is a `TypeError`. */
export function canonicalizeValue(value: unknown): JsonValue {
  return JSON.parse(toCanonicalJson(value));
}

function scalarJson(value: unknown): string {
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new TypeError('canonical JSON does not support non-finite numbers');
  } else if (value !== null && typeof value !== 'boolean' && typeof value !== 'string') {
    throw new TypeError(`canonical JSON does not support ${typeof value}`);
  }
  return JSON.stringify(value);
}

function membersOf(container: object): Member[] {
  // Unlike `map`, `Array.from` visits the holes of a list.
  if (Array.isArray(container)) return Array.from(container, (element, index) => [index > 0 ? ',' : '', element]);
  if (!isPlainObject(container)) throw new TypeError('canonical JSON only supports plain objects');
  const sorted = Object.entries(container)
    .filter(([, member]) => member !== undefined)
    .sort(([a], [b]) => (a < b ? -1 : 1));
  // An object lists the names that look like indexes first, by number.
  return Object.entries(Object.fromEntries(sorted)).map(([name, member], index) => [
    `${index > 0 ? ',' : ''}${JSON.stringify(name)}:`,
    member,
  ]);
}
