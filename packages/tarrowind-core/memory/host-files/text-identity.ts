/** What makes two texts the same, and the short names made of texts. All of it enters keys that are stored. */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

export function normalizeLineBreaks(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}

/** A text without what editors change unasked: line ends, blanks at the end of a line, extra empty lines. */
export function normalizeForHash(text: string): string {
  return normalizeLineBreaks(text.normalize('NFC'))
    .split('\n')
    .map((line) => withoutTrailing(line, ' \t'))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

export function contentHash(text: string): string {
  return sha256Hex(normalizeForHash(text));
}

/** A text less any of the characters at its end. A pattern for this takes seconds on a long run inside the text. */
export function withoutTrailing(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}

/** The 32-bit FNV-1a of a text's UTF-16 units, as 8 hex digits. */
export function fnv1aHex(text: string): string {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** @example slugify('Café au lait') // 'cafe-au-lait' */
export function slugify(text: string, max = 48): string {
  const slug = text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '');
  return withoutTrailing(slug.slice(0, max), '-') || 'untitled';
}

/** Signs that all scripts share, such as "µ", are none. */
const LETTER_OF_ANOTHER_SCRIPT = /[[\p{L}\p{N}]--[\p{scx=Latn}\p{scx=Zyyy}]]/v;

/** Slugs keep Latin letters only. Where a name has others, its key needs a tag too, or "決済" and "検索" would share one. */
export function slugLacksLetters(name: string): boolean {
  return LETTER_OF_ANOTHER_SCRIPT.test(name);
}

/** Hands out each key once: one that is taken becomes "key-2", then "key-3". */
export class DistinctKeys {
  readonly #taken = new Set<string>();
  readonly #lastNumbers = new Map<string, number>();

  has(key: string): boolean {
    return this.#taken.has(key);
  }

  take(plain: string): string {
    let key = plain;
    let number = this.#lastNumbers.get(plain) ?? 1;
    while (this.#taken.has(key)) key = `${plain}-${++number}`;
    if (number > 1) this.#lastNumbers.set(plain, number);
    this.#taken.add(key);
    return key;
  }
}
