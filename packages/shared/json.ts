/** Whether a parsed value is a JSON object: not null and not a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The members of a parsed value; what is no record has none. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** The texts in a parsed list; what is no list has none. */
export function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
}

export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

/** A whole number from 0, as long as it is exact. */
export function countOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : null;
}

/** Whether a record has these keys and no other, in any order. */
export function hasExactKeys(record: object, keys: readonly string[]): boolean {
  return Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key));
}

/** The value of a JSON text, or undefined when it is none. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** As `JSON.parse`. Some editors put a byte-order mark first, and the agents read their settings all the same. */
export function parseAgentSettings(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''));
}

/** The size of a value's JSON text in UTF-8. Not for pages: they have no `Buffer`. */
export function jsonBytes(value: unknown): number {
  return Buffer.byteLength(JSON.stringify(value));
}

/** Whether a parsed value is a text that holds more than white space. */
export function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** Whether an object is a record of named members and nothing else: no list, date, map or instance of a class. */
export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));
}

/** Where a value first holds something that JSON cannot, or undefined if it is all JSON. Takes any depth. */
export function pathOfNonJson(root: unknown): (string | number)[] | undefined {
  const levels: { container: object; members: Iterator<[string | number, unknown]>; key: string | number }[] = [];
  const ancestors = new Set<object>();
  const accept = (value: unknown): boolean => {
    if (!Array.isArray(value) && !isPlainObject(value)) {
      return value === null || typeof value === 'boolean' || typeof value === 'string' || Number.isFinite(value);
    }
    if (ancestors.has(value)) return false;
    ancestors.add(value);
    levels.push({
      container: value,
      members: Array.isArray(value) ? value.entries() : Object.entries(value).values(),
      key: 0,
    });
    return true;
  };

  if (!accept(root)) return [];
  for (let level = levels.at(-1); level; level = levels.at(-1)) {
    const member = level.members.next();
    if (member.done) {
      ancestors.delete(level.container);
      levels.pop();
    } else {
      level.key = member.value[0];
      if (!accept(member.value[1])) return levels.map(({ key }) => key);
    }
  }
  return undefined;
}

/** Whether a value names an entry of a table, not something that every object inherits. */
export function isKeyOf<Table extends object>(table: Table, key: unknown): key is keyof Table {
  return typeof key === 'string' && Object.hasOwn(table, key);
}
