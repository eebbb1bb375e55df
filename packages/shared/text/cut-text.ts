/** At most the first `limit` UTF-16 units of a text: one less where the cut would halve a character. */
export function firstUnits(text: string, limit: number): string {
  return text.slice(0, isPairAt(text, limit - 1) ? limit - 1 : limit);
}

/** The first `count` code points of a text, without looking at the rest. */
export function firstCodePoints(text: string, count: number): string {
  let end = 0;
  for (let taken = 0; taken < count && end < text.length; taken++) end += isPairAt(text, end) ? 2 : 1;
  return text.slice(0, end);
}

/** As many whole characters from the start of a text as fit into `limit` bytes of UTF-8. */
export function firstBytes(text: string, limit: number): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(limit));
  return text.slice(0, read);
}

/** The same as `[...text].length`, without making a list of a text that may be megabytes long. */
export function countCodePoints(text: string): number {
  const firstPair = text.search(/[\ud800-\udbff]/);
  if (firstPair < 0) return text.length;
  let count = firstPair;
  for (let index = firstPair; index < text.length; index += isPairAt(text, index) ? 2 : 1) count++;
  return count;
}

function isPairAt(text: string, index: number): boolean {
  return (text.charCodeAt(index) & 0xfc00) === 0xd800 && (text.charCodeAt(index + 1) & 0xfc00) === 0xdc00;
}
