/** What another agent stored must not act as markup, a comment, an import or a boundary in an instruction file. */
import { firstBytes } from '@tarrowind/shared/text/cut-text.ts';

/** In this order: several rules only work on what those before them leave. */
const RULES: [RegExp, string][] = [
  [/[\r\n\t\v\f\u0085\u2028\u2029]/g, ' '],
  [/\p{C}/gu, ''],
  [/<!--.*?(?:--!?>|$)/g, ' '],
  // What looks like a tag may be code, such as "Promise<void>". With other brackets it is harmless.
  [/</g, '‹'],
  [/>/g, '›'],
  [/`{3,}|~{3,}/g, ' '],
  [/!\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/[`*|]/g, ''],
  [/_{2,}|~{2,}/g, ''],
  [/(?<=^|\s)#{1,6}(?=\s|$)/g, ''],
  [/-{3,}|={4,}/g, ' '],
  [/(?<=^|\s)@+(?=\S)/g, ''],
  [/\s+/g, ' '],
  [/^ | $/g, ''],
  [/^(?:[-+]|\d+[.)]) /, ''],
  // Taking characters out can join others to what was just removed: "@# x" to a heading, "![a]*(b)" to an image.
  [/(?<=^| )#{1,6}(?: |$)/g, ''],
  [/ $/, ''],
  [/\]\(/g, '] ('],
  // An image may take its address from another line.
  [/!\[/g, '! ['],
  // To an agent that parses the Markdown first, a new text begins after emphasis and after an escape.
  [/(?<=[_~]|\\.)@+(?=[^\s@])/g, '@ '],
];

const MOST_ID_CHARACTERS = 64;
const ELLIPSIS = '…';

export function sanitizeIndexLine(value: string | null | undefined): string {
  return RULES.reduce((text, [pattern, instead]) => text.replace(pattern, instead), (value ?? '').normalize('NFKC'));
}

export function sanitizeIndexId(value: string | null | undefined): string {
  return sanitizeIndexLine(value)
    .replace(/[^\w.:-]/g, '')
    .slice(0, MOST_ID_CHARACTERS);
}

/** A text that is too long ends in an ellipsis after a whole character. */
export function clipToUtf8Bytes(text: string, budget: number): string {
  if (Buffer.byteLength(text) <= budget) return text;
  const room = budget - Buffer.byteLength(ELLIPSIS);
  return room > 0 ? firstBytes(text, room).trimEnd() + ELLIPSIS : '';
}
