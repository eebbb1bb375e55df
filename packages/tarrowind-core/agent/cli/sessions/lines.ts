import type { Readable } from 'node:stream';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';

export type Message = Record<string, unknown>;

const MAX_LINE_BYTES = 4 * 1024 * 1024;
const LINE_FEED = 10;

export interface LineListener {
  onLine(line: string): void;
  maxLineBytes?: number;
  /** Told as soon as a line has grown too long. That line is left out. */
  onLongLine?(): void;
}

/** Unlike Node's own reader, it never holds more than one permitted line, however long the stream's lines are. */
export function readLines(stream: Readable, { onLine, onLongLine, maxLineBytes = MAX_LINE_BYTES }: LineListener): void {
  let pieces: Buffer[] = [];
  let bytes = 0;
  const add = (piece: Buffer) => {
    const wasLong = bytes > maxLineBytes;
    bytes += piece.length;
    if (bytes <= maxLineBytes) pieces.push(piece);
    else if (!wasLong) {
      pieces = [];
      onLongLine?.();
    }
  };
  const endLine = () => {
    const line = bytes <= maxLineBytes ? Buffer.concat(pieces).toString() : undefined;
    pieces = [];
    bytes = 0;
    if (line !== undefined) onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
  };
  stream.on('data', (chunk: Buffer) => {
    let from = 0;
    for (let end = chunk.indexOf(LINE_FEED); end >= 0; end = chunk.indexOf(LINE_FEED, from)) {
      add(chunk.subarray(from, end));
      endLine();
      from = end + 1;
    }
    add(chunk.subarray(from));
  });
  stream.on('end', () => bytes > 0 && endLine());
}

/** A line listener that passes on the JSON objects and ignores all else. */
export function jsonObjects(onMessage: (message: Message) => void): (line: string) => void {
  return (line) => {
    // A failed parse is costly, and an agent may print a million lines that are no JSON.
    const value = /^\s*\{/.test(line) ? parseJson(line) : undefined;
    if (isRecord(value)) onMessage(value);
  };
}

/** What an agent sends may have any shape. These read a member as what it should be, or as nothing. */
export const recordsOf = (value: unknown): Message[] => (Array.isArray(value) ? value.filter(isRecord) : []);
export const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined);
export const trimmedOf = (value: unknown) => textOf(value)?.trim() || undefined;
/** A command may come as the list of its words, whose borders must stay in sight. */
export const commandOf = (value: unknown) => (Array.isArray(value) ? JSON.stringify(value) : trimmedOf(value));
