import type { IncomingMessage } from 'node:http';

const READ_AHEAD_BYTES = 64 * 1024;

/**
 * A reply's body in the pieces in which it arrives, to be read once. It reads a little ahead, so that a short reply
 * frees its connection even when nobody looks at it. Leaving a loop over it early cancels the rest.
 */
export class ReplyBody implements AsyncIterable<Uint8Array> {
  readonly #reply: IncomingMessage;
  #unread: Buffer[] = [];
  #unreadBytes = 0;
  #outcome: 'arriving' | 'over' | { failure: unknown } = 'arriving';
  #wakeReader = () => {};

  constructor(reply: IncomingMessage, signal: AbortSignal | undefined) {
    this.#reply = reply;
    reply.on('data', (piece: Buffer) => this.#receive(piece));
    reply.on('end', () => this.#finish('over'));
    reply.on('error', (cause) => {
      // What arrived before a break is still delivered, but not to a caller who has given up.
      if (signal?.aborted) this.#unread = [];
      this.#finish({ failure: signal?.aborted ? signal.reason : new TypeError('terminated', { cause }) });
    });
  }

  async *[Symbol.asyncIterator](): AsyncGenerator<Uint8Array> {
    try {
      for (let piece = await this.#next(); piece; piece = await this.#next()) yield piece;
    } finally {
      await this.cancel();
    }
  }

  /** Drops what is unread, and hangs up unless the whole reply is here already. */
  async cancel(): Promise<void> {
    this.#unread = [];
    this.#finish('over');
    if (this.#reply.complete) this.#reply.resume();
    else this.#reply.destroy();
  }

  /** Whether it has ended without a byte, which its first piece tells at the latest. All of it can still be read. */
  async isEmpty(): Promise<boolean> {
    return (await this.#first()) === undefined;
  }

  async #next(): Promise<Buffer | undefined> {
    const piece = await this.#first();
    this.#unread.shift();
    this.#unreadBytes -= piece?.length ?? 0;
    return piece;
  }

  /** The first unread piece, once it is here. */
  async #first(): Promise<Buffer | undefined> {
    while (this.#unread.length === 0 && this.#outcome === 'arriving') {
      this.#reply.resume();
      await new Promise<void>((resolve) => {
        this.#wakeReader = resolve;
      });
    }
    const [piece] = this.#unread;
    if (!piece && typeof this.#outcome === 'object') throw this.#outcome.failure;
    return piece;
  }

  #receive(piece: Buffer): void {
    if (this.#outcome !== 'arriving') return;
    this.#unread.push(piece);
    this.#unreadBytes += piece.length;
    if (this.#unreadBytes >= READ_AHEAD_BYTES) this.#reply.pause();
    this.#wakeReader();
  }

  #finish(outcome: 'over' | { failure: unknown }): void {
    if (this.#outcome === 'arriving') this.#outcome = outcome;
    this.#wakeReader();
  }
}
