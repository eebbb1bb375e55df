import { turnWhenDue } from '../async/rest.ts';

/** A word in Latin letters ends where another script goes on: Korean and Japanese add their endings to it. */
const RUNS = /[\p{sc=Latn}\p{M}\p{N}_\-]+|[[\p{L}\p{M}]--\p{sc=Latn}]+/gv;
const WITHOUT_SPACES = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]/u;
export const SYLLABLES = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}]/u;
const ONE_IDEOGRAPH = /^\p{Ideo}$/u;
/** What a sentence writes onto a word, and a title does without: Hebrew's and Arabic's "the" or "in", Korean particles. */
const ATTACHED = new RegExp(
  [
    '^[ובהל](?=\\p{sc=Hebr}{3})',
    '^[وفبك]?(?:ال|لل)(?=\\p{sc=Arab}{3})',
    '(?<=\\p{sc=Hang}{2})(?:에서|에게|으로|부터|까지|처럼|보다|[은는이가을를의에도와과로만]){1,3}$',
  ].join('|'),
  'u',
);

let segmenter: Intl.Segmenter | undefined;

/**
 * The words of a text that are worth looking for in others: in lower case, each once. Those of fewer than `leastLetters`
 * are left out, but where a character is a syllable, two are enough.
 *
 * @example await searchTerms('Fix the ログイン画面', 3) // ['fix', 'the', 'ログイン', '画面']
 */
export async function searchTerms(text: string, leastLetters: number): Promise<string[]> {
  const terms = new Set<string>();
  for (const run of new Set(text.toLowerCase().match(RUNS))) {
    await turnWhenDue();
    const least = SYLLABLES.test(run) ? 2 : leastLetters;
    const words = WITHOUT_SPACES.test(run) ? wordsIn(run) : [run.replace(ATTACHED, '')];
    for (const word of words) if (word.length >= least || ONE_IDEOGRAPH.test(run)) terms.add(word);
  }
  return [...terms];
}

/** Its dictionaries take some megabytes, so they are loaded for the first text that needs them. */
function wordsIn(run: string): string[] {
  segmenter ??= new Intl.Segmenter('en', { granularity: 'word' });
  return Array.from(segmenter.segment(run), ({ segment }) => segment);
}
