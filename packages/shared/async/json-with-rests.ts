/** Large JSON, written and read a piece at a time, so that the event loop is not held. */
import { isPlainObject } from '../json.ts';
import { LONGEST_PROMPT_REPLY, restWhenDue } from './rest.ts';

/** A record with more members is a table of many entries of one kind. */
const MOST_FIELDS = 100;
const ENTRIES_AT_ONCE = 20;
const PIECE_BYTES = 64 * 1024;
/** Below so many levels a value is parsed whole, since each level is looked through anew. */
const DEEPEST = 8;

/** Space, tab, line feed and carriage return. */
const BLANKS = [0x20, 0x09, 0x0a, 0x0d];
const QUOTE = 0x22;
const COMMA = 0x2c;
const COLON = 0x3a;
const BACKSLASH = 0x5c;
const [LIST, LIST_END] = [0x5b, 0x5d];
const [RECORD, RECORD_END] = [0x7b, 0x7d];

/** Plain data as indented JSON and a line feed. */
export async function jsonWithRests(value: unknown): Promise<Buffer[]> {
  const chunks: Buffer[] = [];
  let text = '';
  for (const piece of piecesOf(value, '\n')) {
    text += piece;
    if (text.length < PIECE_BYTES) continue;
    chunks.push(Buffer.from(text));
    text = '';
    await restWhenDue();
  }
  return [...chunks, Buffer.from(`${text}\n`)];
}

/** `newLine` is a line feed and the indentation at which the value stands. */
function* piecesOf(value: unknown, newLine: string): Generator<string> {
  const whole = (part: unknown) => JSON.stringify(part, null, 2).replaceAll('\n', newLine);
  const keys = isPlainObject(value) ? Object.keys(value).filter((key) => value[key] !== undefined) : [];
  const record = value as Record<string, unknown>;

  if (Array.isArray(value) && value.length > ENTRIES_AT_ONCE) {
    yield* inBatches(value, '[]', newLine, whole);
  } else if (keys.length > MOST_FIELDS) {
    yield* inBatches(keys, '{}', newLine, (some) => whole(Object.fromEntries(some.map((key) => [key, record[key]]))));
  } else if (keys.length > 0) {
    for (const [index, key] of keys.entries()) {
      yield `${index === 0 ? '{' : ','}${newLine}  ${JSON.stringify(key)}: `;
      yield* piecesOf(record[key], `${newLine}  `);
    }
    yield `${newLine}}`;
  } else {
    yield whole(value);
  }
}

/** Each batch is written as a list or record of its own, and loses its brackets. */
function* inBatches<Member>(members: Member[], brackets: string, newLine: string, write: (some: Member[]) => string) {
  for (let start = 0; start < members.length; start += ENTRIES_AT_ONCE) {
    const batch = write(members.slice(start, start + ENTRIES_AT_ONCE));
    yield (start === 0 ? brackets[0] : ',') + batch.slice(1, -newLine.length - 1);
  }
  yield newLine + brackets[1];
}

/** The value of a JSON text in UTF-8, or undefined when it is none. */
export async function parseJsonWithRests(bytes: Buffer): Promise<unknown> {
  try {
    if (bytes.length <= LONGEST_PROMPT_REPLY) return JSON.parse(bytes.toString());
    const reader = new PieceReader(bytes);
    const value = await reader.value();
    return reader.next() === undefined ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Only finds where members end, and leaves them to `JSON.parse`: as many at once as make a piece. */
class PieceReader {
  readonly #bytes: Buffer;
  #at = 0;

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
  }

  /** The next byte that is no white space. It stays unread. */
  next(): number | undefined {
    while (BLANKS.includes(this.#bytes[this.#at] ?? 0)) this.#at++;
    return this.#bytes[this.#at];
  }

  async value(depth = 0): Promise<unknown> {
    const first = this.next();
    const isList = first === LIST;
    if (depth === DEEPEST || !(isList || first === RECORD)) {
      return JSON.parse(this.#take(this.#endOfMember(this.#at, this.#bytes.length) ?? this.#bytes.length));
    }
    const closing = isList ? LIST_END : RECORD_END;
    const members: unknown[] = [];
    do {
      this.#at++;
      await restWhenDue();
      const end = this.#endOfPiece();
      if (end === undefined) {
        members.push(isList ? await this.value(depth + 1) : [this.#key(), await this.value(depth + 1)]);
      } else {
        const some = isList ? JSON.parse(`[${this.#take(end)}]`) : Object.entries(JSON.parse(`{${this.#take(end)}}`));
        if (some.length === 0 && (members.length > 0 || this.next() === COMMA)) throw new SyntaxError('Empty member');
        members.push(...some);
      }
    } while (this.next() === COMMA);
    if (this.next() !== closing) throw new SyntaxError('Unclosed');
    this.#at++;
    return isList ? members : Object.fromEntries(members as [string, unknown][]);
  }

  #take(end: number): string {
    const text = this.#bytes.toString('utf8', this.#at, end);
    this.#at = end;
    return text;
  }

  #key(): string {
    if (this.next() !== QUOTE) throw new SyntaxError('No key');
    const key = JSON.parse(this.#take(this.#endOfString(this.#at) + 1));
    if (this.next() !== COLON) throw new SyntaxError('No colon');
    this.#at++;
    return key;
  }

  /** Where the last member that still belongs to this piece ends; undefined when the first is larger than a piece. */
  #endOfPiece(): number | undefined {
    const limit = Math.min(this.#at + PIECE_BYTES, this.#bytes.length);
    let end: number | undefined;
    for (let next = this.#endOfMember(this.#at, limit); next !== undefined; next = this.#endOfMember(next + 1, limit)) {
      end = next;
      if (this.#bytes[end] !== COMMA) break;
    }
    return end;
  }

  #endOfMember(from: number, limit: number): number | undefined {
    let depth = 0;
    for (let at = from; at < limit; at++) {
      const byte = this.#bytes[at];
      if (byte === QUOTE) at = this.#endOfString(at);
      else if (byte === LIST || byte === RECORD) depth++;
      else if (depth === 0 && (byte === COMMA || byte === LIST_END || byte === RECORD_END)) return at;
      else if (byte === LIST_END || byte === RECORD_END) depth--;
    }
    return undefined;
  }

  #endOfString(from: number): number {
    let at = from + 1;
    while (at < this.#bytes.length && this.#bytes[at] !== QUOTE) at += this.#bytes[at] === BACKSLASH ? 2 : 1;
    return at;
  }
}
