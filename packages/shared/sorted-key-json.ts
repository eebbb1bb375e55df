import { isRecord } from './json.ts';
import { compareTexts } from './text/compare-texts.ts';

/**
 * The JSON text whose digest binds policies and reviews. Its keys stand in a reader's order, so it is not the text of
 * `toCanonicalJson`: never compare a digest of one with a digest of the other. As in every JavaScript object, keys
 * named like list indexes come first and by number.
 *
 * @example sortedKeyJson({ b: 1, A: 2, a: 3 }) // '{"a":3,"A":2,"b":1}'
 */
export function sortedKeyJson(value: unknown): string {
  return JSON.stringify(value, (_, member: unknown) =>
    isRecord(member) ? Object.fromEntries(Object.entries(member).sort(byKey)) : member,
  );
}

/** Two different keys can collate alike; even then the order in which they were written must not show. */
function byKey([a]: [string, unknown], [b]: [string, unknown]): number {
  return compareTexts(a, b) || (a < b ? -1 : 1);
}
