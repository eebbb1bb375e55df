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
const HEADINGS = /(^[^\S\r\n]*#{1,6}[^\S\r\n].*)/m;
/** The name of a skill. A copy of it has another. */
const NAME = /^(---\r?\n(?:(?!---).*\r?\n)*?)name:.*/;
/** These put no space between their words, so each pair of neighbouring letters counts as one. */
const UNSPACED = '\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}ー\\p{sc=Thai}\\p{sc=Lao}\\p{sc=Khmer}\\p{sc=Myanmar}';
const WORDS = new RegExp(`[${UNSPACED}]+|(?:(?![${UNSPACED}])[\\p{L}\\p{M}\\p{N}])+`, 'gu');
const IS_UNSPACED = new RegExp(`^[${UNSPACED}]`, 'u');

type Marks = ReadonlySet<number>;

/** One for each distinct word outside the headings, which many texts of one file have in common. */
export function marksOf(text: string): Set<number> {
  return new Set(passagesOf(text).at(-1));
}

export function traceOf(text: string): string {
  const lowest = [...marksOf(text)].sort((a, b) => a - b).slice(0, MOST_MARKS);
  return lowest.map((mark) => mark.toString(16).padStart(MARK_DIGITS, '0')).join('');
}

/** The marks of a trace. */
export function marksIn(trace: string): Set<number> {
  return new Set(trace.match(IN_MARKS)?.map((mark) => Number.parseInt(mark, 16)));
}

/** The marks of all words in their order: with the headings, and without them unless there is nothing else. */
export function passagesOf(text: string): number[][] {
  const parts = text.replace(NAME, '$1').split(HEADINGS).map(marksInOrder);
  const prose = parts.filter((_, at) => at % 2 === 0).flat();
  return prose.length === 0 || parts.length === 1 ? [parts.flat()] : [parts.flat(), prose];
}

/** The share of an earlier text's words that a later one still has: from 0 to 1. */
export function shareKept(earlier: Marks, later: Marks): number {
  return earlier.size === 0 ? 0 : earlier.intersection(later).size / earlier.size;
}

/** The share of a later text's words that were in the earlier one. */
export function shareTaken(earlier: Marks, later: Marks): number {
  const highest = highestOf(earlier);
  return shareKept(new Set([...later].filter((mark) => mark <= highest)), earlier);
}

/**
 * The largest share of an earlier text's words that a later one tells in a passage as long as that text. A heading may be
 * the passage, or stand in it.
 */
export function shareTold(earlier: Marks, passages: readonly number[][]): number {
  return earlier.size === 0 ? 0 : Math.max(...passages.map((later) => mostTold(earlier, later))) / earlier.size;
}

function mostTold(earlier: Marks, later: readonly number[]): number {
  const highest = highestOf(earlier);
  /** The last place of each of its words in the passage, with how many other words came before. The oldest is first. */
  const passage = new Map<number, number>();
  let [others, most] = [0, 0];
  for (const mark of later) {
    if (!earlier.has(mark)) {
      if (mark <= highest) others++;
      continue;
    }
    passage.delete(mark);
    passage.set(mark, others);
    for (const [first, before] of passage) {
      if (passage.size + others - before <= earlier.size) break;
      passage.delete(first);
    }
    most = Math.max(most, passage.size);
  }
  return most;
}

/** Nothing is known of the higher marks of a longer text. */
function highestOf(earlier: Marks): number {
  return earlier.size < MOST_MARKS ? Number.POSITIVE_INFINITY : Math.max(...earlier);
}

function marksInOrder(text: string): number[] {
  return wordsOf(text).map((word) => Number.parseInt(sha256Hex(word).slice(0, MARK_DIGITS), 16));
}

function wordsOf(text: string): string[] {
  const runs = text.normalize('NFKC').toLowerCase().match(WORDS) ?? [];
  return runs.flatMap((run) => (IS_UNSPACED.test(run) ? pairsOf([...run]) : run));
}

function pairsOf(letters: string[]): string[] {
  return letters.length === 1 ? letters : letters.slice(1).map((letter, at) => `${letters[at]}${letter}`);
}
