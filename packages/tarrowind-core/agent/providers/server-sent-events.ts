/** A strict reader of server-sent events: bounded, and a frame that is cut off fails the stream. */
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { ModelResponse } from './contract.ts';

export interface SseEvent {
  /** Empty when none was given. */
  event: string;
  data: string;
}

export interface StreamLimits {
  maxEventBytes: number;
  maxResponseBytes: number;
}

type Body = NonNullable<ModelResponse['body']>;

/** The end of a body may come a moment after its last event; hanging up before it would cost the connection. */
const LINGER_MS = 100;

/**
 * The events of each chunk together, since a wait for each single one would cost more than reading it. They are
 * parsed as they are taken, so a reader that stops never trips over what follows. Take all before the next chunk.
 *
 * @param isFinished whether the reader has all it wants, when it stops before the body's end
 */
export async function* readServerSentEvents(
  body: Body,
  signal: AbortSignal,
  { maxEventBytes, maxResponseBytes }: StreamLimits,
  onData: () => void,
  isFinished: () => boolean = () => false,
): AsyncGenerator<Iterable<SseEvent>> {
  const chunks = body[Symbol.asyncIterator]();
  const decoder = new TextDecoder('utf-8', { fatal: true });
  const framing = new Framing(maxEventBytes);
  let received = 0;
  try {
    for (;;) {
      signal.throwIfAborted();
      const chunk = await unlessAborted(chunks.next(), signal);
      if (chunk.done) break;
      if (chunk.value.length === 0) continue;
      onData();
      received += chunk.value.length;
      if (received > maxResponseBytes) throw new Error('The response is too large.');
      yield framing.eventsIn(decoder.decode(chunk.value, { stream: true }));
    }
    decoder.decode();
    if (framing.isInsideFrame()) throw new Error('The last event is cut off.');
  } finally {
    if (isFinished() && !signal.aborted) await waitAtMost(LINGER_MS, skipRest(chunks));
    // Neither is waited for: a read may still be pending.
    chunks.return?.().catch(() => {});
    discard(body);
  }
}

export function discard(body: Body | null): void {
  body?.cancel().catch(() => {});
}

/** A server that goes on and on is not worth its connection. */
async function skipRest(chunks: AsyncIterator<Uint8Array>): Promise<void> {
  try {
    for (let left = 16; left > 0 && !(await chunks.next()).done; ) left--;
  } catch {
    // The reply is whole; how its connection ends changes nothing.
  }
}

/** Turns text into events, looking at each character once however the text is cut. */
class Framing {
  readonly #maxEventBytes: number;
  #unfinishedLine = '';
  #endedWithReturn = false;
  #name = '';
  #data: string | undefined;
  /** The unfinished line included. */
  #eventBytes = 0;

  constructor(maxEventBytes: number) {
    this.#maxEventBytes = maxEventBytes;
  }

  *eventsIn(chunk: string): Generator<SseEvent> {
    const text = this.#withLineFeeds(chunk);
    const isAscii = Buffer.byteLength(text) === text.length;
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      const piece = text.slice(start, end);
      start = end + 1;
      this.#count((isAscii ? piece.length : Buffer.byteLength(piece)) + 1);
      const line = this.#unfinishedLine + piece;
      this.#unfinishedLine = '';
      if (line) {
        this.#takeField(line);
        continue;
      }
      if (this.#data !== undefined) yield { event: this.#name, data: this.#data };
      this.#name = '';
      this.#data = undefined;
      this.#eventBytes = 0;
    }
    const rest = text.slice(start);
    this.#count(Buffer.byteLength(rest));
    this.#unfinishedLine += rest;
  }

  isInsideFrame(): boolean {
    return this.#unfinishedLine !== '' || this.#name !== '' || this.#data !== undefined;
  }

  /** A return ends its line at once; a line feed right after it, in this chunk or the next, belongs to it. */
  #withLineFeeds(chunk: string): string {
    const text = this.#endedWithReturn && chunk.startsWith('\n') ? chunk.slice(1) : chunk;
    if (chunk) this.#endedWithReturn = chunk.endsWith('\r');
    return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text;
  }

  #count(bytes: number): void {
    this.#eventBytes += bytes;
    if (this.#eventBytes > this.#maxEventBytes) throw new Error('An event is too large.');
  }

  #takeField(line: string): void {
    if (line.startsWith('data:') || line === 'data') {
      const value = fieldValue(line, 'data:'.length);
      this.#data = this.#data === undefined ? value : `${this.#data}\n${value}`;
    } else if (line.startsWith('event:') || line === 'event') {
      this.#name = fieldValue(line, 'event:'.length);
    }
  }
}

function fieldValue(line: string, start: number): string {
  return line.slice(line[start] === ' ' ? start + 1 : start);
}
