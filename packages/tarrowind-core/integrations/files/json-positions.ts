/**
 * Reads a JSON file with the place of every value in its text, so that one value can be replaced while every other
 * byte stays. Duplicate keys are refused: with them, the places and `JSON.parse` could mean different entries.
 */

/** `end` is the first position after the value. */
export interface JsonNode {
  start: number;
  end: number;
  properties?: Map<string, JsonNode>;
  items?: JsonNode[];
}

const BLANKS = /[ \t\r\n]*/y;
/**
 * A number such as `01` matches only as `0`; the `1` left over is refused where a comma, a closer
 * or the end is due.
 */
const PRIMITIVE = /-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null/y;

export function parseJsonWithPositions(text: string, label: string): JsonNode {
  let at = 0;

  function refuse(reason: string): never {
    throw new Error(`${label} cannot be rewritten without risking unrelated content: ${reason}`);
  }

  function skip(pattern: RegExp): boolean {
    // The sticky patterns are shared by all calls, so each test sets its own place. A failed match
    // leaves `at` where it was.
    pattern.lastIndex = at;
    if (!pattern.test(text)) return false;
    at = pattern.lastIndex;
    return true;
  }

  function take(character: string): boolean {
    skip(BLANKS);
    if (text[at] !== character) return false;
    at++;
    return true;
  }

  function readString(): string {
    if (!take('"')) refuse('expected a JSON string');
    const start = at - 1;
    while (text[at] !== '"') {
      if (at >= text.length) refuse('unterminated JSON string');
      // The character after a backslash is passed over with it, so `\"` does not end the string.
      at += text[at] === '\\' ? 2 : 1;
    }
    try {
      return JSON.parse(text.slice(start, ++at));
    } catch {
      refuse('invalid JSON string');
    }
  }

  // The opener is taken already. After a comma another member must follow, so `[1,]` fails in
  // `readValue`, while `[1` ends as unterminated.
  function readMembers(kind: 'object' | 'array', closer: string, readMember: () => void): void {
    if (take(closer)) return;
    while (at < text.length) {
      readMember();
      if (take(closer)) return;
      if (at < text.length && !take(',')) refuse(`expected a JSON ${kind} comma`);
    }
    refuse(`unterminated JSON ${kind}`);
  }

  function readValue(): JsonNode {
    skip(BLANKS);
    // Taken after the blanks, so that they stay outside the range: in `{"a": 12}` the number has
    // `start` 6 and `end` 8.
    const start = at;
    if (take('{')) {
      const properties = new Map<string, JsonNode>();
      readMembers('object', '}', () => {
        const key = readString();
        if (properties.has(key)) refuse(`duplicate JSON object key ${JSON.stringify(key)}`);
        if (!take(':')) refuse('expected a JSON object colon');
        properties.set(key, readValue());
      });
      return { start, end: at, properties };
    }
    if (take('[')) {
      const items: JsonNode[] = [];
      readMembers('array', ']', () => items.push(readValue()));
      return { start, end: at, items };
    }
    if (text[at] === '"') readString();
    else if (!skip(PRIMITIVE)) refuse('invalid JSON value');
    return { start, end: at };
  }

  const root = readValue();
  skip(BLANKS);
  if (at < text.length) refuse('unexpected trailing JSON content');
  return root;
}
