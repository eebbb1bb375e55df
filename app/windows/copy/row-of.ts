/** A table's own row for a key that came from outside: "constructor", or a key that is no text, finds nothing. */
export function rowOf(table: Readonly<Record<string, string>>, key: unknown): string | undefined {
  return typeof key === 'string' && Object.hasOwn(table, key) ? table[key] : undefined;
}
