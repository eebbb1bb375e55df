/**
 * A person's file is handled as "byte text": its bytes read as Latin-1, one character for each. Written back the same
 * way, whatever encoding it has, no byte of theirs changes.
 */

const UTF8_MARK = '\xef\xbb\xbf';

export const toByteText = (text: string) => Buffer.from(text).toString('latin1');

/** Each with its own line ending. */
export const linesOf = (byteText: string): string[] => byteText.match(/[^\n]*\n|[^\n]+/g) ?? [];

/** Some editors put a byte-order mark first. It stays there, and belongs to no line. */
export function splitMark(byteText: string): [mark: string, rest: string] {
  return byteText.startsWith(UTF8_MARK) ? [UTF8_MARK, byteText.slice(UTF8_MARK.length)] : ['', byteText];
}
