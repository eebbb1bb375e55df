import { SYLLABLES } from '@tarrowind/shared/text/search-terms.ts';

const FOUR_CHARACTERS = /(?:[\p{L}\p{N}\p{P}].*?){4}/su;

/** Whether a text is too short to be a memory, as "✅ Done" is. Where a character is a syllable, four are enough. */
export function isScrap(text: string): boolean {
  return text.length < 8 && !(SYLLABLES.test(text) && FOUR_CHARACTERS.test(text));
}
