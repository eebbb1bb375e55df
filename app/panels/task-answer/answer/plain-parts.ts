export interface PlainPart {
  kind: 'text' | 'code';
  text: string;
}

const FENCE = '```';

/** An answer that is still being written, split at its code fences. A block that is not closed yet runs to the end. */
export function plainParts(answer: string): PlainPart[] {
  const parts: PlainPart[] = [];
  for (let at = 0; at < answer.length; ) {
    const opening = answer.indexOf(FENCE, at);
    const start = opening < 0 ? 0 : answer.indexOf('\n', opening) + 1;
    const text = answer.slice(at, start ? opening : undefined);
    if (text) parts.push({ kind: 'text', text });
    if (!start) break;
    const closing = answer.indexOf(FENCE, start);
    const end = closing < 0 ? answer.length : closing;
    parts.push({ kind: 'code', text: answer.slice(start, end) });
    at = end + FENCE.length;
  }
  return parts;
}
