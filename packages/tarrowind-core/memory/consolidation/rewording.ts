/**
 * Whether a text is an earlier one reworded. Of the earlier one only a trace is kept: short marks of its words, each
 * shared by so many words that they don't give the text away.
 */
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

/** With at least this share of its words, another text is the same one. */
export const REWORDED = 0.5;

const MARK_DIGITS = 4;
const IN_MARKS = new RegExp(`.{${MARK_DIGITS}}`, 'g');
/** Of a longer text the lowest marks stand for all. */
const MOST_MARKS = 200;
/** A long text may well have fewer words than these side by side by chance. */
const FEWEST_QUOTED = 5;
const HEADINGS = /^[^\S\r\n]*#{1,6}[^\S\r\n].*/gm;
/** The name of a skill. A copy of it has another. */
const NAME = /^(---\r?\n(?:(?!---).*\r?\n)*?)name:.*/;
/** These put no space between their words, so each pair of neighbouring letters counts as one. */
const UNSPACED = '\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}ー\\p{sc=Thai}\\p{sc=Lao}\\p{sc=Khmer}\\p{sc=Myanmar}';
const WORDS = new RegExp(`[${UNSPACED}]+|(?:(?![${UNSPACED}])[\\p{L}\\p{M}\\p{N}])+`, 'gu');
const IS_UNSPACED = new RegExp(`^[${UNSPACED}]`, 'u');

/** One for each distinct word outside the headings, which many texts of one file have in common. */
export function marksOf(text: string): Set<string> {
  return new Set(marksInOrder(proseIn(text)));
}

export function marksOfHeadings(text: string): Set<string> {
  return new Set((text.match(HEADINGS) ?? []).flatMap(marksInOrder));
}

export function traceOf(text: string): string {
  return [...marksOf(text)].sort().slice(0, MOST_MARKS).join('');
}

/** The marks of a trace. */
export function marksIn(trace: string): Set<string> {
  return new Set(trace.match(IN_MARKS));
}

/** The share of an earlier text's words that a later one still has: from 0 to 1. */
export function shareKept(earlier: ReadonlySet<string>, later: ReadonlySet<string>): number {
  return earlier.size === 0 ? 0 : earlier.intersection(later).size / earlier.size;
}

/** The share of a later text's words that were in the earlier one. */
export function shareTaken(earlier: ReadonlySet<string>, later: ReadonlySet<string>): number {
  return shareKept(new Set([...later].filter(marksThatCount(earlier))), earlier);
}

/** The largest share of an earlier text's words that a passage of twice its length has in a later one. */
export function shareTogether(earlier: ReadonlySet<string>, text: string): number {
  const said = marksInOrder(proseIn(text)).filter(marksThatCount(earlier));
  let most = 0;
  for (let at = 0; at < said.length; at += earlier.size) {
    most = Math.max(most, shareKept(earlier, new Set(said.slice(at, at + 2 * earlier.size))));
  }
  return most;
}

/** Whether a later text has all of an earlier one's words in one passage, with no other between them. */
export function isQuotedIn(text: string, earlier: ReadonlySet<string>): boolean {
  if (earlier.size < FEWEST_QUOTED) return false;
  const isKnown = marksThatCount(earlier);
  const isIn = (said: string) => {
    const passage = new Set<string>();
    return marksInOrder(said).some((mark) => {
      if (earlier.has(mark)) passage.add(mark);
      else if (isKnown(mark)) passage.clear();
      return passage.size === earlier.size;
    });
  };
  // A heading may be the passage, or stand in it.
  return isIn(text) || isIn(proseIn(text));
}

/** Nothing is known of the higher marks of a longer text. */
function marksThatCount(earlier: ReadonlySet<string>): (mark: string) => boolean {
  const highest = earlier.size < MOST_MARKS ? undefined : [...earlier].at(-1);
  return (mark) => highest === undefined || mark <= highest;
}

/** All of a text that has nothing but headings. */
function proseIn(text: string): string {
  const prose = text.replace(NAME, '$1').replace(HEADINGS, '');
  return prose.search(WORDS) >= 0 ? prose : text;
}

function marksInOrder(text: string): string[] {
  return wordsOf(text).map((word) => sha256Hex(word).slice(0, MARK_DIGITS));
}

function wordsOf(text: string): string[] {
  const runs = text.normalize('NFKC').toLowerCase().match(WORDS) ?? [];
  return runs.flatMap((run) => (IS_UNSPACED.test(run) ? pairsOf([...run]) : run));
}

function pairsOf(letters: string[]): string[] {
  return letters.length === 1 ? letters : letters.slice(1).map((letter, at) => `${letters[at]}${letter}`);
}
