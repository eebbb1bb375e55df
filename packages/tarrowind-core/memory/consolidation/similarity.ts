/** How alike two texts are, by the words that they share. */
import { KeptValues } from '../host-files/kept-values.ts';

export type Words = ReadonlySet<string>;

const kept = new KeptValues<Words>();

/** The distinct words of a text. Single letters are none; single digits are. */
export function tokenSet(text: string): Set<string> {
  return new Set(plainForm(text).match(/[\p{L}\p{N}]{2,}|\d/gu));
}

/** The same, kept from pass to pass. For a long text, give its content hash as the key. */
export function keptTokenSet(text: string, key = text): Words {
  return kept.getOrMake(key === text ? `text ${text}` : key, () => tokenSet(text));
}

export function plainForm(text: string): string {
  return text.toLowerCase().normalize('NFKD');
}

/** The share of all their words that both have: from 0 to 1. */
export function jaccard(a: Words, b: Words): number {
  const [fewer, more] = a.size < b.size ? [a, b] : [b, a];
  let shared = 0;
  for (const word of fewer) if (more.has(word)) shared++;
  return shared === 0 ? 0 : shared / (a.size + b.size - shared);
}

/** A heading without its number, case and punctuation. */
export function normalizeHeading(text: string): string {
  return text
    .toLowerCase()
    .replace(/^[\d.)\s]+/, '')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}
