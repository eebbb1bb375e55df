/** Knows what we wrote again after a formatter of Markdown, such as Prettier, has laid it out anew. On byte text. */
import { isIndexLine } from '../shared-index/index-body.ts';
import { linesOf } from './file-text.ts';

/** List markers, escapes, emphasis and wrapping. */
const FORMATTING: [RegExp, string][] = [
  [/(?<=^[-*+ \t]*)[*+](?=\s)/gm, '-'],
  [/\\(?=[!-/:-@[-`{-~])/g, ''],
  [/\*/g, '_'],
  // After "[title]: word", an id in parentheses reads as the title of a link.
  [/["'](id [\w.:-]+)["']$/gm, '($1)'],
  [/\s+/g, ' '],
];
/** Chinese and Japanese are also wrapped where there was no space. */
const SPACE_BESIDE_IDEOGRAPH = /(?<=[\u2e80-\uffef]) | (?=[\u2e80-\uffef])/g;

/** A blank line belongs to the paragraph above it. */
const BETWEEN_PARAGRAPHS = /(?<=\n[ \t\r]*\n)|(?<=\n)(?=(?:#+|[-*+])[ \t])/;
/** Not even one word a line makes more of a line of ours. */
const MOST_WRAPPED = 100;

/** What a text says however it is laid out, for comparing it with one of ours. */
export function wordsOf(byteText: string): string {
  const text = Buffer.from(byteText, 'latin1').toString().trimEnd();
  return FORMATTING.reduce((words, [pattern, instead]) => words.replace(pattern, instead), text);
}

export function saysTheSame(one: string, other: string): boolean {
  const [a, b] = [one, other].map((text) => wordsOf(text).replace(SPACE_BESIDE_IDEOGRAPH, ''));
  return a === b;
}

/** The lines of a text. One of the index that was wrapped still counts as one. */
export function unwrappedLinesOf(byteText: string): string[] {
  return byteText.split(BETWEEN_PARAGRAPHS).flatMap((paragraph) => {
    const lines = linesOf(paragraph);
    const upTo = (end: number) => lines.slice(0, end).join('');
    let end = Math.min(lines.length, MOST_WRAPPED);
    while (end > 1 && !isIndexLine(wordsOf(upTo(end)))) end--;
    return end > 1 ? [upTo(end), ...lines.slice(end)] : lines;
  });
}
